/** What was set up, beside the program's icon in the panel. */
import { type ReactNode, useEffect, useId, useRef } from "react";
import { Trans, useTranslation } from "react-i18next";
import { host } from "../bridge";
import { useNeedsCommand } from "../controls/desktop_command";
import { CaptureButton, formatShortcut, Keycaps, KeysInProgress } from "../controls/keycaps";
import type { useShortcutCapture } from "../controls/shortcut_capture";
import { ChevronRight, Icon } from "../icons";
import { joinLanguageNames } from "../models/language_names";
import { useCanHold } from "../settings/shortcut_service";
import { useIsInTray } from "../settings/tray";
import { TrayGlyph } from "./drawings";
import { setOnboarding, type Step, useOnboarding } from "./state";

/** Where the user finds the program from now on. */
export function DoneSubtitle({ hotkey }: { hotkey: string }) {
  const isInTray = useIsInTray();
  const canHold = useCanHold();
  const place = !isInTray ? "subWindow" : !canHold ? "sub" : host.osType === "macos" ? "subMac" : "subTray";
  return <Trans i18nKey={`onboarding.done.${place}${canHold ? "" : "Tap"}`} components={{ keys: <Keycaps hotkey={hotkey} size="line" /> }} />;
}

interface DonePanelProps {
  model: string | undefined;
  ready: boolean;
  banner: ReactNode;
  hotkey: string;
  keysDown: boolean;
  capture: ReturnType<typeof useShortcutCapture>;
  onEdit: (step: Step) => void;
}

export function DonePanel({ model = "", ready, banner, hotkey, keysDown, capture, onEdit }: DonePanelProps) {
  const { t, i18n } = useTranslation();
  const codes = useOnboarding((state) => state.languages);
  const atLogin = useOnboarding((state) => state.atLogin);
  const panel = useRef<HTMLDivElement>(null);
  const atLoginId = useId();
  const languages = joinLanguageNames(codes, i18n.language);
  const needsCommand = useNeedsCommand();
  useEffect(() => panel.current?.focus(), []); // The note can't have it any more.

  return (
    <div ref={panel} role="group" aria-label={t("onboarding.done.panel.name")} tabIndex={-1} className="done-panel motion-safe:animate-rise">
      <div className="flex items-center gap-2 px-3 pt-2.5 pb-1.5 font-medium">
        <TrayGlyph />
        {t("onboarding.done.panel.name")}
        {ready && <span className="ms-auto text-small font-normal text-ink-2">{t("onboarding.done.panel.ready")}</span>}
      </div>
      {!ready && <div className="px-3 pb-1.5 text-small leading-5">{banner}</div>}
      <Row
        name={t("onboarding.done.panel.languages")}
        label={t("onboarding.done.panel.changeLanguages", { languages })}
        onClick={() => onEdit("welcome")}
      >
        {languages}
      </Row>
      <Row
        name={t("onboarding.done.panel.model")}
        label={t("onboarding.done.panel.changeModel", { model })}
        onClick={() => onEdit("model")}
      >
        {model}
      </Row>
      {!needsCommand && <ShortcutRow hotkey={hotkey} keysDown={keysDown} capture={capture} />}
      <div className="mt-1 flex items-center justify-between gap-3 border-t border-line px-3 py-2 text-sm">
        <label htmlFor={atLoginId}>{t("onboarding.done.atLogin")}</label>
        <input
          id={atLoginId}
          type="checkbox"
          role="switch"
          className="switch shrink-0"
          checked={atLogin}
          onChange={() => setOnboarding({ atLogin: !atLogin })}
        />
      </div>
    </div>
  );
}

interface RowProps {
  name: string;
  label: string;
  onClick: () => void;
  children: ReactNode;
}

const rowClass = "flex w-full items-center gap-3 px-3 py-1.5 text-start text-sm hover:bg-wash focus-visible:-outline-offset-2";

function Row({ name, label, onClick, children }: RowProps) {
  return (
    <button type="button" aria-label={label} onClick={onClick} className={rowClass}>
      <span className="text-ink-2">{name}</span>
      <span className="ms-auto min-w-0 truncate">{children}</span>
      <RowEnd />
    </button>
  );
}

const RowEnd = () => <Icon of={ChevronRight} size={14} className="shrink-0 opacity-60 rtl:-scale-x-100" />;

/** So long, a press that ended a capture doesn't begin the next one. */
const guardMs = 800;

function ShortcutRow({ hotkey, keysDown, capture }: Pick<DonePanelProps, "hotkey" | "keysDown" | "capture">) {
  const { t } = useTranslation();
  const row = useRef<HTMLButtonElement>(null);
  const keys = useRef<HTMLSpanElement>(null);
  const cancelledAt = useRef(-Infinity);
  const { isCapturing, cancel } = capture;
  useEffect(() => {
    if (!isCapturing) return;
    const onPointerDown = (event: PointerEvent) => {
      if (keys.current?.contains(event.target as Node)) return;
      if (row.current?.contains(event.target as Node)) cancelledAt.current = performance.now();
      cancel();
    };
    window.addEventListener("pointerdown", onPointerDown, true);
    return () => window.removeEventListener("pointerdown", onPointerDown, true);
  }, [isCapturing]);

  const label = isCapturing ? t("onboarding.demo.pressKeys") : t("onboarding.try.changeKeys", { keys: formatShortcut(hotkey) });
  return (
    <CaptureButton
      ref={row}
      aria-label={label}
      onClick={() => {
        if (!isCapturing && performance.now() - cancelledAt.current >= guardMs) void capture.start();
      }}
      className={`group ${rowClass}`}
    >
      <span className="text-ink-2">{t("onboarding.done.panel.shortcut")}</span>
      <span ref={keys} className="ms-auto flex">
        {isCapturing ? (
          <KeysInProgress partial={capture.partial} size="line" label={t("settings.general.shortcut.pressKeys")} />
        ) : (
          <Keycaps hotkey={hotkey} size="line" state={keysDown ? "pressed" : "lift"} />
        )}
      </span>
      <RowEnd />
    </CaptureButton>
  );
}
