import { expect, test } from "vitest";
import { sampleFor, stillScene } from "./demo_script";

test.each([
  ["hold", ["de", "fr"], "de", /^Können/],
  ["tap", ["de", "fr"], "fr", /^J'aimerais/],
  ["tap", ["de"], "de", /^Ich/],
  ["tap", ["nl"], "en", /^Picnic/],
  ["hold", [], "en", /^Yes!/],
  ["hold", ["yue"], "zh-Hant", /設計/],
] as const)("%s in %s", (mode, languages, language, value) => {
  expect(sampleFor(mode, { languages, script: "zh-Hant" })).toEqual({ language, value: expect.stringMatching(value) });
});

test("without motion, each way is shown while it listens", () => {
  expect(stillScene("hold")).toMatchObject({ phrase: 1, keysDown: true, pill: "rec", pointer: "field", isFocused: true });
  expect(stillScene("tap")).toMatchObject({ phrase: 1, keysDown: false, pill: "rec", pointer: "field", isFocused: true });
});
