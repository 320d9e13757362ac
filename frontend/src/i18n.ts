import i18n, { type BackendModule, type FormatterModule } from "i18next";
import { initReactI18next } from "react-i18next";
import { commands } from "./bindings";
import { getLanguageDirection, languages, matchLanguage, withTheseDigits } from "./languages";
import english from "./locales/en/translation.json";

const tables = import.meta.glob<object>(["./locales/*/translation.json", "!./locales/en/*"], { import: "default" });
const pathOf = (code: string) => `./locales/${code}/translation.json`;

/** The languages whose texts are there, in the order of the table of languages. */
export const supportedLanguages = Object.entries(languages)
  .filter(([code]) => code === "en" || pathOf(code) in tables)
  .map(([code, language]) => ({ code, ...language }));

export const toSupportedLanguage = (tag?: string | null) =>
  matchLanguage(tag, supportedLanguages.map((language) => language.code));

i18n.on("languageChanged", (code) => {
  document.documentElement.dir = getLanguageDirection(code);
  document.documentElement.lang = code;
});

/** Each table but the English one is a file of its own, fetched when its language is first chosen. */
const tableFiles: BackendModule = {
  type: "backend",
  init: () => {},
  // i18next waits for a promise only from a function with two parameters.
  read: async (code: string, _namespace: string) => (await tables[pathOf(code)]?.()) ?? {},
};

/** Numbers in texts as the language writes them: "9,965 texts". */
const numbers: FormatterModule = {
  type: "formatter",
  init: () => {},
  add: () => {},
  addCached: () => {},
  format: (value, _format, language) => (typeof value === "number" ? value.toLocaleString(withTheseDigits(language!)) : value),
};

void i18n
  .use(tableFiles)
  .use(numbers)
  .use(initReactI18next)
  .init({
    resources: { en: { translation: english } },
    partialBundledLanguages: true,
    lng: "en",
    fallbackLng: "en",
    load: "currentOnly",
    initAsync: false, // The first paint already has its texts.
    showSupportNotice: false,
    interpolation: { escapeValue: false, alwaysFormat: true }, // React escapes.
    react: { useSuspense: false },
  });

/** Fulfilled once the texts are there, so that nothing is drawn in English before. Another language stays as it is. */
export async function showLanguage(tag: string) {
  const code = toSupportedLanguage(tag);
  if (code && code !== i18n.language) await i18n.changeLanguage(code);
}

export async function syncLanguageFromSettings() {
  try {
    const settings = await commands.getAppSettings();
    const tag = settings.status === "ok" && settings.data.app_language;
    if (!tag) throw settings.status === "error" ? settings.error : "no language is set";
    await showLanguage(tag);
  } catch (error) {
    console.warn("Failed to sync language from settings:", error);
  }
}

export default i18n;
