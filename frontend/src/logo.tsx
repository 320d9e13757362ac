export function Wordmark({ width, className }: { width: number; className?: string }) {
  return (
    <svg width={width} viewBox="0 0 120 36" role="img" aria-label="Sorvek" className={className}>
      <text x="60" y="27" textAnchor="middle" fontSize="30" fontWeight="700" fill="currentColor" fontFamily="var(--font-serif)">
        Sorvek
      </text>
    </svg>
  );
}

/** Speech, drawn as a text cursor between sound waves. */
export function WaveformIcon({ size }: { size?: string | number }) {
  return (
    <svg width={size} height={size} viewBox="0 0 24 24" fill="none" stroke="currentColor" strokeWidth="2" strokeLinecap="round" aria-hidden="true">
      <path d="M3 9v6M7.25 6.5v11M12 3v18M10 3h4M10 21h4M16.75 6.5v11M21 9v6" />
    </svg>
  );
}
