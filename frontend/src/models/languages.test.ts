import { program } from "../test_program";
import { beforeEach, expect, test, vi } from "vitest";
import { defaultChineseScript, defaultSpokenLanguages, nativeLanguageName, searchLanguages } from "./languages";

const found = (query: string) => searchLanguages(query, "en").map(({ code }) => code);

test("names that begin with what is typed come first, other names and spellings count too", () => {
  expect(found("man")[0]).toBe("zh");
  expect(found("man")).toContain("de");
  expect(found("ch")[0]).toBe("zh");
  expect(found(" FARSI ")).toEqual(["fa"]);
  expect(found("norw")).toContain("nb");
  expect(found("xyz")).toEqual([]);
});

test("languages are written as in themselves", () => {
  expect(["es", "nb", "ja", "hy"].map(nativeLanguageName)).toEqual(["Español", "Norsk", "日本語", "Հայերեն"]);
});

const page = program as typeof program & Pick<Window, "__TARVO_SYSTEM_LANGUAGES__">;
beforeEach(() => {
  delete page.__TARVO_SYSTEM_LANGUAGES__;
  vi.unstubAllGlobals();
});

test.each([
  ["pt-BR", "pt en", "zh-Hans"],
  ["en-GB", "en", "zh-Hans"],
  ["xx", "en", "zh-Hans"],
  ["zh-TW", "zh en", "zh-Hant"],
  ["zh-HK", "zh en", "zh-HK"],
])("a browser in %s proposes %s and %s", (language, spoken, script) => {
  vi.stubGlobal("navigator", { language });
  expect(defaultSpokenLanguages().join(" ")).toBe(spoken);
  expect(defaultChineseScript()).toBe(script);
});

test("what the desktop proposes comes before that", () => {
  vi.stubGlobal("navigator", { language: "pt-BR" });
  page.__TARVO_SYSTEM_LANGUAGES__ = { languages: ["yue", "fr"], chinese_script: "traditional_hk" };
  expect([defaultSpokenLanguages().join(" "), defaultChineseScript()]).toEqual(["yue fr", "zh-HK"]);
});
