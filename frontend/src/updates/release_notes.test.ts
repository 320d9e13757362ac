import { expect, test } from "vitest";
import { latestReleaseNote, releaseNoteForUpdate } from "./release_notes";

const files = {
  "release_notes/0.8.0.md": "shortcuts",
  "release_notes/0.9.0.md": "files",
  "release_notes/0.9.0.windows.md": "and Windows",
  "release_notes/0.9.1.linux.md": "pasting",
  "release_notes/1.10.0.md": "  ",
  "release_notes/readme.md": "no note",
};

test.each([
  // running, last seen, on Windows, on Linux
  ["0.9.1", "0.8.0", "0.9.0", "0.9.1"],
  ["v0.9.1-beta", "0.9.0", undefined, "0.9.1"],
  ["0.9.0", "0.9.0", undefined, undefined],
  ["0.8.5", "", "0.8.0", "0.8.0"],
  ["1.10.0", "none", "0.9.0", "0.9.1"],
  ["next", "0.8.0", undefined, undefined],
])("who runs %s and saw the notes of '%s' reads those of %s, on Linux of %s", (current, seen, windows, linux) => {
  const shown = (system: string) => releaseNoteForUpdate(system, current, seen, files)?.version;
  expect([shown("windows"), shown("linux")]).toEqual([windows, linux]);
});

test("what concerns one system stands behind what concerns all", () => {
  expect(latestReleaseNote("windows", files)).toMatchObject({ version: "0.9.0", markdown: "files\n\nand Windows" });
});
