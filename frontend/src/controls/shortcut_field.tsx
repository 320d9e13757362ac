import { useEffect, useId, useRef } from "react";
import { useTranslation } from "react-i18next";
import { reasonOf } from "../bridge";
import { notify } from "../notices/store";
import { resetBinding, useIsUpdating, useSettings } from "../settings/store";
import { ResetButton } from "./button";
import { DesktopCommand, useNeedsCommand } from "./desktop_command";
import { SettingRow } from "./rows";
import { useShortcutCapture } from "./shortcut_capture";
import { formatShortcut } from "./shortcut_keys";

/** The row of a shortcut: a press on its keys records new ones. Where the desktop has none for programs, what stands in for it. */
export function ShortcutField({ id, disabled }: { id: string; disabled?: boolean }) {
  const { t } = useTranslation();
  const hasAny = useSettings(({ bindings }) => Object.keys(bindings).length > 0);
  const binding = useSettings(({ bindings }) => bindings[id]);
  const isUpdating = useIsUpdating(`binding_${id}`);
  const { isCapturing, partial, start, cancel } = useShortcutCapture({ id });
  const needsCommand = useNeedsCommand();
  const box = useRef<HTMLButtonElement>(null);
  const keysId = useId();

  useEffect(() => {
    if (!isCapturing) return;
    const onPointerDown = (event: PointerEvent) => box.current?.contains(event.target as Node) || cancel();
    window.addEventListener("pointerdown", onPointerDown, true);
    return () => window.removeEventListener("pointerdown", onPointerDown, true);
  }, [isCapturing]);

  if (!binding) {
    const description = t(`settings.general.shortcut.${hasAny ? "notFound" : "description"}`);
    return (
      <SettingRow title={t("settings.general.shortcut.title")} description={description}>
        <span className="text-sm text-ink-2">{t("settings.general.shortcut.none")}</span>
      </SettingRow>
    );
  }

  const text = `settings.general.shortcut.bindings.${id}`;
  const title = t(`${text}.name`, { defaultValue: binding.name });
  if (needsCommand)
    return (
      <SettingRow title={title} description={t("settings.general.shortcut.desktopCommand")} grow>
        <DesktopCommand id={id} />
      </SettingRow>
    );
  const reset = () =>
    resetBinding(id).catch((error) => {
      console.error(`Failed to reset binding ${id}:`, error);
      notify({ title: t("settings.general.shortcut.errors.set", { error: reasonOf(error) }) });
    });
  return (
    <SettingRow title={title} description={t(`${text}.description`, { defaultValue: binding.description })} disabled={disabled}>
      <button
        ref={box}
        type="button"
        aria-label={title}
        aria-describedby={keysId}
        disabled={disabled}
        onClick={() => void start()}
        className={`rounded-md border px-2 py-1 text-sm font-medium transition-colors disabled:cursor-not-allowed disabled:opacity-50 ${isCapturing ? "border-logo-primary bg-logo-primary/30" : "border-line-strong bg-wash enabled:hover:border-logo-primary enabled:hover:bg-logo-primary/10"}`}
      >
        <span id={keysId}>
          {!isCapturing
            ? formatShortcut(binding.current_binding) || "–"
            : partial
              ? formatShortcut(partial)
              : t("settings.general.shortcut.pressKeys")}
        </span>
      </button>
      <ResetButton setting={title} onClick={() => void reset()} disabled={disabled || isUpdating} />
    </SettingRow>
  );
}
