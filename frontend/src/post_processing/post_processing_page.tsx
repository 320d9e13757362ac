import { useTranslation } from "react-i18next";
import { SettingsGroup, SettingsPage } from "../controls/rows";
import { ShortcutField } from "../controls/shortcut_field";
import { PromptEditor } from "./prompt_editor";
import { ProviderRows } from "./provider_rows";

export default function PostProcessingPage() {
  const { t } = useTranslation();
  return (
    <SettingsPage>
      <SettingsGroup title={t("settings.postProcessing.hotkey.title")}>
        <ShortcutField id="transcribe_with_post_process" />
      </SettingsGroup>
      <SettingsGroup title={t("settings.postProcessing.api.title")}>
        <ProviderRows />
      </SettingsGroup>
      <SettingsGroup title={t("settings.postProcessing.prompts.title")}>
        <PromptEditor />
      </SettingsGroup>
    </SettingsPage>
  );
}
