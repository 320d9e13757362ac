/** Names of spoken languages, for people. They need no list of models. */

const renamed: Record<string, string> = { tl: "fil", no: "nb", iw: "he", jw: "jv" };

/** The code that languages are compared by: models write "no", "nb" or "nb-NO", and all are "nb". */
export function canonicalCode(code: string): string {
  const base = code.trim().toLowerCase().split("-")[0]!;
  return renamed[base] ?? base;
}

/** Kept, like all of its kind here: making one takes longer than all that is asked of it. */
const displayNames = new Map<string, Intl.DisplayNames>();

function displayName(code: string, language: string): string | undefined {
  try {
    let names = displayNames.get(language);
    if (!names) {
      names = new Intl.DisplayNames([language, "en"], { type: "language", fallback: "none" });
      displayNames.set(language, names);
    }
    return names.of(code === "nb" ? "no" : code);
  } catch {
    return undefined; // not a code
  }
}

/** In another language, such as the interface's. The code itself where nobody has a name for it. */
export const languageName = (code: string, language: string) => displayName(code, language) ?? displayName(code, "en") ?? code;

/** In itself: "Español", "日本語". */
export function nativeLanguageName(code: string): string {
  const name = languageName(code, code);
  const first = /^[\p{Script=Latin}\p{Script=Cyrillic}\p{Script=Greek}\p{Script=Armenian}]/u.exec(name)?.[0];
  return first ? first.toLocaleUpperCase(code) + name.slice(first.length) : name;
}

const listFormats = new Map<string, Intl.ListFormat>();

/** "A, B and C" */
export function joinLanguageNames(codes: readonly string[], language: string): string {
  const format = listFormats.get(language) ?? new Intl.ListFormat(language, { type: "conjunction" });
  listFormats.set(language, format);
  return format.format(codes.map((code) => languageName(code, language)));
}

const collator = new Intl.Collator("en");

/** By their English names. */
export const compareLanguages = (a: string, b: string) => collator.compare(sortName(a), sortName(b));
const sortName = (code: string) => (canonicalCode(code) === "zh" ? "Mandarin (Chinese)" : languageName(code, "en"));
