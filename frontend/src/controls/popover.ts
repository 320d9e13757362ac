import { type CSSProperties, useId, useLayoutEffect, useRef } from "react";

interface Options {
  /** The side it opens to where there is room. It turns over near the window's edge. */
  placement?: "below" | "above";
  /** The edge that it shares with its anchor. */
  align?: "start" | "end";
}

/**
 * Holds an element beside another, above all that scrolls or clips:
 *
 *     const { anchor, popover } = usePopover(isOpen);
 *     <button {...anchor} /> <div {...popover}>{isOpen && …}</div>
 *
 * Give borders and shadows to an element inside: on one that turned over, WebKit forgets the registered properties that
 * Tailwind draws them with.
 */
export function usePopover(isOpen: boolean, { placement = "below", align = "end" }: Options = {}) {
  const ref = useRef<HTMLDivElement>(null);
  const name = `--anchor${useId().replaceAll(":", "-")}`;
  useLayoutEffect(() => {
    const element = ref.current;
    if (!element) return;
    element.popover = "manual"; // React 18 doesn't know the attribute.
    if (isOpen) element.showPopover();
    else element.hidePopover();
  }, [isOpen]);

  // The area spans from the shared edge to the other side: logical words, so that they turn with the writing direction.
  const area = `${placement === "below" ? "block-end" : "block-start"} ${align === "end" ? "span-inline-start" : "span-inline-end"}`;
  return {
    anchor: { style: { anchorName: name } as CSSProperties },
    popover: {
      ref,
      style: {
        inset: "auto",
        overflow: "visible",
        positionAnchor: name,
        positionArea: area,
        positionTryFallbacks: "flip-block",
        minWidth: "anchor-size(width)",
      } as CSSProperties,
    },
  };
}
