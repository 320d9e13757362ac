import type { ReactNode } from "react";
import { useTranslation } from "react-i18next";
import { Button } from "../controls/button";

/** Which of how many steps is shown, from 0. */
export interface StepProgress {
  index: number;
  count: number;
}

interface OnboardingScreenProps {
  progress?: StepProgress;
  /** At the top, opposite the progress. */
  pill?: ReactNode;
  title?: ReactNode;
  subtitle?: ReactNode;
  children: ReactNode;
  onBack?: () => void;
  /** In the place of "Back". */
  left?: ReactNode;
  hint?: ReactNode;
  hintTone?: "plain" | "warning";
  /** The button that leads on. */
  primary?: ReactNode;
  label?: string;
}

/** The frame of every screen of the first run. What is too high for the window scrolls between its two bars. */
export function OnboardingScreen(props: OnboardingScreenProps) {
  const { progress, pill, title, subtitle, children, onBack, left, hint, hintTone = "plain", primary, label } = props;
  const { t } = useTranslation();
  return (
    <main
      aria-label={label}
      className="onboarding m-auto grid h-screen max-h-[600px] w-full max-w-[720px] cursor-default grid-rows-[48px_minmax(0,1fr)_minmax(76px,auto)]"
    >
      <div className="flex items-center justify-between gap-4 px-gutter pt-2">
        {progress ? <ProgressBars {...progress} /> : <span />}
        {pill}
      </div>
      <div className="flex min-h-0 flex-col overflow-y-auto px-gutter motion-safe:animate-fade">
        {title && (
          <header className="shrink-0 pb-4 text-center">
            <h1 className="text-title leading-8 font-medium text-balance">{title}</h1>
            {subtitle && <p className="mt-1 text-ink-2 text-balance">{subtitle}</p>}
          </header>
        )}
        {children}
      </div>
      <div className="flex items-center gap-4 px-gutter">
        {left ??
          (onBack && (
            <Button variant="ghost" onClick={onBack}>
              {t("onboarding.shell.back")}
            </Button>
          ))}
        <div className={`min-w-0 flex-1 text-end text-small leading-5 ${hintTone === "warning" ? "text-warning" : "text-ink-2"}`}>{hint}</div>
        {primary}
      </div>
    </main>
  );
}

function ProgressBars({ index, count }: StepProgress) {
  const { t } = useTranslation();
  const look = (step: number) => (step === index ? "w-6 bg-background-ui" : step < index ? "w-2.5 bg-background-ui/50" : "w-2.5 bg-line-strong/50");
  return (
    <div role="img" aria-label={t("onboarding.shell.progress", { step: index + 1, count })} className="flex gap-1.5">
      {Array.from({ length: count }, (_, step) => (
        <span key={step} className={`h-1 rounded-full transition-[width] ${look(step)}`} />
      ))}
    </div>
  );
}
