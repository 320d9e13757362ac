import { create } from "zustand";
import type { Step } from "./onboarding/flow";
import type { SectionId } from "./sections";
import type { Screen, StartDecision } from "./start_decision";

interface Navigation {
  /** Undefined until the start is decided. */
  screen?: Screen;
  inUseRetiredModelId?: string;
  /** A step of the first run that is only looked at. It covers every screen. */
  previewStep?: Step;
  section: SectionId;
}

/** What the main window shows. */
export const useNavigation = create<Navigation>(() => ({ section: "general" }));

export function openSection(section: SectionId): void {
  useNavigation.setState({ section });
}

export function showScreen(screen: Screen): void {
  useNavigation.setState({ screen });
}

export function showDecision({ screen, inUseRetiredModelId }: StartDecision): void {
  useNavigation.setState({ screen, inUseRetiredModelId });
}

/** Without a step, the preview ends. */
export function previewOnboarding(previewStep?: Step): void {
  useNavigation.setState({ previewStep });
}
