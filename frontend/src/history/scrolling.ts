import { type RefObject, useEffect } from "react";

const near = "1000px";

/** Tells when elements come near the part of the window's content that is in sight, and when they leave it. */
export function createNearWatch() {
  const listeners = new Map<Element, (isNear: boolean) => void>();
  let observer: IntersectionObserver | undefined;
  return (element: Element, listener: (isNear: boolean) => void) => {
    observer ??= new IntersectionObserver(
      (changes) => changes.forEach(({ target, isIntersecting }) => listeners.get(target)?.(isIntersecting)),
      { root: element.closest("main"), rootMargin: near }, // Without the root, the margin does nothing.
    );
    listeners.set(element, listener);
    observer.observe(element);
    return () => {
      listeners.delete(element);
      observer!.unobserve(element);
    };
  };
}
export type NearWatch = ReturnType<typeof createNearWatch>;

/**
 * Keeps the row that the user reads where it is while others above it come, go or grow: WebKit doesn't. At the very top,
 * new rows push the others down.
 */
export function useHeldPlace(list: RefObject<HTMLElement>) {
  useEffect(() => {
    const element = list.current!;
    const view = element.closest("main")!;
    const placeOf = (row: Element) => row.getBoundingClientRect().top + view.scrollTop;
    let held: { row: Element; place: number } | undefined;
    const hold = () => {
      if (held?.row.isConnected) {
        const moved = placeOf(held.row) - held.place;
        if (Math.abs(moved) >= 1) view.scrollTop += moved;
      }
      held = undefined;
      if (view.scrollTop <= 0) return;
      const { top } = view.getBoundingClientRect();
      const row = [...element.querySelectorAll("article")].find((row) => row.getBoundingClientRect().bottom > top);
      held = row && { row, place: placeOf(row) };
    };
    const observer = new ResizeObserver(hold); // It tells before the change is painted.
    observer.observe(view.firstElementChild!);
    view.addEventListener("scroll", hold, { passive: true });
    return () => {
      observer.disconnect();
      view.removeEventListener("scroll", hold);
    };
  }, [list]);
}
