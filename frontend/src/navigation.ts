import { create } from "zustand";
import type { SectionId } from "./sections";
import type { Screen } from "./start_decision";

/** What the main window shows. `screen` is undefined until the start is decided. */
export const useNavigation = create<{ screen?: Screen; section: SectionId }>(() => ({ section: "general" }));

export function openSection(section: SectionId): void {
  useNavigation.setState({ section });
}

export function showScreen(screen: Screen): void {
  useNavigation.setState({ screen });
}
