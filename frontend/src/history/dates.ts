/** Times and days of the history's entries, in the interface language. Timestamps are in seconds. */
import type { TFunction } from "i18next";
import { withTheseDigits } from "../languages";

interface Formats {
  time: Intl.DateTimeFormat;
  date: Intl.DateTimeFormat;
}
const formats = new Map<string, Formats>(); // To make one takes longer than to format thirty dates.

function formatsOf(language: string): Formats {
  let found = formats.get(language);
  if (!found) {
    const locale = withTheseDigits(language);
    found = {
      time: new Intl.DateTimeFormat(locale, { hour: "2-digit", minute: "2-digit" }),
      date: new Intl.DateTimeFormat(locale, { year: "numeric", month: "long", day: "numeric" }),
    };
    formats.set(language, found);
  }
  return found;
}

function format(timestamp: number, language: string, as: keyof Formats): string {
  try {
    return formatsOf(language)[as].format(timestamp * 1000);
  } catch (error) {
    console.error("Failed to format date:", error);
    return String(timestamp);
  }
}

export const timeOf = (timestamp: number, language: string) => format(timestamp, language, "time");

/** The first moment of a local day, in milliseconds. */
export const dayOf = (timestamp: number) => new Date(timestamp * 1000).setHours(0, 0, 0, 0);

/** `today` is the `dayOf` now. */
export function dayName(timestamp: number, today: number, { t, language }: { t: TFunction; language: string }): string {
  const day = dayOf(timestamp);
  if (day === today) return t("settings.history.today");
  const now = new Date(today);
  if (day === new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1).getTime()) return t("settings.history.yesterday");
  return format(timestamp, language, "date");
}
