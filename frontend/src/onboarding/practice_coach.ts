/**
 * Follows a new user's dictations into the practice note, and decides what to tell them. It only decides: the caller reads the
 * clock, and comes back at `nextTime`.
 */
import type { RecordingPhase, TranscriptionCompleteEvent } from "../bindings";
import type { Lesson } from "./state";

type Result = { kind: "none" | "silent" | "noWords" | "nothingTyped" | "finale" } | { kind: "done"; way: Lesson };
type Completion = TranscriptionCompleteEvent & { inNote: boolean };

export interface Coach {
  lessons: Readonly<Record<Lesson, boolean>>;
  phase: "idle" | "listening" | "typing";
  /** How the present dictation is being done, once that is clear. */
  take?: Lesson;
  keysDown: boolean;
  /** The text takes long enough to say where it will appear. */
  isWaiting: boolean;
  result: Result;
  cheers: number;
  /** Seconds that a slow model took. */
  slowWait?: number;

  /** When the time has come for what is still to happen, in milliseconds. */
  due: { isHold?: number; isWaiting?: number; complete?: number; resultEnds?: number };
  waitingSince: number;
  completion?: Completion;
}

export type CoachEvent =
  | { type: "recording"; phase: RecordingPhase }
  | ({ type: "complete" } & Completion) // `inNote`: the note had the focus, and so the text
  | { type: "time" } // `nextTime` has come
  | { type: "noteFocused" }
  | { type: "resultSettled" }; // by the user, or because it was acted on

interface Rules {
  holdThresholdMs: number;
  /** Fewer seconds of speech in one second are slow. */
  comfortableRealTimeFactor: number;
}

const lessonMessageMs = 2000;
const noWordsMessageMs = 5000;
const holdMarginMs = 150; // The program says whether it was a tap shortly after the threshold.
const waitingAfterMs = 400;
const waitingStaysMs = 500;
const none: Result = { kind: "none" };

export const newCoach = (lessons: Coach["lessons"]): Coach => ({
  lessons,
  phase: "idle",
  keysDown: false,
  isWaiting: false,
  result: none,
  cheers: 0,
  due: {},
  waitingSince: 0,
});

export const nextLesson = ({ lessons }: Pick<Coach, "lessons">): Lesson | undefined =>
  !lessons.hold ? "hold" : !lessons.tap ? "tap" : undefined;

/** Infinity: nothing is to happen by itself. */
export const nextTime = ({ due }: Coach) => Math.min(...Object.values(due).filter((time) => time !== undefined), Infinity);

export function advance(coach: Coach, event: CoachEvent, now: number, rules: Rules): Coach {
  switch (event.type) {
    case "recording":
      return record(coach, event.phase, now, rules);
    case "complete": {
      const at = coach.isWaiting ? Math.max(now, coach.waitingSince + waitingStaysMs) : now;
      const completed = { ...coach, completion: event, due: { ...coach.due, isWaiting: undefined, complete: at } };
      return at > now ? completed : complete(completed, now, rules);
    }
    case "time":
      return passTime(coach, now, rules);
    case "noteFocused":
      return coach.result.kind === "nothingTyped" ? { ...coach, result: none } : coach;
    case "resultSettled":
      return { ...coach, result: none, due: { ...coach.due, resultEnds: undefined } };
  }
}

function record(before: Coach, phase: RecordingPhase, now: number, rules: Rules): Coach {
  const coach = { ...before, due: { ...before.due, isHold: undefined } };
  switch (phase) {
    case "started": {
      // The dictation before it ends first, or its end would be taken for this one's.
      const ready = complete(coach, now, rules);
      const resultEnds = ready.result.kind === "noWords" ? undefined : ready.due.resultEnds;
      const due = { resultEnds, isHold: now + rules.holdThresholdMs + holdMarginMs };
      return { ...ready, phase: "listening", keysDown: true, isWaiting: false, due };
    }
    case "locked":
      return { ...coach, keysDown: false, take: "tap" };
    case "cancelled":
      return { ...coach, phase: "idle", take: undefined, keysDown: false, isWaiting: false, result: none, completion: undefined, due: {} };
    case "stopped":
      return { ...coach, phase: "typing", keysDown: false, due: { ...coach.due, isWaiting: now + waitingAfterMs } };
  }
}

function passTime(before: Coach, now: number, rules: Rules): Coach {
  let coach = before;
  const isDue = (what: keyof Coach["due"]) => {
    if ((coach.due[what] ?? Infinity) > now) return false;
    coach = { ...coach, due: { ...coach.due, [what]: undefined } };
    return true;
  };
  if (isDue("isHold")) coach = { ...coach, take: "hold" };
  if (isDue("isWaiting")) coach = { ...coach, isWaiting: true, waitingSince: now };
  if (isDue("resultEnds")) coach = { ...coach, result: none };
  return isDue("complete") ? complete(coach, now, rules) : coach;
}

/** Ends the dictation whose text has arrived, if there is one. */
function complete(coach: Coach, now: number, rules: Rules): Coach {
  const { completion } = coach;
  if (!completion) return coach;
  const way = coach.take ?? "hold"; // A tap is always told.
  const ended: Coach = {
    ...coach,
    phase: "idle",
    take: undefined,
    isWaiting: false,
    result: none,
    completion: undefined,
    due: {},
  };
  const tell = (result: Result, ms?: number): Coach => ({ ...ended, result, due: { resultEnds: ms && now + ms } });

  const failed = completion.outcome === "failed";
  if (failed && completion.inNote) return ended; // A notice of the program's explains it.
  if (completion.outcome === "silent") return tell({ kind: "silent" });
  if (completion.outcome === "empty") return tell({ kind: "noWords" }, noWordsMessageMs);
  if (!completion.inNote) return tell({ kind: "nothingTyped" }); // Also "failed": no other field had the focus, either.

  const { audio_seconds: audio, wait_seconds: wait } = completion;
  const isSlow = audio >= 5 && audio / Math.max(wait, 0.05) < rules.comfortableRealTimeFactor;
  if (isSlow) ended.slowWait = wait;
  if (coach.lessons[way]) return ended;
  ended.lessons = { ...coach.lessons, [way]: true };
  if (!nextLesson(ended)) return tell({ kind: "finale" });
  ended.cheers++;
  return tell({ kind: "done", way }, lessonMessageMs);
}
