import type { SVGProps } from "react";

const motions = { greet: "motion-safe:animate-greet", bounce: "motion-safe:animate-bounce" };
const faces = {
  calm: "M27 36.5q5 4 10 0",
  glad: "M25.5 35q6.5 8.5 13 0z",
  puzzled: "M28 38.5q4-3 8 0",
};

interface MascotProps extends SVGProps<SVGSVGElement> {
  size: number;
  motion?: keyof typeof motions;
  mood?: keyof typeof faces;
}

/** The program's companion: a speech bubble that is all ears. Sound comes in on both sides, and a text cursor stands on top. */
export function Mascot({ size, motion, mood = "calm", className = "", ...rest }: MascotProps) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 64 64"
      fill="none"
      stroke="var(--color-mascot-line)"
      strokeWidth="2.6"
      strokeLinecap="round"
      strokeLinejoin="round"
      aria-hidden
      className={`shrink-0 -rotate-8 ${motion ? motions[motion] : ""} ${className}`}
      {...rest}
    >
      <g stroke="var(--color-text)">
        <path d="M32 6v9M28.5 5h7M10 26v10M4 29v4M54 26v10M60 29v4" />
      </g>
      <path
        d="M32 14c11.5 0 17 6.5 17 16.5S43.5 47 32 47c-1.5 0-3-.1-4.3-.3L19 55l1.3-10.6C16.7 41.5 15 36.8 15 30.5 15 20.5 20.5 14 32 14Z"
        fill="light-dark(#f3d9a4, #ecd3a0)"
      />
      <path d="M21.5 34h0M42.5 34h0" stroke="#e08a5b" strokeWidth="5" opacity=".55" />
      <path d={mood === "glad" ? "M23.5 28.5q2.5-4 5 0M35.5 28.5q2.5-4 5 0" : "M26 27v2.5M38 27v2.5"} strokeWidth={mood === "glad" ? 2.6 : 4} />
      <path d={faces[mood]} fill={mood === "glad" ? "var(--color-mascot-line)" : "none"} strokeWidth="2.2" />
    </svg>
  );
}
