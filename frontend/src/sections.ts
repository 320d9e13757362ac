import type { ComponentType, LazyExoticComponent } from "react";
import type { IconNode } from "./icons";
import type { Settings } from "./settings/store";

export type SectionId = "general" | "reader" | "history" | "models" | "advanced" | "postprocessing" | "debug" | "about";

export interface Section {
  id: SectionId;
  label: string; // the key of its text
  icon: IconNode;
  page: LazyExoticComponent<ComponentType>;
  shownWhen?: (settings: Settings) => boolean;
}

/** In the order of the sidebar. The first is open at the start. */
export const sections: readonly Section[] = [];
