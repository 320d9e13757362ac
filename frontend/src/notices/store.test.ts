import { answers, calls, program } from "../test_program";
import { beforeEach, expect, test } from "vitest";
import { clearNotice, followNotices, hideNotices, notify, openPanel, useNotices } from "./store";

const model = { code: "ModelLoadFailed", level: "error", source: "model", detail: null };
const file = { code: "FileTranscriptionFailed", level: "error", source: "file", detail: null };
const programSays = (notices: object[], raised: object | null = null) => () =>
  program.sorvek.deliver(JSON.stringify([["notices-changed", { notices, raised }]]));

answers.set("get_active_notices", { value: [model] });
followNotices();
programSays([])(); // Comes before the answer, which is then too old.

beforeEach(() => {
  programSays([])();
  useNotices.setState({ local: [], toasts: [], isPanelOpen: false });
});

const say = (title: string, key?: string) => () => notify({ title, key });

test.each([
  ["the same notice again comes to the front", [say("a"), say("b"), say("a")], "a| b|", "a| b|", false],
  ["a key replaces its notice, and stays", [say("a", "k"), say("b", "k"), say("c"), hideNotices], "k", "", false],
  ["a cleared notice leaves the toasts", [say("a", "k"), say("b"), () => clearNotice("k")], "b|", "b|", false],
  ["the program's new notice is a toast", [programSays([file, model], file)], "file model", "file", false],
  ["but not in the open panel", [say("a", "k"), openPanel, programSays([file], file), say("b")], "b| k file", "", true],
  ["the last notice closes the panel", [programSays([file], file), openPanel, programSays([])], "", "", false],
  ["there is no empty panel", [openPanel], "", "", false],
])("%s", (_name, steps, listed, toasts, isOpen) => {
  for (const step of steps) step();
  const state = useNotices.getState();
  expect([...state.local.map(({ id }) => id), ...state.notices.map(({ source }) => source)].join(" ")).toBe(listed);
  expect([...state.toasts].sort().join(" ")).toBe(toasts);
  expect(state.isPanelOpen).toBe(isOpen);
});

test("an event is newer than the answer to the first question", () => {
  expect(calls.map(([name]) => name)).toContain("get_active_notices");
  expect(useNotices.getState().notices).toEqual([]);
});
