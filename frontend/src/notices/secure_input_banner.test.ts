import "../test_program";
import { expect, test } from "vitest";
import type { SecureInputStatus } from "../bindings";
import { secureInputText } from "./secure_input_banner";

const calm: SecureInputStatus = {
  enabled: true,
  sustained: false,
  culprit_pid: null,
  culprit_name: null,
  fallback_active: false,
  covered_bindings: [],
  degraded_bindings: [],
  uncovered_bindings: [],
  recorder_blocked: false,
};

test.each<[string, Partial<SecureInputStatus>, string | undefined, number?]>([
  ["a password field for a moment", { uncovered_bindings: ["cancel"] }, undefined],
  ["a blocked shortcut, told once", { sustained: true, uncovered_bindings: ["cancel"], degraded_bindings: ["cancel"] }, "blockedNoCulprit", 1],
  ["by a known program", { sustained: true, uncovered_bindings: ["a", "b"], culprit_name: "Vault" }, "blockedWithCulprit", 2],
  ["every shortcut is covered", { sustained: true, covered_bindings: ["a"] }, undefined],
  ["but none can be recorded", { recorder_blocked: true }, "recorderBlockedNoCulprit"],
])("%s", (_name, status, key, count) => {
  const text = secureInputText({ ...calm, ...status });
  expect(text?.[0]).toBe(key && `secureInput.${key}`);
  expect(text?.[1]).toEqual(key && { name: status.culprit_name, ...(count && { count }) });
});
