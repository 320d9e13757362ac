import type { ComponentProps } from "react";
import { useTranslation } from "react-i18next";
import { Icon, RotateCcw } from "../icons";

const variants = {
  primary: "border-background-ui bg-background-ui text-background enabled:hover:border-text/80 enabled:hover:bg-text/80",
  "primary-soft": "border-transparent bg-logo-primary/20 enabled:hover:bg-logo-primary/30",
  secondary: "border-line bg-wash enabled:hover:border-logo-primary enabled:hover:bg-logo-primary/20",
  outline: "border-line-strong bg-background enabled:hover:border-plum",
  warning: "border-transparent bg-wash enabled:hover:border-warning enabled:hover:bg-warning-wash",
  danger: "border-error bg-error text-background enabled:hover:bg-error/85",
  "danger-ghost": "border-transparent text-error enabled:hover:bg-error-wash focus-visible:bg-error-wash",
  ghost: "border-transparent enabled:hover:bg-wash",
};
const sizes = { sm: "px-2 py-1 text-xs", md: "px-4 py-[5px] text-sm", lg: "px-4 py-2 text-base" };

type ButtonProps = ComponentProps<"button"> & { variant?: keyof typeof variants; size?: keyof typeof sizes };

export function Button({ variant = "primary", size = "md", className = "", ...props }: ButtonProps) {
  return (
    <button
      type="button"
      {...props}
      className={`rounded-lg border font-medium transition-colors disabled:cursor-not-allowed disabled:opacity-50 ${variants[variant]} ${sizes[size]} ${className}`}
    />
  );
}

/** Puts a setting back to its default. `setting` is its row's title. */
export function ResetButton({ setting, onClick, disabled }: { setting: string; onClick: () => void; disabled?: boolean }) {
  const { t } = useTranslation();
  return (
    <button
      type="button"
      aria-label={t("common.resetSetting", { setting })}
      disabled={disabled}
      onClick={onClick}
      className="ms-1 rounded-md p-1 transition-colors enabled:hover:bg-logo-primary/20 disabled:cursor-not-allowed disabled:opacity-50"
    >
      <Icon of={RotateCcw} size={16} />
    </button>
  );
}
