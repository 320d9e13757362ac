import "../test_program"; // as on Windows
import { expect, test } from "vitest";
import { capturePrompt, formatShortcut, type Heard, hearPage, hearProgram, keycapLabels, nothingHeard } from "./shortcut_keys";

/** The partial texts and the hotkey, from steps such as "+ShiftLeft -ShiftLeft". */
function hear(steps: string, step: (heard: Heard, isDown: boolean, key: string) => Heard) {
  let heard = nothingHeard;
  const shown = steps.split(" ").map((text) => (heard = step(heard, text[0] === "+", text.slice(1))).partial);
  return [...new Set(shown), `=> ${heard.hotkey ?? "none"}`].join(" ").trim();
}
/** A step names a key's place, and what it writes where that matters: "+KeyQ:a". */
const page = (steps: string) =>
  hear(steps, (heard, isDown, text) => {
    const [code = "", key = ""] = text.split(":");
    return hearPage(heard, { type: isDown ? "keydown" : "keyup", code, key });
  });

/** Here a step names all that is held after it, and its key if it isn't a modifier: "+ctrl_left+a:a". */
const program = (steps: string) =>
  hear(steps, (heard, isDown, text) => {
    const [held = "", key = null] = text.split(":");
    return hearProgram(heard, { key, is_key_down: isDown, hotkey_string: held });
  });

test.each([
  [page("+ControlLeft +ShiftLeft +Space -ControlLeft -Space -ShiftLeft"), "ctrl ctrl+shift ctrl+shift+space => ctrl+shift+space"],
  [page("+Space +ControlLeft -Space -ControlLeft"), "space space+ctrl => ctrl+space"],
  [page("+ShiftLeft +ShiftRight -ShiftLeft"), "shift => none"],
  [page("-Enter +F5 +F5 -F5"), "f5 => f5"],
  [page("+NumpadAdd -NumpadAdd"), "keypadplus => keypadplus"],
  [page("+Delete -Delete"), "del => del"],
  [page("+Numpad5 -Numpad5"), "keypad5 => keypad5"],
  [page("+ShiftLeft +KeyQ:A -KeyQ:A -ShiftLeft"), "shift shift+a => shift+a"], // French
  [page("+KeyQ:' -KeyQ:'"), "' => '"], // Dvorak
  [page("+KeyQ:й -KeyQ:й"), "q => q"],
  [page("+Digit1:& -Digit1:&"), "1 => 1"],

  [program("+ctrl_left +ctrl_left+super_left -super_left -"), "ctrl_left ctrl_left+super_left => ctrl_left+super_left"],
  [program("+ctrl_left +ctrl_left+a:a -ctrl_left:a"), "ctrl_left ctrl_left+a => ctrl_left+a"],
  [program("+shift_left +shift_left+mousemiddle:mousemiddle - -mousemiddle:mousemiddle"), "shift_left shift_left+mousemiddle => shift_left+mousemiddle"],
  [program("-return:return +ctrl_left"), "ctrl_left => none"],
])("hears %s", (heard, expected) => expect(heard).toBe(expected));

test.each([
  ["ctrl+super", "Ctrl + Win", "Ctrl Win"],
  ["ctrl_left+a", "Left Ctrl + A", "Ctrl A"],
  ["shift+pageup", "Shift + Page Up", "Shift Page Up"],
  ["escape", "Escape", "Esc"],
  ["option+keypad5", "Option + Keypad 5", "Alt Keypad 5"],
])("shows %s", (hotkey, text, caps) => {
  expect(formatShortcut(hotkey)).toBe(text);
  expect(keycapLabels(hotkey).join(" ")).toBe(caps);
});

test("a capture with modifiers alone asks for a key", () => {
  expect(["", "ctrl+shift_left", "ctrl+a"].map((partial) => capturePrompt(partial).split(".").at(-1))).toEqual(["pressKeys", "addKey", "pressKeys"]);
});
