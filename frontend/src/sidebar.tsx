import { Cog, Cpu, FlaskConical, History, Icon, type IconNode, Info, Sparkles, Volume2, Waveform } from "./icons";
import { useTranslation } from "react-i18next";
import type { AppSettings } from "./bindings";
import { useSettings } from "./settings";
import { Wordmark } from "./logo";

export interface Section {
  id: string;
  label: string; // the key of its text
  icon: IconNode;
  shownWhen?: (settings: AppSettings | null) => boolean | undefined;
}

/** In the order of the sidebar. The first is open at the start. */
export const sections: readonly [Section, ...Section[]] = [
  { id: "general", label: "sidebar.general", icon: Waveform },
  { id: "reader", label: "sidebar.reader", icon: Volume2 },
  { id: "history", label: "sidebar.history", icon: History },
  { id: "models", label: "sidebar.models", icon: Cpu },
  { id: "advanced", label: "sidebar.advanced", icon: Cog },
  { id: "postprocessing", label: "sidebar.postProcessing", icon: Sparkles, shownWhen: (settings) => settings?.post_process_enabled },
  { id: "debug", label: "sidebar.debug", icon: FlaskConical, shownWhen: (settings) => settings?.debug_mode },
  { id: "about", label: "sidebar.about", icon: Info },
];

type SidebarProps = { active: Section; onChoose: (section: Section) => void };

export function Sidebar({ active, onChoose }: SidebarProps) {
  const { t } = useTranslation();
  const settings = useSettings((store) => store.settings);
  return (
    <nav className="flex w-40 flex-col items-center border-e border-line px-2">
      <Wordmark width={120} className="m-4" />
      <div className="flex w-full flex-col gap-1 border-t border-line pt-2">
        {sections
          .filter((section) => !section.shownWhen || section.shownWhen(settings))
          .map((section) => (
            <button
              key={section.id}
              aria-current={section === active ? "page" : undefined}
              title={t(section.label)}
              onClick={() => onChoose(section)}
              className="flex w-full items-center gap-2 rounded-lg p-2 text-start opacity-85 transition-colors hover:bg-line hover:opacity-100 aria-[current]:bg-line aria-[current]:opacity-100"
            >
              <Icon of={section.icon} />
              <span className="truncate text-sm font-medium">{t(section.label)}</span>
            </button>
          ))}
      </div>
    </nav>
  );
}
