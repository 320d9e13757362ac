import { commands, type Theme } from "./bindings";

const storageKey = "tarvo.theme";
export const themes: readonly Theme[] = ["system", "light", "dark"];

/** Shows a theme and remembers it, so that the next start paints in it at once. */
export function applyTheme(theme: Theme) {
  if (theme === "system") delete document.documentElement.dataset.theme;
  else document.documentElement.dataset.theme = theme;
  try {
    localStorage.setItem(storageKey, theme);
  } catch {
    // The setting itself is kept by the program.
  }
}

/** The theme applied last, or the system's. */
export function readStoredTheme(): Theme {
  try {
    const stored = localStorage.getItem(storageKey);
    return themes.find((theme) => theme === stored) ?? "system";
  } catch {
    return "system";
  }
}

/** For names of languages and other texts in many scripts: the font that has their characters on every machine. */
export const cjkFontClass = (text: string) =>
  /[\p{Script=Han}\p{Script=Hangul}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text) ? "font-cjk-subset" : "";

export async function syncThemeFromSettings() {
  try {
    const settings = await commands.getAppSettings();
    if (settings.status === "error") throw settings.error;
    applyTheme(settings.data.theme ?? "system");
  } catch (error) {
    console.error("Failed to sync theme from settings:", error);
  }
}
