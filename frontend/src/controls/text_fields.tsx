import { type ComponentProps, type ComponentPropsWithoutRef, forwardRef } from "react";

const look =
  "rounded-md border border-line-strong bg-wash text-sm font-medium select-text transition-colors placeholder:text-ink-3 hover:bg-logo-primary/10 disabled:cursor-not-allowed disabled:opacity-60";

type TextInputProps = ComponentPropsWithoutRef<"input"> & { compact?: boolean };

export const TextInput = forwardRef<HTMLInputElement, TextInputProps>(function TextInput({ compact, className = "", ...props }, ref) {
  return <input type="text" {...props} ref={ref} className={`${look} ${compact ? "px-2 py-1" : "px-3 py-2"} ${className}`} />;
});

export function TextArea({ compact, className = "", ...props }: ComponentProps<"textarea"> & { compact?: boolean }) {
  const size = compact ? "min-h-20 px-2 py-1" : "min-h-25 px-3 py-2";
  // A text runs as it is written, whatever the pages' language.
  return <textarea dir="auto" {...props} className={`${look} resize-y ${size} ${className}`} />;
}
