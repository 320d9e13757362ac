import "./test_program";
import { expect, test } from "vitest";

test("a language is fetched when it is chosen, and reads in English where it lacks a text", async () => {
  const root = { dir: "ltr", lang: "en" };
  Object.assign(globalThis, { document: { documentElement: root } });
  const { default: i18n } = await import("./i18n");
  i18n.addResource("en", "translation", "test.only", "English alone");
  await i18n.changeLanguage("he");
  expect([i18n.t("common.close"), i18n.t("test.only"), root]).toEqual(["סגירה", "English alone", { dir: "rtl", lang: "he" }]);
  await i18n.changeLanguage("en"); // All tests share this module.
});

test("numbers choose the words beside them, and are written as the language does", async () => {
  const { default: i18n } = await import("./i18n");
  const exported = async (language: string, count: number) => {
    await i18n.changeLanguage(language);
    return i18n.t("settings.history.exportDone", { count });
  };
  expect([await exported("ru", 3), await exported("ar", 11), await exported("en", 1), await exported("en", 1234)]).toEqual([
    "Экспортированы 3 диктовки", "تم تصدير 11 نصًا", "1 entry exported", "1,234 entries exported",
  ]);
});
