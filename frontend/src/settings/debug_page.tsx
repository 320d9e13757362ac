import { useTranslation } from "react-i18next";
import { commands, type LogLevel } from "../bindings";
import { host } from "../bridge";
import { SettingsGroup, SettingsPage, ToggleRow } from "../controls/rows";
import { KeyboardDiagnosticRow } from "./keyboard_diagnostic";
import { LiveLogsRow } from "./live_logs";
import { SettingDropdown, SettingSlider, SettingToggle } from "./setting_rows";
import { AlwaysOnMicrophoneRow, ClamshellMicrophoneRow, SoundThemeRow } from "./sound";
import { useSetting } from "./store";
import { useAnswer } from "./use_answer";

const logLevels: { value: LogLevel; label: string }[] = [
  { value: "error", label: "Error" },
  { value: "warn", label: "Warn" },
  { value: "info", label: "Info" },
  { value: "debug", label: "Debug" },
  { value: "trace", label: "Trace" },
];
const ms = (value: number) => `${value}ms`;

export default function DebugPage() {
  const { t } = useTranslation();
  return (
    <SettingsPage>
      <SettingsGroup title={t("settings.debug.title")}>
        <SettingDropdown setting="log_level" text="settings.debug.logLevel" options={logLevels} />
        <UpdateChecksRow />
        <SoundThemeRow />
        <SettingSlider
          setting="word_correction_threshold"
          text="settings.debug.wordCorrectionThreshold"
          min={0}
          max={1}
          standalone
        />
        <SettingSlider setting="paste_delay_ms" text="settings.debug.pasteDelay" min={10} max={5000} step={10} format={ms} />
        <SettingSlider
          setting="paste_delay_after_ms"
          text="settings.debug.pasteDelayAfter"
          min={10}
          max={5000}
          step={10}
          format={ms}
        />
        {(host.osType === "macos" || host.osType === "windows") && (
          <SettingToggle setting="reliable_paste" text="settings.debug.reliablePaste" />
        )}
        <SettingSlider
          setting="hold_threshold_ms"
          text="settings.debug.holdThreshold"
          min={100}
          max={1000}
          step={50}
          format={ms}
        />
        <SettingSlider
          setting="extra_recording_buffer_ms"
          text="settings.debug.recordingBuffer"
          min={0}
          max={1500}
          step={50}
          format={ms}
        />
        <SettingSlider
          setting="language_detection_window_secs"
          text="settings.debug.languageDetectionWindow"
          min={2}
          max={30}
          step={1}
          format={(seconds) => `${seconds}s`}
        />
        <AlwaysOnMicrophoneRow />
        <ClamshellMicrophoneRow />
        {host.osType === "macos" && <KeyboardDiagnosticRow />}
        <LiveLogsRow />
      </SettingsGroup>
    </SettingsPage>
  );
}

function UpdateChecksRow() {
  const { t } = useTranslation();
  const { value, onChange, isUpdating } = useSetting("update_checks_enabled");
  const isLocked = useAnswer(commands.isUpdateChecksLocked, (error) => {
    console.error("Failed to check update checks lock state:", error);
    return false;
  });
  return (
    <ToggleRow
      title={t("settings.debug.updateChecks.label")}
      description={t(`settings.debug.updateChecks.${isLocked ? "lockedDescription" : "description"}`)}
      value={value && !isLocked}
      onChange={onChange}
      isUpdating={isUpdating}
      disabled={isLocked !== false}
    />
  );
}
