import { useTranslation } from "react-i18next";
import { ProgressRing } from "../controls/progress_ring";
import { Download, Icon } from "../icons";
import { languageDetectorSizeMb } from "../models/catalog";
import { formatSize } from "../models/store";

/** How far the language detector's download has come, or how large it would be. */
export function DetectorDownload({ downloading, percent }: { downloading: boolean; percent: number }) {
  const { t } = useTranslation();
  const look = "flex shrink-0 items-center gap-1 font-ui text-xs text-ink-2 tabular-nums";
  if (!downloading)
    return (
      <span className={look}>
        {formatSize(languageDetectorSizeMb)}
        <Icon of={Download} size={14} />
      </span>
    );
  return (
    <span role="status" aria-label={t("modelSelector.downloading", { percentage: percent })} className={look}>
      {percent}%
      <ProgressRing progress={percent / 100} size={14} />
    </span>
  );
}
