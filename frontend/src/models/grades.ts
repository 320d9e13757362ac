/** How measured errors and waits are told to people. */

export type Letter = "A" | "B" | "C" | "D" | "F" | "none";

export interface Grade {
  letter: Letter;
  label: string;
  isUnsupported?: boolean;
}

/** Percentages of wrong words. From a letter's limit on, the next one holds. */
export const errorLimits = { A: 5, B: 10, C: 20, D: 30 };
const signStep = Math.cbrt(2);

export function gradeOf(error: number): Grade {
  const [letter, limit] = (Object.entries(errorLimits) as [Letter, number][]).find(([, limit]) => error < limit) ?? ["F", 0];
  if (letter === "D" || letter === "F") return { letter, label: letter };
  const sign = error < limit / signStep ** 2 ? "+" : error < limit / signStep ? "" : "\u2212";
  return { letter, label: letter + sign };
}

export const unmeasured: Grade = { letter: "none", label: "?" };
export const unsupported: Grade = { letter: "none", label: "—", isUnsupported: true };

/** In seconds, for 30 seconds of speech. From a limit on, the slower level holds. */
export const waitLimits = [2, 3.5, 7.5, 20];

/** 4 is very fast, 0 very slow or unmeasured. */
export const speedLevel = (wait: number | undefined) => (wait === undefined ? 0 : waitLimits.filter((limit) => wait < limit).length);
