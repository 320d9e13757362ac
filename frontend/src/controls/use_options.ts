import { useTranslation } from "react-i18next";

const camelCase = (value: string) => value.replace(/_(.)/g, (_, letter: string) => letter.toUpperCase());

/** A dropdown's options. Their labels stand in the texts under `text`, each by its value in camel case. */
export function useOptions<V extends string>(text: string, values: readonly V[]) {
  const { t } = useTranslation();
  return values.map((value) => ({ value, label: t(`${text}.${camelCase(value)}`) }));
}
