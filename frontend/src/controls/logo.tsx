/** Not a picture: on large screens, the view draws a picture's texts at half their size. */
export function Wordmark({ width, className = "" }: { width: number; className?: string }) {
  return (
    <span style={{ width, fontSize: width / 4 }} className={`block text-center font-serif leading-[1.2] font-bold ${className}`}>
      Sorvek
    </span>
  );
}
