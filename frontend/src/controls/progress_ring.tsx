interface ProgressRingProps {
  progress: number; // 0 to 1
  /** For work whose end isn't known. */
  isPulsing?: boolean;
  size?: number;
  className?: string;
}

export function ProgressRing({ progress, isPulsing, size = 16, className = "" }: ProgressRingProps) {
  const circle = { cx: 8, cy: 8, r: 6.5, fill: "none", strokeWidth: 2.5, pathLength: 1 };
  return (
    <svg width={size} height={size} viewBox="0 0 16 16" aria-hidden className={`shrink-0 -rotate-90 ${isPulsing ? "motion-safe:animate-pulse" : ""} ${className}`}>
      <circle {...circle} className="stroke-line" />
      <circle {...circle} strokeDasharray={`${isPulsing ? 1 : Math.max(0, Math.min(1, progress))} 1`} className="stroke-logo-primary" />
    </svg>
  );
}
