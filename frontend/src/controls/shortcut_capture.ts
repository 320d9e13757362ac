import { useEffect, useRef, useState } from "react";
import { useTranslation } from "react-i18next";
import { addresses, openAddress } from "../addresses";
import { commands, events } from "../bindings";
import { reasonOf, type Result } from "../bridge";
import { notify } from "../notices/store";
import { getSettings, updateBinding } from "../settings/store";
import { type Heard, hearPage, hearProgram, nothingHeard } from "./shortcut_keys";

interface Options {
  /** The binding that gets the keys. */
  id: string;
  /** After every end of a capture. */
  onDone?: () => void;
  /** Shows the keys, but calls nothing and saves nothing. */
  inert?: boolean;
  /** Escape ends the capture. Otherwise it is a key as any other. */
  escapeCancels?: boolean;
}

/**
 * Records the keys of a new shortcut. Meanwhile no shortcut works, so everything ends a capture: a hotkey, `cancel`, another
 * window's focus, and the end of the component.
 */
export function useShortcutCapture(options: Options) {
  const { t } = useTranslation();
  const [partial, setPartial] = useState<string>(); // undefined: none runs
  const current = useRef<Capture>();
  const latest = useRef(options);
  latest.current = options;
  /** Each capture ends once: the shortcuts that it gives back may be another's by then. */
  const end = () => {
    current.current?.end();
    current.current = undefined;
  };
  useEffect(() => end, []);

  const finish = () => {
    end();
    setPartial(undefined);
    latest.current.onDone?.();
  };
  const cancel = () => {
    if (current.current) finish();
  };
  const tell = (error: unknown) => notify({ title: t("settings.general.shortcut.errors.set", { error: reasonOf(error) }) });

  /** False if none began: one runs already, or the program refused, and the user was told. */
  const start = async (): Promise<boolean> => {
    if (current.current) return false;
    const capture = beginCapture(options, cancel, async ({ partial, hotkey }) => {
      setPartial(partial);
      if (!hotkey) return;
      capture.stopListening();
      try {
        if (!options.inert) await updateBinding(options.id, hotkey);
      } catch (error) {
        console.error("Failed to change binding:", error);
        tell(error);
      }
      if (current.current === capture) finish();
    });
    current.current = capture;
    setPartial("");
    const error = await capture.refusal;
    if (!error) return current.current === capture;

    if (current.current === capture) {
      end();
      setPartial(undefined);
    }
    if (!error.includes("secure-input-active")) tell(error);
    else {
      const onClick = () => void openAddress(addresses.secureInput, "Failed to open secure input page:");
      notify({ title: t("secureInput.recorderBlocked"), action: { label: t("secureInput.learnMore"), onClick } });
    }
    return false;
  };
  return { isCapturing: partial !== undefined, partial: partial ?? "", start, cancel };
}

/** Without a key for so long, the program gives the shortcuts back. */
const patienceMs = 60_000;

interface Capture {
  /** Why the program doesn't tell the keys. Undefined if all is well. */
  refusal: Promise<string | undefined>;
  stopListening: () => void;
  /** Also gives the shortcuts back. */
  end: () => void;
}

/** The program's key hook tells the keys where the settings choose it, else the page hears them itself. */
function beginCapture({ id, inert, escapeCancels }: Options, cancel: () => void, onHeard: (heard: Heard) => void): Capture {
  const usesProgram = !inert && getSettings().keyboard_implementation === "tarvo_keys";
  let heard: Heard = nothingHeard;
  let patience = window.setTimeout(cancel, patienceMs);
  const tell = (heard: Heard) => {
    window.clearTimeout(patience);
    patience = window.setTimeout(cancel, patienceMs);
    onHeard(heard);
  };
  const stops = [takeKeys((heard) => usesProgram || tell(heard), cancel, escapeCancels), () => window.clearTimeout(patience)];
  if (usesProgram)
    stops.push(
      events.tarvoKeysEvent.listen(({ payload }) => {
        const before = heard;
        heard = hearProgram(heard, payload);
        if (heard !== before) tell(heard);
      }),
    );
  const stopListening = () => stops.forEach((stop) => stop());

  const refusal = inert
    ? Promise.resolve(undefined)
    : failure(usesProgram ? () => commands.startTarvoKeysRecording(id) : commands.suspendAllBindings);
  const end = async () => {
    stopListening();
    // Also when the answer comes after the end. What was refused is another capture's, and stays with it.
    if (inert || ((await refusal) && usesProgram)) return;
    await failure(usesProgram ? commands.stopTarvoKeysRecording : commands.resumeAllBindings);
  };
  return { refusal: usesProgram ? refusal : Promise.resolve(undefined), stopListening, end: () => void end() };
}

async function failure(call: () => Promise<Result<null>>): Promise<string | undefined> {
  try {
    const reply = await call();
    if (reply.status === "ok") return undefined;
    throw reply.error;
  } catch (error) {
    console.error("Failed to capture a shortcut:", error);
    return reasonOf(error);
  }
}

/**
 * Keeps the keys from the rest of the page until the returned function was called and none is held any more: the release of
 * Space would press the button that has the focus.
 */
function takeKeys(onHeard: (heard: Heard) => void, cancel: () => void, escapeCancels = false): () => void {
  let heard = nothingHeard;
  let isOver = false;
  const listeners = new AbortController();
  const stop = () => {
    isOver = true;
    if (heard.held.length === 0) listeners.abort();
  };
  const onKey = (event: KeyboardEvent) => {
    event.preventDefault();
    event.stopImmediatePropagation();
    const before = heard;
    heard = hearPage(heard, event);
    if (isOver) stop();
    else if (escapeCancels && event.key === "Escape" && event.type === "keydown") cancel();
    else if (heard !== before) onHeard(heard);
  };
  // With keys held, what has taken the focus may be the desktop's own menu. Their release is told there.
  const onBlur = () => {
    const wasHolding = heard.held.length > 0;
    heard = nothingHeard;
    if (isOver) stop();
    else if (!wasHolding) cancel();
  };
  const options = { capture: true, signal: listeners.signal };
  window.addEventListener("keydown", onKey, options);
  window.addEventListener("keyup", onKey, options);
  window.addEventListener("blur", (event) => event.target === window && onBlur(), options);
  document.addEventListener("visibilitychange", () => document.hidden && cancel(), options);
  return stop;
}
