/** Rows tied to a setting. `text` is the key above the row's "title" (or "label") and "description". */
import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Dropdown, type Option } from "../controls/dropdown";
import { type RowProps, SettingRow, SliderRow, Spinner, ToggleRow } from "../controls/rows";
import { type SettingKey, type Settings, useSetting } from "./store";

type KeyOf<T> = { [K in SettingKey]: Settings[K] extends T ? K : never }[SettingKey];
type Row<K> = Omit<RowProps, "title" | "description"> & { setting: K; text: string };

function useTexts(text: string) {
  const { t, i18n } = useTranslation();
  const description = `${text}.description`;
  return { title: t([`${text}.title`, `${text}.label`]), description: i18n.exists(description) ? t(description) : undefined };
}

export function SettingToggle({ setting, text, ...row }: Row<KeyOf<boolean>> & { children?: ReactNode }) {
  const { value, onChange, isUpdating } = useSetting(setting);
  return <ToggleRow {...useTexts(text)} {...row} {...{ value, onChange, isUpdating }} />;
}

type SettingSliderProps = Row<KeyOf<number>> & { min: number; max: number; step?: number; format?: (value: number) => string };

export function SettingSlider({ setting, text, ...row }: SettingSliderProps) {
  const { value, onChange, onReset, isUpdating } = useSetting(setting);
  return <SliderRow {...useTexts(text)} {...row} {...{ value, onChange, onReset, isUpdating }} />;
}

type SettingDropdownProps<K extends KeyOf<string>> = Row<K> & { options: readonly Option<Settings[K]>[]; onOpen?: () => void };

export function SettingDropdown<K extends KeyOf<string>>({ setting, text, options, onOpen, ...row }: SettingDropdownProps<K>) {
  const { value, onChange, isUpdating } = useSetting(setting);
  const texts = useTexts(text);
  return (
    <SettingRow {...texts} {...row}>
      {isUpdating && <Spinner className="me-2 shrink-0" />}
      <Dropdown label={texts.title} {...{ options, value, onChange, onOpen }} disabled={row.disabled} />
    </SettingRow>
  );
}
