/** The last part of the first run: how dictating works, trying it, and what was set up. */
import { type ReactNode, useEffect, useRef } from "react";
import { useTranslation } from "react-i18next";
import { commands, events } from "../bindings";
import { Button } from "../controls/button";
import { Keycaps } from "../controls/keycaps";
import { useSettings } from "../settings/store";
import { OnboardingScreen, type StepProgress } from "./screen";
import { type Lesson, setLessons, setOnboarding, type Step, useOnboarding } from "./state";

export interface DemoScreenProps {
  progress: StepProgress;
  /** There is a model to try with: the chosen one, or another that understands the user. */
  ready: boolean;
  /** "Retry download" stands beside the banner. */
  downloadFailed: boolean;
  /** How far the chosen model's download is. */
  banner: ReactNode;
  onRetry: () => void;
  onBack: () => void;
  onContinue: () => void;
}

export function DemoScreen({ progress, ready, downloadFailed, banner, onRetry, onBack, onContinue }: DemoScreenProps) {
  const { t } = useTranslation();
  const hotkey = useHotkey();
  useEffect(() => void initialize("initializeShortcuts"), []);
  const retry = (
    <Button variant={ready ? "outline" : "primary"} onClick={onRetry}>
      {t("onboarding.download.retryDownload")}
    </Button>
  );
  return (
    <OnboardingScreen
      progress={progress}
      title={t("onboarding.demo.title")}
      onBack={onBack}
      hint={banner}
      primary={
        <>
          {downloadFailed && retry}
          {(ready || !downloadFailed) && (
            <Button disabled={!ready} onClick={onContinue}>
              {t("onboarding.demo.tryIt")}
            </Button>
          )}
        </>
      }
    >
      <p className="m-auto flex items-center gap-2">
        {t("onboarding.demo.yourShortcut")} <Keycaps hotkey={hotkey} />
      </p>
    </OnboardingScreen>
  );
}

export interface PracticeScreenProps {
  progress: StepProgress;
  /** Shows the last step: what was set up. */
  finished: boolean;
  /** The name of the model that transcribes. */
  model: string | undefined;
  /** The chosen model has arrived. */
  ready: boolean;
  banner: ReactNode;
  /** Without it, there is no faster model for the user's languages. */
  onChangeModel?: () => void;
  /** Changes a choice from the last step, and comes back. */
  onEdit: (step: Step) => void;
  onBack: () => void;
  /** The user has arrived at the last step. */
  onArrive: () => void;
  /** Back from the last step to the practice. */
  onUnfinish: () => void;
  onDone: () => void;
}

export function PracticeScreen(props: PracticeScreenProps) {
  const { t } = useTranslation();
  const hotkey = useHotkey();
  const lessons = useOnboarding((state) => state.lessons);
  const note = useRef<HTMLTextAreaElement>(null);
  const way = useRef<Lesson>("hold");
  useEffect(() => {
    void initialize("initializeInputSimulator");
    void initialize("initializeShortcuts");
    note.current?.focus({ preventScroll: true });
    const stops = [
      events.recordingStateEvent.listen(({ payload: { phase } }) => {
        if (phase === "started") way.current = "hold";
        if (phase === "locked") way.current = "tap";
      }),
      events.transcriptionCompleteEvent.listen(({ payload: { outcome } }) => {
        if (outcome === "typed" && document.activeElement === note.current) setLessons({ [way.current]: true });
      }),
    ];
    return () => stops.forEach((stop) => stop());
  }, []);

  const todo = !lessons.hold ? "hold" : !lessons.tap ? "tap" : undefined;
  if (props.finished) return <DoneScreen {...props} />;
  return (
    <OnboardingScreen
      progress={props.progress}
      title={t("onboarding.try.title")}
      onBack={props.onBack}
      primary={
        <Button variant={todo ? "outline" : "primary"} onClick={props.onArrive}>
          {t(`onboarding.try.${lessons.hold || lessons.tap ? "finish" : "skip"}`)}
        </Button>
      }
    >
      <p className="mx-auto mb-3">
        <Keycaps hotkey={hotkey} />
      </p>
      <textarea
        ref={note}
        aria-label={t("onboarding.try.noteLabel")}
        placeholder={t("onboarding.try.placeholder")}
        spellCheck={false}
        className="min-h-24 flex-1 resize-none rounded-card border border-line-strong bg-transparent p-4"
      />
    </OnboardingScreen>
  );
}

/** Drawn by the practice screen, which it belongs to. */
export function DoneScreen({ progress, model, banner, ready, onEdit, onUnfinish, onDone }: PracticeScreenProps) {
  const { t } = useTranslation();
  const hotkey = useHotkey();
  const atLogin = useOnboarding((state) => state.atLogin);
  return (
    <OnboardingScreen
      progress={progress}
      title={t("onboarding.done.title")}
      onBack={onUnfinish}
      hint={t("onboarding.done.hint")}
      primary={<Button onClick={onDone}>{t("onboarding.done.finish")}</Button>}
    >
      {!ready && banner}
      <div className="m-auto flex flex-col items-center gap-3">
        <Keycaps hotkey={hotkey} />
        <Button variant="ghost" onClick={() => onEdit("welcome")}>
          {t("onboarding.done.panel.languages")}
        </Button>
        <Button variant="ghost" onClick={() => onEdit("model")}>
          {t("onboarding.done.panel.model")}: {model}
        </Button>
        <label className="flex items-center gap-2 text-sm">
          <input type="checkbox" role="switch" className="switch" checked={atLogin} onChange={() => setOnboarding({ atLogin: !atLogin })} />
          {t("onboarding.done.atLogin")}
        </label>
      </div>
    </OnboardingScreen>
  );
}

const useHotkey = () => useSettings(({ bindings }) => bindings.transcribe?.current_binding ?? "");

async function initialize(what: "initializeShortcuts" | "initializeInputSimulator") {
  if (useOnboarding.getState().preview) return;
  try {
    const reply = await commands[what]();
    if (reply.status === "error") throw reply.error;
  } catch (error) {
    console.error("Failed to initialize:", error);
  }
}
