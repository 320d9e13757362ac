interface Language {
  name: string;
  nativeName: string;
  direction?: "rtl";
}

/** The languages that the interface can have, the most used first. Each has its texts in locales/CODE/translation.json. */
export const languages: Record<string, Language> = {
  en: { name: "English", nativeName: "English" },
  zh: { name: "Simplified Chinese", nativeName: "简体中文" },
  "zh-TW": { name: "Traditional Chinese", nativeName: "繁體中文" },
  es: { name: "Spanish", nativeName: "Español" },
  fr: { name: "French", nativeName: "Français" },
  de: { name: "German", nativeName: "Deutsch" },
  ja: { name: "Japanese", nativeName: "日本語" },
  ko: { name: "Korean", nativeName: "한국어" },
  vi: { name: "Vietnamese", nativeName: "Tiếng Việt" },
  pl: { name: "Polish", nativeName: "Polski" },
  it: { name: "Italian", nativeName: "Italiano" },
  ru: { name: "Russian", nativeName: "Русский" },
  uk: { name: "Ukrainian", nativeName: "Українська" },
  pt: { name: "Portuguese", nativeName: "Português" },
  cs: { name: "Czech", nativeName: "Čeština" },
  tr: { name: "Turkish", nativeName: "Türkçe" },
  ar: { name: "Arabic", nativeName: "العربية", direction: "rtl" },
  he: { name: "Hebrew", nativeName: "עברית", direction: "rtl" },
  sv: { name: "Swedish", nativeName: "Svenska" },
  bg: { name: "Bulgarian", nativeName: "Български" },
  nl: { name: "Dutch", nativeName: "Nederlands" },
  ne: { name: "Nepali", nativeName: "नेपाली" },
  hi: { name: "Hindi", nativeName: "हिन्दी" },
  da: { name: "Danish", nativeName: "Dansk" },
  ca: { name: "Catalan", nativeName: "Català" },
  id: { name: "Indonesian", nativeName: "Bahasa Indonesia" },
  th: { name: "Thai", nativeName: "ไทย" },
  hu: { name: "Hungarian", nativeName: "Magyar" },
  hy: { name: "Armenian", nativeName: "Հայերեն" },
};

export function getLanguageDirection(code: string): "rtl" | "ltr" {
  return languages[code.split("-")[0]!.toLowerCase()]?.direction ?? "ltr";
}

/** For the formats of `Intl`: a language with the digits that all its texts have. */
export const withTheseDigits = (code: string) => `${code}-u-nu-latn`;

/** The one of the codes that serves a locale tag such as "zh_Hant_HK" best, or null. */
export function matchLanguage(tag: string | null | undefined, codes: readonly string[]): string | null {
  const wanted = (tag ?? "").toLowerCase().replaceAll("_", "-");
  const [base, ...parts] = wanted.split("-");
  const has = (...names: string[]) => names.some((name) => parts.includes(name));
  const find = (code?: string) => codes.find((known) => known.toLowerCase() === code) ?? null;

  const traditional = base === "yue" ? !has("hans") : base === "zh" && (has("hant") || (has("tw", "hk", "mo") && !has("hans")));
  return find(wanted) ?? find(traditional ? "zh-tw" : base === "yue" ? "zh" : base);
}
