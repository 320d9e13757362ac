/** Shows how to dictate, on a drawn laptop. */
import { type ReactNode, useEffect, useRef, useState, useSyncExternalStore } from "react";
import { Trans, useTranslation } from "react-i18next";
import { commands, events } from "../bindings";
import { Button } from "../controls/button";
import { CaptureButton, capturePrompt, Keycaps, KeysInProgress } from "../controls/keycaps";
import { DesktopCommand, useNeedsCommand } from "../controls/desktop_command";
import { useShortcutCapture } from "../controls/shortcut_capture";
import { useCanHold, useShortcutService } from "../settings/shortcut_service";
import { useSettings } from "../settings/store";
import { firstScene, play, sampleFor, type Scene, scripts, stillMs, stillScene } from "./demo_script";
import { AppWindow, prefersStillness, RecordingPill, Taskbar } from "./drawings";
import { OnboardingScreen, type StepProgress } from "./screen";
import { getOnboarding, type Lesson, useOnboarding } from "./state";
import { cjkFontClass } from "../theme";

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
  /** `isDictating`: by the shortcut, into the note that comes next. */
  onContinue: (isDictating?: boolean) => void;
}

export function DemoScreen({ progress, ready, downloadFailed, banner, onRetry, onBack, onContinue }: DemoScreenProps) {
  const { t } = useTranslation();
  const hotkey = useHotkey();
  const preview = useOnboarding((state) => state.preview);
  const canHold = useCanHold();
  const needsCommand = useNeedsCommand();
  const question = useShortcutQuestion();
  const nextMode = useRef<Lesson>("hold");
  const capture = useShortcutCapture({
    id: "transcribe",
    inert: preview,
    escapeCancels: true,
    onDone: () => (nextMode.current = "hold"),
  });
  const scene = useScene(capture.isCapturing, nextMode, canHold);
  useInitialShortcuts();
  useEffect(() => {
    // Who does at once what is shown here would dictate into nothing.
    if (ready) return events.recordingStateEvent.listen(({ payload: { phase } }) => phase === "started" && onContinue(true));
  }, [ready]);

  const onShortcut = () => {
    if (capture.isCapturing) return capture.cancel();
    nextMode.current = scene.mode;
    void capture.start();
  };
  return (
    <OnboardingScreen
      progress={progress}
      title={t("onboarding.demo.title")}
      subtitle={<Instructions scene={scene} prompt={capture.isCapturing ? capturePrompt(capture.partial) : undefined} />}
      onBack={onBack}
      hint={banner}
      primary={
        <>
          {downloadFailed && (
            <Button variant={ready ? "outline" : "primary"} onClick={onRetry}>
              {t("onboarding.download.retryDownload")}
            </Button>
          )}
          {(ready || !downloadFailed) && (
            <Button disabled={!ready} onClick={() => onContinue()}>
              {t("onboarding.demo.tryIt")}
            </Button>
          )}
        </>
      }
    >
      <div className={`shrink-0 ${needsCommand || question ? "[zoom:0.8]" : ""}`}>
        <Laptop scene={scene} hotkey={hotkey} isDimmed={capture.isCapturing} />
      </div>
      {needsCommand ? (
        <div className="mx-auto mt-2 flex flex-col items-center gap-1.5 text-center">
          <p className="text-small leading-5 text-ink-2">{t("settings.general.shortcut.desktopCommand")}</p>
          <DesktopCommand id="transcribe" />
        </div>
      ) : (
        <CaptureButton
          onClick={(event) => {
            if (event.detail > 0) event.currentTarget.blur(); // With the keyboard, the user goes on from here.
            onShortcut();
          }}
          className="group mx-auto mt-3 flex flex-wrap items-center justify-center gap-x-3 gap-y-1 rounded-control px-3 py-1 text-sm hover:bg-wash"
        >
          {t("onboarding.demo.yourShortcut")}
          {capture.isCapturing ? <KeysInProgress partial={capture.partial} /> : <Keycaps hotkey={hotkey} state="lift" />}
          <span className="text-logo-primary underline underline-offset-2">
            {t(`onboarding.demo.${capture.isCapturing ? "cancel" : "change"}`)}
          </span>
        </CaptureButton>
      )}
      {question && <p className="mt-1 text-center text-small leading-5 text-ink-2">{question}</p>}
    </OnboardingScreen>
  );
}

/** What to answer where the desktop asks as soon as a program wants a shortcut. */
function useShortcutQuestion(): string | undefined {
  const { t } = useTranslation();
  const questions = useShortcutService((service) => service.questions);
  if (questions === "gnome_shortcuts" || questions === "gnome_both") return t("onboarding.desktop.allowShortcut");
}

