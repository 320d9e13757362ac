import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { addresses, openAddress } from "../addresses";
import { commands, events, type SecureInputStatus } from "../bindings";
import { ExternalLink, Icon, TriangleAlert, X } from "../icons";

/** Which text the banner shows, or undefined while secure keyboard input keeps nobody from their shortcuts. */
export function secureInputText(status: SecureInputStatus): [key: string, values: { name?: string; count?: number }] | undefined {
  const blocked = new Set([...status.degraded_bindings, ...status.uncovered_bindings]).size;
  const name = status.culprit_name ?? undefined;
  const who = name ? "WithCulprit" : "NoCulprit";
  if (!status.recorder_blocked && !(status.sustained && blocked)) return undefined;
  return blocked ? [`secureInput.blocked${who}`, { count: blocked, name }] : [`secureInput.recorderBlocked${who}`, { name }];
}

/** Above each page, while another program blocks shortcuts. Only macOS has such a thing. */
export function SecureInputBanner() {
  const { t } = useTranslation();
  const [status, setStatus] = useState<SecureInputStatus>();
  const [isDismissed, setIsDismissed] = useState(false);
  useEffect(() => {
    commands.getSecureInputStatus().then(setStatus, (error) => console.error("Failed to fetch secure input status:", error));
    return events.secureInputChanged.listen(({ payload }) => setStatus(payload));
  }, []);

  const text = status && secureInputText(status);
  const isActive = text !== undefined;
  useEffect(() => {
    if (!isActive) setIsDismissed(false);
  }, [isActive]);
  if (!text || isDismissed) return null;

  return (
    <div role="status" className="flex w-full max-w-3xl items-center gap-2 rounded-lg bg-warning-wash px-4 py-2 text-sm font-medium">
      <Icon of={TriangleAlert} size={16} className="shrink-0 text-warning" />
      <span className="flex-1">{t(...text)}</span>
      <button
        type="button"
        onClick={() => void openAddress(addresses.secureInput, "Failed to open secure input page:")}
        className="flex shrink-0 items-center gap-1 underline"
      >
        {t("secureInput.learnMore")}
        <Icon of={ExternalLink} size={14} />
      </button>
      <button type="button" aria-label={t("secureInput.dismiss")} onClick={() => setIsDismissed(true)} className="shrink-0 rounded p-0.5 hover:bg-wash">
        <Icon of={X} size={14} />
      </button>
    </div>
  );
}
