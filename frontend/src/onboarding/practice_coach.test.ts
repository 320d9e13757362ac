import { expect, test } from "vitest";
import { advance, type Coach, type CoachEvent, newCoach, nextLesson, nextTime } from "./practice_coach";

const rules = { holdThresholdMs: 300, comfortableRealTimeFactor: 6 };
type Timed = [ms: number, what: string, change?: Partial<Extract<CoachEvent, { type: "complete" }>>];

/** Plays what the page hears, at its times and with the timers between, up to `until`. */
function play(events: Timed[], until: number, lessons = { hold: false, tap: false }): Coach {
  let coach = newCoach(lessons);
  const waitUntil = (ms: number) => {
    for (let time = nextTime(coach); time <= ms; time = nextTime(coach)) coach = advance(coach, { type: "time" }, time, rules);
  };
  for (const [ms, what, change] of events) {
    waitUntil(ms);
    const event: CoachEvent = ["typed", "empty", "silent", "failed"].includes(what)
      ? { type: "complete", outcome: what as "typed", audio_seconds: 2, wait_seconds: 0.3, inNote: true, ...change }
      : ["noteFocused", "resultSettled"].includes(what)
        ? { type: what as "noteFocused" }
        : { type: "recording", phase: what as "started" };
    coach = advance(coach, event, ms, rules);
  }
  waitUntil(until);
  return coach;
}

const held: Timed[] = [[0, "started"], [2000, "stopped"], [2300, "typed"]];
const tapped: Timed[] = [[0, "started"], [50, "locked"], [2000, "stopped"], [2300, "typed"]];
const silent: Timed[] = [[0, "started"], [50, "locked"], [2000, "stopped"], [2300, "silent"]];
const slow: Timed[] = [[0, "started"], [10_000, "stopped"], [13_000, "typed", { audio_seconds: 10, wait_seconds: 3 }]];
const later = (events: Timed[], ms: number) => events.map(([at, ...rest]): Timed => [at + ms, ...rest]);
const knowsTap = { hold: false, tap: true };
const knowsAll = { hold: true, tap: true };

test.each<[string, Timed[], number, Partial<Coach>, Coach["lessons"]?]>([
  ["keys go down at once", held, 0, { phase: "listening", keysDown: true }],
  ["held long enough", held, 450, { take: "hold", keysDown: true }],
  ["holding is learned", held, 2300, { phase: "idle", result: { kind: "done", way: "hold" }, cheers: 1, lessons: { hold: true, tap: false } }],
  ["its praise ends", held, 4300, { result: { kind: "none" } }],
  ["a tap locks", tapped, 500, { phase: "listening", take: "tap", keysDown: false }],
  ["tapping is learned", tapped, 2300, { result: { kind: "done", way: "tap" }, lessons: knowsTap }],
  ["the other way is the last", held, 9000, { result: { kind: "finale" }, cheers: 0, lessons: knowsAll }, knowsTap],
  ["what was learned before says nothing", held, 2300, { result: { kind: "none" }, cheers: 0 }, knowsAll],
  ["too short to tell: held", [[0, "started"], [400, "stopped"], [500, "typed"]], 500, { result: { kind: "done", way: "hold" } }],
  ["a silent microphone stays on screen", silent, 60_000, { phase: "idle", result: { kind: "silent" }, lessons: { hold: false, tap: false } }],
  ["no words", [[0, "started"], [2000, "stopped"], [2100, "empty"]], 7099, { result: { kind: "noWords" } }],
  ["no words, 5 s later", [[0, "started"], [2000, "stopped"], [2100, "empty"]], 7100, { result: { kind: "none" } }],
  ["the program explains a failure", [[0, "started"], [2000, "stopped"], [2100, "failed"]], 2100, { phase: "idle", result: { kind: "none" } }],
  ["text that went elsewhere", [[0, "started"], [2000, "stopped"], [2100, "typed", { inNote: false }]], 60_000, { result: { kind: "nothingTyped" }, lessons: { hold: false, tap: false } }],
  ["text that found no field", [[0, "started"], [2000, "stopped"], [2100, "failed", { inNote: false }]], 60_000, { result: { kind: "nothingTyped" } }],
  ["until the note is focused", [[0, "started"], [2000, "stopped"], [2100, "typed", { inNote: false }], [9000, "noteFocused"]], 9000, { result: { kind: "none" } }],
  ["the wait is shown when it is long", slow, 10_400, { phase: "typing", isWaiting: true }],
  ["a slow model", slow, 13_000, { slowWait: 3, result: { kind: "done", way: "hold" } }],
  ["what was shown stays for half a second", [[0, "started"], [2000, "stopped"], [2500, "typed"]], 2899, { phase: "typing", isWaiting: true }],
  ["and then ends", [[0, "started"], [2000, "stopped"], [2500, "typed"]], 2900, { phase: "idle", isWaiting: false, result: { kind: "done", way: "hold" } }],
  ["the next start ends what still waits", [[0, "started"], [2000, "stopped"], [2500, "typed"], [2600, "started"]], 2650, { phase: "listening", keysDown: true, isWaiting: false, lessons: { hold: true, tap: false } }],
  ["and counts for itself", [...held, ...later(tapped, 2400)], 4700, { result: { kind: "finale" }, lessons: knowsAll }],
  ["an old message's end spares the new one", [...held, ...later(silent, 1500)], 60_000, { result: { kind: "silent" } }],
  ["cancelled", [[0, "started"], [50, "locked"], [900, "cancelled"]], 60_000, { phase: "idle", take: undefined, keysDown: false, result: { kind: "none" } }],
])("%s", (_name, events, until, expected, lessons) => {
  expect(play(events.filter(([ms]) => ms <= until), until, lessons)).toMatchObject(expected);
});

test("what is to learn next", () => {
  expect(nextLesson(play(held, 3000))).toBe("tap");
  expect(nextLesson(play(tapped, 3000))).toBe("hold");
  expect(nextLesson({ lessons: knowsAll })).toBeUndefined();
});
