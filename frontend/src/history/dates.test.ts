import "../test_program";
import { expect, test, vi } from "vitest";
import i18n from "../i18n";
import { dayName, dayOf } from "./dates";

const at = (...date: [number, number, number, number?, number?]) => new Date(...date).getTime() / 1000;

test.each([
  ["the first minute of today", at(2026, 11, 31, 0, 0), "Today"],
  ["the last minute of yesterday", at(2026, 11, 30, 23, 59), "Yesterday"],
  ["two days ago", at(2026, 11, 29, 12), "December 29, 2026"],
  ["the same day of another year", at(2025, 11, 31, 12), "December 31, 2025"],
  ["no date at all", 1e20, "100000000000000000000"],
])("%s", (_name, timestamp, expected) => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  expect(dayName(timestamp, dayOf(at(2026, 11, 31, 12)), { t: i18n.t, language: "en" })).toBe(expected);
});
