import i18n from "i18next";
import { initReactI18next } from "react-i18next";
import { commands } from "./bindings";
import { getLanguageDirection, languages, matchLanguage } from "./languages";

const tables = import.meta.glob<object>("./locales/*/translation.json", { eager: true, import: "default" });
const resources = Object.fromEntries(
  Object.entries(tables).map(([path, translation]) => [path.split("/")[2]!, { translation }]),
);

/** The languages whose texts are there, in the order of the table of languages. */
export const supportedLanguages = Object.entries(languages)
  .filter(([code]) => code in resources)
  .map(([code, language]) => ({ code, ...language }));

export const toSupportedLanguage = (tag?: string | null) =>
  matchLanguage(tag, supportedLanguages.map((language) => language.code));

i18n.on("languageChanged", (code) => {
  document.documentElement.dir = getLanguageDirection(code);
  document.documentElement.lang = code;
});

void i18n.use(initReactI18next).init({
  resources,
  lng: "en",
  fallbackLng: "en",
  initAsync: false, // The first paint already has its texts.
  showSupportNotice: false,
  interpolation: { escapeValue: false }, // React escapes.
  react: { useSuspense: false },
});

export async function syncLanguageFromSettings() {
  try {
    const settings = await commands.getAppSettings();
    const tag = settings.status === "ok" && settings.data.app_language;
    if (!tag) throw settings.status === "error" ? settings.error : "no language is set";
    const code = toSupportedLanguage(tag);
    if (code && code !== i18n.language) await i18n.changeLanguage(code);
  } catch (error) {
    console.warn("Failed to sync language from settings:", error);
  }
}

export default i18n;
