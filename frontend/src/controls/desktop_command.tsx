import { useTranslation } from "react-i18next";
import { useShortcutService } from "../settings/shortcut_service";

/** For a desktop that has no shortcuts for programs: what the user can have it start with keys of their choice. */
export function DesktopCommand() {
  const { t } = useTranslation();
  const command = useShortcutService((service) => service.command);
  return (
    <>
      <p className="text-sm text-ink-2">{t("settings.general.shortcut.desktopCommand")}</p>
      <code dir="ltr" className="mt-2 block cursor-text rounded-md border border-line-strong bg-wash px-2 py-1 text-start font-mono text-small break-all select-text">
        {command}
      </code>
    </>
  );
}

export const useNeedsCommand = () => useShortcutService(({ desktop }) => desktop === "none");
