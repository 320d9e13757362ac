import { answers, calls, program } from "../test_program";
import { beforeEach, expect, test, vi } from "vitest";
import { checkForUpdates, enableUpdateChecks, installUpdate, useUpdates } from "./store";

const update = { version: "2.0.0", rawJson: { platforms: { "windows-x86_64-nsis": { url: "https://sorvek.invalid/setup.exe" } } } };

beforeEach(() => {
  answers.clear();
  enableUpdateChecks(false);
  calls.length = 0;
});

test("a build that may not look for updates never asks", async () => {
  await checkForUpdates(true);
  await installUpdate();
  expect(calls).toEqual([]);
});

test('"up to date" is the answer to a question, for a moment', async () => {
  vi.useFakeTimers();
  enableUpdateChecks(true);
  await vi.runAllTimersAsync();
  expect(useUpdates.getState().isUpToDate).toBe(false); // Nobody asked.
  await checkForUpdates(true);
  expect(useUpdates.getState()).toMatchObject({ isUpToDate: true, isChecking: false });
  await vi.runAllTimersAsync();
  expect(useUpdates.getState().isUpToDate).toBe(false);
  vi.useRealTimers();
});

test("a new version is downloaded, installed and started", async () => {
  answers.set("updater|check", { value: update });
  answers.set("is_portable", { value: false });
  const seen: (number | undefined)[] = [];
  answers.set("updater|download_and_install", () => {
    for (const payload of [{ event: "Started", contentLength: 8 }, { event: "Progress", chunkLength: 3 }, { event: "Progress", chunkLength: 9 }]) {
      program.sorvek.deliver(JSON.stringify([["update-progress", payload]]));
      seen.push(useUpdates.getState().installing);
    }
    return { value: null };
  });
  enableUpdateChecks(true);
  await vi.waitFor(() => expect(useUpdates.getState().isAvailable).toBe(true));
  await installUpdate();
  expect(seen).toEqual([0, 38, 100]);
  expect(calls.map(([name]) => name)).toContain("process|restart");
  expect(useUpdates.getState().installing).toBeUndefined();
});

test("a portable copy can't replace itself", async () => {
  answers.set("updater|check", { value: update });
  answers.set("is_portable", { value: true });
  enableUpdateChecks(true);
  await vi.waitFor(() => expect(useUpdates.getState().isAvailable).toBe(true));
  await installUpdate();
  expect(useUpdates.getState().manualDownload).toBe("https://sorvek.invalid/setup.exe");
  expect(calls.map(([name]) => name)).not.toContain("updater|download_and_install");
});
