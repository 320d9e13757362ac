import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import type { StreamTextEvent } from "../bindings";

type LiveTextProps = { text: StreamTextEvent; remark: ReactNode; caret: boolean };

/** The text as it grows. Follows its end until the user scrolls away from it. A remark takes its place. */
export function LiveText({ text: { committed, tentative }, remark, caret }: LiveTextProps) {
  const box = useRef<HTMLDivElement>(null);
  const followsEnd = useRef(true);
  const [overflowing, setOverflowing] = useState(false);

  useLayoutEffect(() => {
    const { scrollHeight, clientHeight } = box.current!;
    setOverflowing(scrollHeight > clientHeight + 1);
    if (followsEnd.current && (committed || tentative)) box.current!.scrollTop = scrollHeight;
  }, [committed, tentative, remark]);

  const onScroll = () => {
    const { scrollHeight, clientHeight, scrollTop } = box.current!;
    followsEnd.current = scrollHeight - clientHeight - scrollTop <= 16;
  };
  return (
    <div className="stext">
      <div className="stext-clip">
        <div className={`stext-cap ${overflowing ? "overflowing" : ""}`} ref={box} onScroll={onScroll}>
          {remark ? (
            <p className="sremark">{remark}</p>
          ) : (
            <p dir="auto">
              {committed && `${committed} `}
              <span className="stentative">{tentative}</span>
              {caret && <span className="scaret" />}
            </p>
          )}
        </div>
      </div>
    </div>
  );
}
