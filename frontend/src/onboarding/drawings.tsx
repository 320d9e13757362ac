/** The drawn desktop on which the first run shows how to dictate. Its colours and places are in drawings.css. */
import { type ComponentProps, type Ref, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { Icon, X } from "../icons";
import "./drawings.css";

export type Activity = "idle" | "recording" | "transcribing";

const glyphs = {
  idle: "M4 10.2v3.6M8 7.8v8.4M12 4.8v14.4M10.2 4.8h3.6M10.2 19.2h3.6M16 7.8v8.4M20 10.2v3.6",
  recording: "M5.25 10.7v2.6M8.6 9v6M12 6.2v11.6M15.4 9v6M18.75 10.7v2.6",
  transcribing: "M5.4 12h0M12 12h0M18.6 12h0",
};

/** The program's icon in the panel, as the desktop really shows it. */
export function TrayGlyph({ activity = "idle", size = 16 }: { activity?: Activity; size?: number }) {
  const isRecording = activity === "recording";
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" fill="none" aria-hidden className="shrink-0">
      {isRecording ? (
        <circle cx="12" cy="12" r="11.5" fill="#d8452e" />
      ) : (
        <rect x="1" y="1" width="22" height="22" rx="5.5" fill="currentColor" />
      )}
      <path
        d={glyphs[activity]}
        stroke={isRecording ? "#fff" : "var(--color-background)"}
        strokeWidth={activity === "transcribing" ? 4 : 2.2}
        strokeLinecap="round"
      />
    </svg>
  );
}

export function Taskbar({ activity, tray, isCaught }: { activity: Activity; tray?: Ref<HTMLSpanElement>; isCaught?: boolean }) {
  return (
    <div className="taskbar" aria-hidden>
      <svg width="14" height="14" viewBox="0 0 14 14" fill="currentColor">
        <path d="M0 0h6v6H0zM8 0h6v6H8zM0 8h6v6H0zM8 8h6v6H8z" />
      </svg>
      <i className="bg-[#b9855a]" />
      <i className="bg-[#7d8f6c]" />
      <i className="bg-[#6f86a0]" />
      <span ref={tray} className={`ms-auto flex ${isCaught ? "motion-safe:animate-[caught_0.4s_var(--ease-glide)]" : ""}`}>
        <TrayGlyph activity={activity} />
      </span>
      <span className="clock">9:41</span>
    </div>
  );
}

export function AppWindow({ title, className = "", children, ...rest }: ComponentProps<"div"> & { title: string }) {
  return (
    <div className={`app-window ${className}`} {...rest}>
      <div className="app-title">
        <span className="truncate">{title}</span>
        <svg width="42" height="8" viewBox="0 0 42 8" fill="none" stroke="currentColor" aria-hidden className="shrink-0 rtl:-scale-x-100">
          <path d="M0 4h8M17.5.5h7v7h-7zM34 0l8 8M42 0l-8 8" />
        </svg>
      </div>
      {children}
    </div>
  );
}

/** The small window that shows that the program listens, then that it writes. */
export function RecordingPill({ state }: { state: "hidden" | "rec" | "work" }) {
  const { t } = useTranslation();
  return (
    <div className={`demo-pill ${state}`}>
      {state === "work" ? (
        <>
          <i className="demo-spinner" />
          <span className="whitespace-nowrap">{t("overlay.transcribing")}</span>
        </>
      ) : (
        <>
          <i className="demo-dot" />
          <LevelBars isLive={state === "rec"} />
        </>
      )}
      <Icon of={X} size={9} strokeWidth={4} className="shrink-0 opacity-60" />
    </div>
  );
}

const stillBars = [5, 9, 14, 18, 12, 16, 10, 7, 4];

function LevelBars({ isLive }: { isLive: boolean }) {
  const bars = useRef<HTMLSpanElement>(null);
  useEffect(() => {
    const { children } = bars.current!; // A last frame may come when they are gone from the page.
    const setHeights = (height: (bar: number) => number) =>
      [...children].forEach((bar, index) => ((bar as HTMLElement).style.height = `${Math.max(3, height(index))}px`));
    if (!isLive) return setHeights(() => 3);
    if (prefersStillness()) return setHeights((bar) => stillBars[bar]!);

    const start = performance.now();
    let frame = requestAnimationFrame(function draw(now) {
      const t = (now - start) / 1000;
      // Syllables, words, and chance.
      const speech = Math.max(0, 0.5 * Math.sin(9.1 * t) + 0.35 * Math.sin(3.7 * t + 1) + 0.35 * (Math.random() - 0.3));
      const gain = Math.min(1, 0.12 + 0.95 * speech);
      setHeights((bar) => gain * (0.35 + 0.65 * Math.sin(((bar + 0.5) / 9) * Math.PI)) * (0.65 + Math.random() * 0.35) * 18);
      frame = requestAnimationFrame(draw);
    });
    return () => cancelAnimationFrame(frame);
  }, [isLive]);
  return (
    <span ref={bars} className="demo-bars">
      {stillBars.map((_, bar) => (
        <i key={bar} />
      ))}
    </span>
  );
}

export const prefersStillness = () => matchMedia("(prefers-reduced-motion: reduce)").matches;
