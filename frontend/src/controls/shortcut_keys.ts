/** From pressed keys to the text of a hotkey, "ctrl+shift+space", and from there to what the user reads. */
import type { TarvoKeysEvent } from "../bindings";
import { host } from "../bridge";

const isMac = host.osType === "macos";
const modifiers = new Set("ctrl control shift alt option meta command cmd super win windows fn".split(" "));
const isModifier = (key: string) => modifiers.has(key.toLowerCase().replace(/_(left|right)$/, ""));

// Hearing keys

/** What a capture has heard. */
export interface Heard {
  partial: string;
  hasKey?: boolean; // and not modifiers alone
  held: readonly string[]; // the page's own names of the keys
  /** What was pressed, once it is complete. */
  hotkey?: string;
}
export const nothingHeard: Heard = { partial: "", held: [] };

/** Sent for each key that the program hears while it captures. */
/** The program hears sides of modifiers and mouse buttons too. A hotkey ends with its key, or with its last modifier. */
export function hearProgram(heard: Heard, { key, is_key_down: isDown, hotkey_string: held }: Omit<TarvoKeysEvent, "modifiers">): Heard {
  if (isDown) return held && (key || !heard.hasKey) ? { ...heard, partial: held, hasKey: key !== null } : heard;
  // Enter may have started the capture: the release of a key counts only after its press.
  const isComplete = key ? heard.hasKey : !held && !heard.hasKey && heard.partial;
  return isComplete ? { ...heard, hotkey: heard.partial } : heard;
}

type PageKey = Pick<KeyboardEvent, "type" | "code" | "key">;

/** In the page, a hotkey ends when no key is held any more. */
export function hearPage(heard: Heard, event: PageKey): Heard {
  const id = event.code || event.key;
  const keys = heard.partial ? heard.partial.split("+") : [];
  if (event.type === "keydown") {
    if (heard.held.includes(id)) return heard;
    const name = keyName(event);
    return { partial: keys.includes(name) ? heard.partial : [...keys, name].join("+"), held: [...heard.held, id] };
  }
  if (!heard.held.includes(id)) return heard;
  const held = heard.held.filter((key) => key !== id);
  if (held.length > 0) return { ...heard, held };
  return { partial: heard.partial, held, hotkey: [...keys.filter(isModifier), ...keys.filter((key) => !isModifier(key))].join("+") };
}

const names: Record<string, string> = {
  Delete: "del", Escape: "esc", ContextMenu: "menu", " ": "space",
  ArrowUp: "up", ArrowDown: "down", ArrowLeft: "left", ArrowRight: "right",
  Semicolon: ";", Equal: "=", Comma: ",", Minus: "-", Period: ".", Slash: "/", Backquote: "`", BracketLeft: "[",
  Backslash: "\\", BracketRight: "]", Quote: "'",
  NumpadMultiply: "keypad*", NumpadAdd: "keypadplus", NumpadSubtract: "keypad-", NumpadDecimal: "keypad.", NumpadDivide: "keypad/",
  Shift: "shift", Control: "ctrl", Alt: isMac ? "option" : "alt", Meta: isMac ? "command" : "super", OS: "super",
};

/** The program's word for a key: what the layout writes there, where that is Latin, else the key's place. */
function keyName({ code, key }: PageKey): string {
  const isWritten = /^([a-z]|Escape|CapsLock|Backspace|Tab|ContextMenu)$/i.test(key) || (/^Key/.test(code) && /^[-=[\]\\;',./`]$/.test(key));
  const id = (isWritten ? key : code || key).replace(/^(Shift|Control|Alt|Meta|OS)(Left|Right)$/, "$1");
  return names[id] ?? id.replace(/^(Key|Digit)(?=.$)/, "").replace(/^Numpad/, "keypad").toLowerCase();
}

// Showing them

const labels: Record<string, string> = {
  fn: "fn", capslock: "Caps Lock", numlock: "Num Lock", pageup: "Page Up", pagedown: "Page Down", printscreen: "Print Screen",
  scrolllock: "Scroll Lock", del: "Delete", forwarddelete: "Delete", keypadplus: "Keypad +",
  mouseleft: "Left Mouse", mousemiddle: "Middle Mouse", mouseright: "Right Mouse", mousex1: "Mouse 4", mousex2: "Mouse 5",
  ...(!isMac && { delete: "Backspace" }), // The program's names are those of a Mac's keyboard.
};

function label(key: string): string {
  if (labels[key]) return labels[key];
  if (/^(f\d+|.)$/.test(key)) return key.toUpperCase();
  return key.replace(/^keypad(?=.)/, "keypad ").replace(/(^|\s)\S/g, (letter) => letter.toUpperCase());
}

/** "ctrl_left+super" reads "Left Ctrl + Win". */
export function formatShortcut(hotkey: string): string {
  const format = (key: string) => {
    const name = (host.osType === "windows" ? key.replace(/^super/, "win") : key).trim();
    const [, base, side] = /^(.*)_(left|right)$/.exec(name) ?? [];
    return side ? `${label(side)} ${label(base!)}` : label(name);
  };
  return hotkey.split("+").map(format).join(" + ");
}

const capLabels: Record<string, string> = {
  up: "↑", down: "↓", left: "←", right: "→", escape: "Esc",
  ...(isMac
    ? { option: "⌥", alt: "⌥", command: "⌘", cmd: "⌘", meta: "⌘", super: "⌘", ctrl: "⌃", control: "⌃", shift: "⇧" }
    : { option: "Alt", control: "Ctrl", meta: "Win", super: "Win", command: "Win" }),
};

/** One for each key cap. They have no room for sides. */
export function keycapLabels(hotkey: string): string[] {
  const keys = hotkey.split("+").map((key) => key.trim().replace(/_(left|right)$/, ""));
  return keys.filter(Boolean).map((key) => capLabels[key] ?? label(key));
}

/** The key of the text that asks for what is missing. */
export const capturePrompt = (partial: string) =>
  partial && partial.split("+").every(isModifier) ? "onboarding.demo.addKey" : "onboarding.demo.pressKeys";
