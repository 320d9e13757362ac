import { expect, test } from "vitest";
import { getLanguageDirection, languages, matchLanguage } from "./languages";

test.each([
  ["zh_Hant_HK", "zh-TW"],
  ["zh-HK", "zh-TW"],
  ["zh-Hans-HK", "zh"],
  ["zh-CN", "zh"],
  ["yue", "zh-TW"],
  ["yue-Hans", "zh"],
  ["pt-BR", "pt"],
  ["EN_us", "en"],
  ["zh-TW", "zh-TW"],
  ["de-AT", "de"],
  ["sr-Latn", null],
  ["", null],
  [undefined, null],
])("the interface for a %s user is in %s", (tag, code) => {
  expect(matchLanguage(tag, Object.keys(languages))).toBe(code);
});

test("Arabic and Hebrew run from right to left, in every region", () => {
  const rightToLeft = ["ar-EG", "HE", "en", "zh-TW", ""].filter((code) => getLanguageDirection(code) === "rtl");
  expect(rightToLeft).toEqual(["ar-EG", "HE"]);
});
