/** The languages that people can speak to the program, as its models know them. It brings the catalog along. */
import { catalog } from "./catalog";
import { canonicalCode, compareLanguages, languageName, nativeLanguageName } from "./language_names";

export { joinLanguageNames, languageName, nativeLanguageName } from "./language_names";

export interface LanguageEntry {
  code: string; // canonical
  native: string;
}

declare global {
  interface Window {
    /** What the desktop's languages propose. The program writes it before the page's own scripts run. */
    __TARVO_SYSTEM_LANGUAGES__?: { languages?: string[]; chinese_script?: string };
  }
}

let entries: LanguageEntry[] | undefined;

/** Those that most models know come first. Made at the first use: that takes a while. */
export function pickerLanguages(): readonly LanguageEntry[] {
  if (entries) return entries;
  const counts = new Map<string, number>();
  for (const { role, languages } of catalog.models)
    if (role === "asr") for (const code of new Set(languages.map(canonicalCode))) counts.set(code, (counts.get(code) ?? 0) + 1);
  const codes = [...counts.keys()].sort((a, b) => counts.get(b)! - counts.get(a)! || compareLanguages(a, b));
  return (entries = codes.map((code) => ({ code, native: nativeLanguageName(code) })));
}

export function languageEntry(code: string): LanguageEntry {
  const canonical = canonicalCode(code);
  return pickerLanguages().find((entry) => entry.code === canonical) ?? { code: canonical, native: nativeLanguageName(canonical) };
}

/** Each language once, in the order of the list. */
export function orderLanguages(codes: readonly string[]): LanguageEntry[] {
  const place = (code: string) => {
    const index = pickerLanguages().findIndex((entry) => entry.code === code);
    return index < 0 ? Infinity : index;
  };
  return [...new Set(codes.map(canonicalCode))]
    .map((code) => ({ code, place: place(code) }))
    .sort((a, b) => (a.place === b.place ? compareLanguages(a.code, b.code) : a.place - b.place))
    .map(({ code }) => languageEntry(code));
}

/** What people also call them. */
const aliases: Record<string, string[]> = {
  zh: ["chinese", "mandarin", "putonghua", "guoyu", "普通话", "國語", "汉语", "華語", "中文"],
  yue: ["cantonese", "广东话", "廣東話", "粤语", "粵語"],
  fa: ["farsi"],
  fil: ["tagalog", "pilipino"],
  nb: ["norwegian", "bokmål", "bokmal"],
  ms: ["malaysian", "melayu"],
  id: ["indonesian", "bahasa"],
  he: ["ivrit"],
  hi: ["hindustani"],
  ja: ["nihongo"],
  ko: ["hangul", "hangugeo"],
};

/** Kept for each language of the interface, since a search looks through all of them with each letter. */
const searchTexts = new Map<string, string[]>();

function textsOf({ code, native }: LanguageEntry, interfaceLanguage: string): string[] {
  const key = `${interfaceLanguage} ${code}`;
  let texts = searchTexts.get(key);
  if (!texts) {
    texts = [native, languageName(code, interfaceLanguage), languageName(code, "en"), code, ...(aliases[code] ?? [])];
    searchTexts.set(key, (texts = texts.map((text) => text.toLowerCase())));
  }
  return texts;
}

/** Languages with a name that begins with the query come first, then those where it stands within one. */
export function searchLanguages(query: string, interfaceLanguage: string, list: readonly LanguageEntry[] = pickerLanguages()): LanguageEntry[] {
  const wanted = query.trim().toLowerCase();
  if (!wanted) return [...list];
  const beginning: LanguageEntry[] = [];
  const within: LanguageEntry[] = [];
  for (const entry of list) {
    const texts = textsOf(entry, interfaceLanguage);
    if (texts.some((text) => text.startsWith(wanted))) beginning.push(entry);
    else if (texts.some((text) => text.includes(wanted))) within.push(entry);
  }
  return [...beginning, ...within];
}

/** What somebody speaks who hasn't told yet. */
export function defaultSpokenLanguages(): string[] {
  const proposed = window.__TARVO_SYSTEM_LANGUAGES__?.languages;
  if (proposed?.length) return proposed;
  const code = canonicalCode((navigator.language || "en-US").split("_")[0]!);
  return code !== "en" && pickerLanguages().some((entry) => entry.code === code) ? [code, "en"] : ["en"];
}

export const isChineseLanguage = (code: string) => code === "zh" || code === "yue";

export type ChineseScriptId = "zh-Hans" | "zh-Hant" | "zh-HK";

/** `setting` is what the settings call the script, `tag` the language of its label. */
export const chineseScripts = [
  { id: "zh-Hans", label: "简体", tag: "zh-CN", setting: "simplified" },
  { id: "zh-Hant", label: "繁體", tag: "zh-TW", setting: "traditional_tw" },
  { id: "zh-HK", label: "繁體", tag: "zh-HK", setting: "traditional_hk" },
] as const;

/** The script that the desktop's languages propose. */
export function defaultChineseScript(): ChineseScriptId {
  const proposed = chineseScripts.find(({ setting }) => setting === window.__TARVO_SYSTEM_LANGUAGES__?.chinese_script);
  if (proposed) return proposed.id;
  const tag = navigator.language.toLowerCase();
  return /hk|mo/.test(tag) ? "zh-HK" : /tw|hant/.test(tag) ? "zh-Hant" : "zh-Hans";
}
