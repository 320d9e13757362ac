import { forwardRef, type PointerEvent, type ReactNode, useEffect, useImperativeHandle, useRef } from "react";

const inset = 3;
const leastThumb = 32;
const restMs = 800;

interface ScrollAreaProps {
  onScroll?: (scroller: HTMLElement) => void;
  children: ReactNode;
}

/** Scrolls without taking room for a bar: a thumb lies over the content while it moves. The end fades while more follows. */
export const ScrollArea = forwardRef<HTMLDivElement, ScrollAreaProps>(function ScrollArea({ onScroll, children }, ref) {
  const scroller = useRef<HTMLDivElement>(null);
  const thumb = useRef<HTMLDivElement>(null);
  const timer = useRef<number>();
  useImperativeHandle(ref, () => scroller.current!);

  /** Written to the elements themselves: React would draw all rows with each movement. */
  const place = () => {
    const { scrollTop, scrollHeight, clientHeight } = scroller.current!;
    const hidden = scrollHeight - clientHeight;
    const track = clientHeight - 2 * inset;
    const height = Math.max(leastThumb, (track * clientHeight) / scrollHeight);
    thumb.current!.hidden = hidden <= 0;
    thumb.current!.style.height = `${height}px`;
    thumb.current!.style.translate = `0 ${inset + (hidden > 0 ? (scrollTop / hidden) * (track - height) : 0)}px`;
    scroller.current!.toggleAttribute("data-more", scrollTop < hidden - 1);
  };
  useEffect(() => {
    const observer = new ResizeObserver(place);
    observer.observe(scroller.current!);
    observer.observe(scroller.current!.firstElementChild!);
    return () => {
      observer.disconnect();
      window.clearTimeout(timer.current);
    };
  }, []);

  const show = () => {
    place();
    thumb.current!.style.opacity = "1";
    window.clearTimeout(timer.current);
    timer.current = window.setTimeout(() => (thumb.current!.style.opacity = "0"), restMs);
  };
  const drag = ({ currentTarget, pointerId, buttons, movementY }: PointerEvent<HTMLElement>) => {
    if (!currentTarget.hasPointerCapture(pointerId) || buttons === 0) return;
    const { scrollHeight, clientHeight } = scroller.current!;
    scroller.current!.scrollTop += (movementY * (scrollHeight - clientHeight)) / (clientHeight - 2 * inset - currentTarget.offsetHeight);
  };
  return (
    <div className="relative min-h-0 flex-1">
      <div
        ref={scroller}
        tabIndex={-1}
        onScroll={() => {
          show();
          onScroll?.(scroller.current!);
        }}
        className="h-full overflow-y-auto [scrollbar-width:none] data-more:mask-b-from-[calc(100%-2rem)]"
      >
        <div>{children}</div>
      </div>
      <div
        ref={thumb}
        onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
        onPointerMove={drag}
        className="absolute end-0.5 top-0 w-1.5 rounded-full bg-(--scrollbar-thumb-hover) opacity-0 transition-opacity"
      />
    </div>
  );
});