/** Plays both ways of dictating in turn, beginning with `nextMode`. Nothing moves while nobody can see it. */
function useScene(isPaused: boolean, nextMode: { current: Lesson }, canHold: boolean): Scene {
  const [scene, setScene] = useState(() => firstScene(nextMode.current));
  const isHidden = useSyncExternalStore(followVisibility, () => document.hidden);
  useEffect(() => {
    let timers: number[] = [];
    const after = (ms: number, act: () => void) => timers.push(window.setTimeout(act, ms));
    const begin = (wanted: Lesson) => {
      const mode = canHold ? wanted : "tap";
      const { moments, ms } = scripts[mode];
      const isStill = prefersStillness();
      timers = [];
      nextMode.current = mode;
      setScene(({ clicks }) => (isStill ? stillScene(mode) : { ...firstScene(mode), clicks }));
      if (!isStill) for (const [at, moment] of moments) after(at, () => setScene((scene) => play(scene, moment)));
      after(isStill ? stillMs : ms, () => begin(mode === "hold" ? "tap" : "hold"));
    };
    if (isPaused) setScene(firstScene(nextMode.current));
    else if (!isHidden) begin(nextMode.current);
    return () => timers.forEach((timer) => window.clearTimeout(timer));
  }, [isPaused, isHidden, canHold]);
  return scene;
}

function followVisibility(onChange: () => void) {
  document.addEventListener("visibilitychange", onChange);
  return () => document.removeEventListener("visibilitychange", onChange);
}

/** All of its texts lie on each other: the longest makes the room, and nothing below jumps. */
function Instructions({ scene, prompt }: { scene: Scene; prompt?: string }) {
  const { t } = useTranslation();
  const phrase = (index: number) => (
    <span key={index} className={`inline-block transition-colors ${scene.phrase === index ? "text-text" : "text-ink-3"}`} />
  );
  return (
    <span className="grid *:[grid-area:1/1]">
      {(["hold", "tap"] as const).map((mode) => (
        <span key={mode} className={prompt || mode !== scene.mode ? "invisible" : ""}>
          <Trans i18nKey={`onboarding.demo.${mode}`} components={[phrase(0), phrase(1), phrase(2)]} />
        </span>
      ))}
      <span role="status">{prompt && t(prompt)}</span>
    </span>
  );
}

function Laptop({ scene, hotkey, isDimmed }: { scene: Scene; hotkey: string; isDimmed: boolean }) {
  const { t } = useTranslation();
  const languages = useOnboarding((state) => state.languages);
  const script = useOnboarding((state) => state.script);
  const { language, value } = sampleFor(scene.mode, { languages, script });
  const isChat = scene.mode === "hold";
  return (
    <div role="img" aria-label={t("onboarding.demo.screenLabel")} className="laptop shrink-0">
      <div className="laptop-lid">
        <div className={`desktop demo-screen ${isDimmed ? "dimmed" : ""}`}>
          <AppWindow title={t(`onboarding.demo.apps.${isChat ? "messages" : "notes"}`)} className={`demo-app ${isChat ? "" : "demo-note"}`}>
            {isChat ? (
              <p className="mx-2.5 mt-2.5 self-start rounded-[12px] rounded-es-[3px] bg-wash px-3 py-1.5">{t("onboarding.demo.chat")}</p>
            ) : (
              <p className="mt-2 px-3.5 font-serif text-name font-medium">{t("onboarding.demo.noteTitle")}</p>
            )}
            <p className={`demo-field ${scene.isFocused ? "focused" : ""}`}>
              {scene.hasLanded && (
                <span lang={language} dir="auto" className={`motion-safe:animate-[demo-land_0.4s_var(--ease-glide)] ${cjkFontClass(value)}`}>
                  {value}
                </span>
              )}
              {scene.isFocused && <i className="demo-caret" />}
            </p>
          </AppWindow>
          <div className="demo-strip">
            <Keycaps hotkey={hotkey} size="screen" state={scene.keysDown ? "pressed" : "still"} />
            <RecordingPill state={scene.pill} />
          </div>
          <Taskbar activity={scene.pill === "rec" ? "recording" : scene.pill === "work" ? "transcribing" : "idle"} />
          <Pointer to={scene.pointer} clicks={scene.clicks} />
        </div>
      </div>
      <div className="laptop-base" />
    </div>
  );
}

function Pointer({ to, clicks }: { to: Scene["pointer"]; clicks: number }) {
  return (
    <div className={`demo-pointer ${to}`}>
      {clicks > 0 && <i key={clicks} className="demo-ripple" />}
      <svg width="16" height="22" viewBox="0 0 16 22" fill="#fff" stroke="#211f1c" strokeWidth="1.3" strokeLinejoin="round">
        <path d="M1 1v16l4-3.5 2.8 6.5 3-1.3L8 12.3h6z" />
      </svg>
    </div>
  );
}

/** The keys of the shortcut that dictates. */
export function useHotkey(): string {
  const hotkey = useSettings(({ bindings }) => bindings.transcribe?.current_binding ?? "");
  return useNeedsCommand() ? "" : hotkey; // Nobody knows what the user has chosen in the desktop's settings.
}

/** Asked again when the desktop has answered: it may hear more than the program does. */
export function useInitialShortcuts() {
  const desktop = useShortcutService((service) => service.desktop);
  useEffect(() => void initialize(commands.initializeShortcuts), [desktop]);
}

/** The program registers its shortcuts only once a page asks for it. */
export async function initialize(ask: typeof commands.initializeShortcuts | typeof commands.initializeInputSimulator) {
  if (getOnboarding().preview) return;
  try {
    const reply = await ask();
    if (reply.status === "error") throw reply.error;
  } catch (error) {
    console.error("Failed to initialize:", error);
  }
}
