import { type ComponentType, lazy as lazyComponent, type LazyExoticComponent } from "react";
import { Cog, Cpu, FlaskConical, History, type IconNode, Info, Sparkles, Volume2, Waveform } from "./icons";
import type { Settings } from "./settings/store";

export type SectionId = "general" | "reader" | "history" | "models" | "advanced" | "postprocessing" | "debug" | "about";

export interface Section {
  id: SectionId;
  label: string; // the key of its text
  icon: IconNode;
  page: LazyPage;
  shownWhen?: (settings: Settings) => boolean;
}

type PageModule = { default: ComponentType };
type LazyPage = LazyExoticComponent<ComponentType> & { load: () => Promise<PageModule> };

/** A page whose code is fetched when it is first drawn, or before that by `load`. */
const lazy = (load: () => Promise<PageModule>): LazyPage => Object.assign(lazyComponent(load), { load });

/** In the order of the sidebar. The first is open at the start. */
export const sections: readonly Section[] = [
  { id: "general", label: "sidebar.general", icon: Waveform, page: lazy(() => import("./settings/general_page")) },
  { id: "reader", label: "sidebar.reader", icon: Volume2, page: lazy(() => import("./reader/reader_page")) },
  { id: "history", label: "sidebar.history", icon: History, page: lazy(() => import("./history/history_page")) },
  { id: "models", label: "sidebar.models", icon: Cpu, page: lazy(() => import("./models/models_page")) },
  { id: "advanced", label: "sidebar.advanced", icon: Cog, page: lazy(() => import("./settings/advanced_page")) },
  {
    id: "postprocessing",
    label: "sidebar.postProcessing",
    icon: Sparkles,
    page: lazy(() => import("./post_processing/post_processing_page")),
    shownWhen: (settings) => settings.post_process_enabled,
  },
  {
    id: "debug",
    label: "sidebar.debug",
    icon: FlaskConical,
    page: lazy(() => import("./settings/debug_page")),
    shownWhen: (settings) => settings.debug_mode,
  },
  { id: "about", label: "sidebar.about", icon: Info, page: lazy(() => import("./settings/about_page")) },
];
