import { useEffect, useState } from "react";
import { useTranslation } from "react-i18next";
import { commands } from "./bindings";
import { pageReady } from "./bridge";
import { getLanguageDirection } from "./languages";
import { followSettings, useSettings } from "./settings";
import { Sidebar, sections } from "./sidebar";
import { decideStart, type StartDecision } from "./start_decision";

export function MainWindowApp() {
  const [start, setStart] = useState<StartDecision>();

  useEffect(() => {
    // Not an effect of the new state: a window that was never shown may be slow to render, and dictation needs this.
    void decideStart().then((decision) => {
      setStart(decision);
      void initializeInput();
    });
  }, []);
  useEffect(followSettings, []);
  useEffect(toggleDebugModeByKey, []);
  useEffect(pageReady, []);

  // The screens of the first run, of permissions and of migration are still to come. Until then each start ends here.
  return start && <SettingsLayout />;
}

function SettingsLayout() {
  const { t, i18n } = useTranslation();
  const [section, setSection] = useState(sections[0]);
  useEffect(refuseSelection, []);
  return (
    <div dir={getLanguageDirection(i18n.language)} className="flex h-screen cursor-default flex-col">
      <div className="flex min-h-0 flex-1">
        <Sidebar active={section} onChoose={setSection} />
        {/* A new element for each section, so that each begins at its top. */}
        <main key={section.id} aria-label={t(section.label)} className="flex-1 overflow-y-auto">
          <div className="mx-auto flex flex-col items-center gap-4 p-4"></div>
        </main>
      </div>
    </div>
  );
}

/** Only inputs and what has the class select-text can be selected. (With `user-select: none`, innerText would be empty.) */
function refuseSelection() {
  const onSelectStart = (event: Event) => {
    const target = event.target instanceof Element ? event.target : (event.target as Node).parentElement;
    if (!target?.closest("input, textarea, .select-text")) event.preventDefault();
  };
  document.addEventListener("selectstart", onSelectStart);
  return () => document.removeEventListener("selectstart", onSelectStart);
}

let inputInitialized = false;

/** The program registers its shortcuts only once a page asks for it: not during the first run. */
async function initializeInput() {
  if (inputInitialized) return;
  inputInitialized = true;
  try {
    const replies = await Promise.all([commands.initializeInputSimulator(), commands.initializeShortcuts()]);
    for (const reply of replies) if (reply.status === "error") throw reply.error;
  } catch (error) {
    console.error("Failed to initialize:", error);
  }
}

function toggleDebugModeByKey() {
  const onKeyDown = (event: KeyboardEvent) => {
    if (!event.shiftKey || !(event.ctrlKey || event.metaKey) || event.key.toLowerCase() !== "d") return;
    event.preventDefault();
    void commands.changeDebugModeSetting(!useSettings.getState().settings?.debug_mode);
  };
  window.addEventListener("keydown", onKeyDown);
  return () => window.removeEventListener("keydown", onKeyDown);
}
