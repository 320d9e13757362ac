export function Wordmark({ width, className }: { width: number; className?: string }) {
  return (
    <svg width={width} viewBox="0 0 120 36" role="img" aria-label="Sorvek" className={className}>
      <text x="60" y="27" textAnchor="middle" fontSize="30" fontWeight="700" fill="currentColor" fontFamily="var(--font-serif)">
        Sorvek
      </text>
    </svg>
  );
}
