import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { commands, type RetiredModel } from "../bindings";
import { attempt } from "../bridge";
import { Button } from "../controls/button";
import { Spinner } from "../controls/rows";
import { Icon, TriangleAlert } from "../icons";
import { notify } from "../notices/store";
import { formatSize, useModels } from "./store";

/** Models that an older version of the program could use, and that only take up room now. */
export function RetiredModelsNotice() {
  const { t } = useTranslation();
  const currentModel = useModels((state) => state.currentModel);
  const [all, setAll] = useState<RetiredModel[]>([]);
  const [isDeleting, setIsDeleting] = useState(false);
  const look = () => commands.getRetiredModels().then(setAll, (error) => console.warn("Failed to look for retired models:", error));
  useEffect(() => void look(), []);

  const models = all.filter(({ id }) => id !== currentModel);
  if (models.length === 0) return null;

  const deleteAll = async () => {
    setIsDeleting(true);
    let failures = 0;
    for (const { id } of models) {
      const reply = await attempt(() => commands.deleteRetiredModel(id));
      if (reply.status === "ok") continue;
      failures++;
      console.warn(`Failed to delete the retired model ${id}:`, reply.error);
    }
    await look();
    setIsDeleting(false);
    if (failures > 0) notify({ title: t("settings.models.retiredNotice.deleteFailed") });
  };
  const size = formatSize(models.reduce((sum, { size_mb }) => sum + Number(size_mb), 0));
  return (
    <div className="flex items-center gap-3 rounded-lg bg-warning-wash px-4 py-2">
      <Icon of={TriangleAlert} size={16} className="shrink-0 text-warning" />
      <div className="flex-1">
        <p className="text-sm font-medium">{t("settings.models.retiredNotice.title")}</p>
        <p className="text-xs text-ink-2">{t("settings.models.retiredNotice.description", { size })}</p>
      </div>
      <Button variant="warning" size="sm" disabled={isDeleting} onClick={() => void deleteAll()} className="flex items-center gap-2">
        {isDeleting && <Spinner className="size-3" />}
        {t("settings.models.retiredNotice.delete")}
      </Button>
    </div>
  );
}
