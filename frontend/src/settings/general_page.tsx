import { useTranslation } from "react-i18next";
import type { ShortcutActivation } from "../bindings";
import { host } from "../bridge";
import { SettingsGroup, SettingsPage } from "../controls/rows";
import { ShortcutField } from "../controls/shortcut_field";
import { SettingDropdown } from "./setting_rows";
import { SoundGroup } from "./sound";
import { useSettings } from "./store";
import { useOptions } from "./use_options";

export default function GeneralPage() {
  const { t } = useTranslation();
  const writesChinese = useSettings(
    ({ spoken_languages: spoken, chinese_script: script }) =>
      spoken.includes("zh") || spoken.includes("yue") || script !== "as_transcribed",
  );
  return (
    <SettingsPage>
      <SettingsGroup title={t("settings.general.title")}>
        <ShortcutField id="transcribe" />
        <ShortcutActivationRow />
        <ShortcutField id="read_aloud" />
        {host.osType !== "linux" && <ShortcutField id="cancel" />}
      </SettingsGroup>
      {writesChinese && (
        <SettingsGroup title={t("settings.languages.title")}>
          <ChineseScriptRow />
        </SettingsGroup>
      )}
      <SoundGroup />
    </SettingsPage>
  );
}

function ShortcutActivationRow() {
  const { t } = useTranslation();
  const options = useOptions<ShortcutActivation>("settings.general.shortcutActivation.options", [
    "hold_or_toggle",
    "push_to_talk",
    "toggle",
  ]);
  return (
    <SettingDropdown
      setting="shortcut_activation"
      text="settings.general.shortcutActivation"
      options={options.map((option) => ({
        ...option,
        description: t(`settings.general.shortcutActivation.descriptions.${option.value}`),
      }))}
      menuClassName="w-80 max-w-[calc(100vw-2rem)]"
    />
  );
}

const nativeScripts = { simplified: "简体", traditional_tw: "繁體", traditional_hk: "繁體", as_transcribed: "" };

function ChineseScriptRow() {
  const options = useOptions("settings.advanced.chineseScript.options", [
    "simplified",
    "traditional_tw",
    "traditional_hk",
    "as_transcribed",
  ]);
  return (
    <SettingDropdown
      setting="chinese_script"
      text="settings.advanced.chineseScript"
      options={options.map(({ value, label }) => ({ value, label: `${nativeScripts[value]} ${label}`.trim() }))}
    />
  );
}
