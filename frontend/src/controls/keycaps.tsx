import { type ComponentProps, forwardRef, type KeyboardEvent } from "react";
import { host } from "../bridge";
import { keycapLabels } from "./shortcut_keys";

export { capturePrompt, formatShortcut } from "./shortcut_keys";

const sizes = {
  small: "h-[30px] min-w-[30px] px-2 text-small",
  screen: "h-6 min-w-6 px-1.5 text-label",
  line: "h-[25px] min-w-[25px] px-1.5 text-label",
};
const states = {
  still: "border-b-2 text-plum",
  pressed: "translate-y-px bg-plum text-background",
  partial: "translate-y-px border-dashed text-plum",
  /** Rises with the button that it lies on. */
  lift: "border-b-2 text-plum transition-transform group-hover:-translate-y-0.5 group-focus-visible:-translate-y-0.5",
};

interface KeycapsProps {
  hotkey: string;
  size?: keyof typeof sizes;
  state?: keyof typeof states;
}

/** A hotkey as the keys to press. */
export function Keycaps({ hotkey, size = "small", state = "still" }: KeycapsProps) {
  const labels = hotkey ? keycapLabels(hotkey) : ["…"]; // The desktop has none for it, or doesn't tell them.
  return (
    <span role="img" dir="ltr" aria-label={labels.join(host.osType === "macos" ? " " : " + ")} className="inline-flex items-center gap-1">
      {labels.map((label) => (
        <kbd
          key={label}
          className={`inline-flex items-center justify-center rounded-chip border border-plum ${sizes[size]} ${states[state]}`}
        >
          {label}
        </kbd>
      ))}
    </span>
  );
}

/** What a capture has heard so far, or the place where it will stand. */
export function KeysInProgress({
  partial,
  size = "small",
  label,
}: {
  partial: string;
  size?: keyof typeof sizes;
  label?: string;
}) {
  if (partial) return <Keycaps hotkey={partial} size={size} state="partial" />;
  return (
    <span
      {...(label && { role: "status", "aria-label": label })}
      className={`inline-block animate-key-slot rounded-chip border border-dashed border-plum ${sizes[size]} ${size === "small" ? "w-[88px]" : "w-16"}`}
    />
  );
}

const isSpace = (event: KeyboardEvent) => event.code === "Space" || event.key === " ";

/** A button that begins or ends a capture. Space never presses it, since it may be one of the keys. */
export const CaptureButton = forwardRef<HTMLButtonElement, ComponentProps<"button">>((props, ref) => {
  const refuseSpace = (event: KeyboardEvent) => {
    if (isSpace(event)) event.preventDefault();
  };
  return <button type="button" {...props} ref={ref} onKeyDown={refuseSpace} onKeyUp={refuseSpace} />;
});
