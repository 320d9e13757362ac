/** An exclamation mark in a disc of the current colour. */
export function NoticeIcon({ size }: { size: number }) {
  return (
    <svg width={size} height={size} viewBox="0 0 16 16" strokeLinecap="round" aria-hidden="true">
      <circle cx="8" cy="8" r="8" fill="currentColor" />
      <g stroke="var(--color-background)">
        <path d="M8 4v4.6" strokeWidth="2" />
        <path d="M8 11.8h0" strokeWidth="2.2" />
      </g>
    </svg>
  );
}
