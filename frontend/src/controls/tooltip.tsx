import {
  cloneElement,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  type SyntheticEvent,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";

declare global {
  interface Element {
    /** To the middle, and not at all if the element is in sight: as for the focus. Firefox lacks it. */
    scrollIntoViewIfNeeded?(): void;
  }
}

interface TooltipProps {
  title?: string;
  text: ReactNode;
  side?: "top" | "bottom";
  /** Where a press has no other meaning, it opens the tooltip too: for touch. */
  openOnPress?: boolean;
  children: ReactElement;
}

const delayMs = 380;
const handOverMs = 600; // From one element to the next, the delay is once enough.
const gap = 8; // to the element, and to the window's edges
let closedAt = -Infinity;

/** The tooltip of one element at a time, which opens at once or after the delay. */
function useBubble() {
  const [anchor, setAnchor] = useState<HTMLElement>();
  const timer = useRef<number>();
  const id = useId();

  const close = () => {
    window.clearTimeout(timer.current);
    setAnchor(undefined);
  };
  const openSoon = (element: HTMLElement) => {
    window.clearTimeout(timer.current);
    timer.current = window.setTimeout(() => setAnchor(element), performance.now() - closedAt < handOverMs ? 0 : delayMs);
  };
  /** Whoever scrolls closes it. WebKit scrolls to what has got the focus, too, but some time later: so that is done first. */
  const openOnFocus = (target: HTMLElement, element: HTMLElement | undefined) => {
    if (!target.matches(":focus-visible")) return;
    target.scrollIntoViewIfNeeded?.();
    requestAnimationFrame(() => target === document.activeElement && setAnchor(element));
  };
  useEffect(() => () => window.clearTimeout(timer.current), []);
  useEffect(() => {
    if (!anchor) return;
    const onKeyDown = (event: KeyboardEvent) => event.key === "Escape" && close();
    window.addEventListener("keydown", onKeyDown, true);
    window.addEventListener("scroll", close, true);
    return () => {
      closedAt = performance.now();
      window.removeEventListener("keydown", onKeyDown, true);
      window.removeEventListener("scroll", close, true);
    };
  }, [anchor]);
  return { id, anchor, open: setAnchor, openSoon, openOnFocus, close };
}

/** Explains its child while the pointer rests on it or the keyboard is there. */
export function Tooltip({ title, text, side = "top", openOnPress, children }: TooltipProps) {
  const { id, anchor, open, openSoon, openOnFocus, close } = useBubble();
  /** The child's own handler comes first. */
  const on = <E extends SyntheticEvent<HTMLElement>>(name: string, handler: (event: E) => void) => ({
    [name]: (event: E) => {
      children.props[name]?.(event);
      handler(event);
    },
  });
  return (
    <>
      {cloneElement(children, {
        ...(anchor && { "aria-describedby": id }),
        ...on("onPointerEnter", (event: PointerEvent<HTMLElement>) => event.pointerType === "mouse" && openSoon(event.currentTarget)),
        ...on("onPointerLeave", ({ pointerType }: PointerEvent<HTMLElement>) => pointerType === "mouse" && close()),
        ...on("onPointerDown", () => openOnPress || close()),
        ...on("onClick", ({ currentTarget }) => openOnPress && open(currentTarget)),
        ...on("onFocus", ({ currentTarget }) => openOnFocus(currentTarget, currentTarget)),
        ...on("onBlur", close),
      })}
      {anchor && createPortal(<Bubble {...{ id, title, text, side, anchor }} />, document.body)}
    </>
  );
}

/**
 * Explains whatever in it has a `data-tooltip`, which is the text. For long lists: hundreds of `Tooltip`s would take most of
 * the time that their rows need.
 */
export function TooltipArea({ children }: { children: ReactNode }) {
  const { id, anchor, openSoon, openOnFocus, close } = useBubble();
  const explained = (target: EventTarget | null) =>
    target instanceof Element ? (target.closest<HTMLElement>("[data-tooltip]") ?? undefined) : undefined;
  return (
    <div
      className="contents"
      onPointerOver={({ target, relatedTarget, pointerType }) => {
        const element = explained(target);
        if (pointerType !== "mouse" || element === explained(relatedTarget)) return;
        close();
        if (element) openSoon(element);
      }}
      onPointerLeave={close}
      onPointerDown={close}
      onFocus={({ target }) => openOnFocus(target, explained(target))}
      onBlur={close}
    >
      {children}
      {anchor?.isConnected &&
        createPortal(<Bubble {...{ id, anchor }} text={anchor.dataset.tooltip} side="top" />, document.body)}
    </div>
  );
}

type BubbleProps = Pick<TooltipProps, "title" | "text" | "side"> & { id: string; anchor: HTMLElement };

function Bubble({ id, title, text, side, anchor }: BubbleProps) {
  const bubble = useRef<HTMLDivElement>(null);
  const arrow = useRef<HTMLSpanElement>(null);
  useLayoutEffect(() => {
    const element = bubble.current!;
    element.popover = "manual"; // above dialogs and menus
    element.showPopover();

    const of = anchor.getBoundingClientRect();
    const { width, height } = element.getBoundingClientRect();
    const hasRoomAbove = of.top - gap - height >= gap;
    const hasRoomBelow = of.bottom + gap + height <= innerHeight - gap;
    const isAbove = side === "bottom" ? !hasRoomBelow : hasRoomAbove || !hasRoomBelow;
    const middle = of.left + of.width / 2;
    const left = Math.max(gap, Math.min(middle - width / 2, document.documentElement.clientWidth - gap - width));
    element.style.left = `${left}px`;
    element.style.top = `${isAbove ? of.top - gap - height : of.bottom + gap}px`;
    arrow.current!.style.left = `${Math.max(12, Math.min(middle - left, width - 12))}px`;
    arrow.current!.style.top = isAbove ? "100%" : "0";
  }, [anchor, side, text, title]);

  return (
    <div
      ref={bubble}
      id={id}
      role="tooltip"
      className="pointer-events-none inset-auto max-w-[248px] overflow-visible rounded-md bg-background-ui px-2 py-1.5 text-xs text-background motion-safe:animate-[fade_0.16s_ease-out]"
    >
      <span ref={arrow} className="absolute size-2 -translate-1/2 rotate-45 bg-background-ui" />
      {title && <p className="font-medium">{title}</p>}
      <div className="relative">{text}</div>
    </div>
  );
}
