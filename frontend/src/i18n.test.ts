import "./test_program";
import { expect, test } from "vitest";

test("a language whose texts aren't there yet reads in English, from its own side", async () => {
  const root = { dir: "ltr", lang: "en" };
  Object.assign(globalThis, { document: { documentElement: root } });
  const { default: i18n } = await import("./i18n");
  await i18n.changeLanguage("he");
  expect([i18n.t("common.close"), root]).toEqual(["Close", { dir: "rtl", lang: "he" }]);
  await i18n.changeLanguage("en"); // All tests share this module.
});
