import { commands } from "./bindings";
import { host } from "./bridge";

/** What the main window shows: the first run, what must be settled before work can begin, or ("done") the settings. */
export type Screen = "flow" | "permissions" | "migration" | "replaceModel" | "done";

export interface StartDecision {
  screen: Screen;
  /** The selected model, where its format is one that the program no longer reads. */
  inUseRetiredModelId?: string;
}

/** Never fails: a question without an answer doesn't keep a user who was set up from the settings. */
export async function decideStart(): Promise<StartDecision> {
  let wasSetUp = false;
  // All asked at once: the window is empty until they are answered.
  const asked = { retired: commands.getRetiredModels(), isDenied: isMicrophoneDenied().catch(notDenied) };
  asked.retired.catch(() => {}); // A new user doesn't need the answer.
  try {
    const settings = await commands.getAppSettings();
    wasSetUp = settings.status === "ok" && settings.data.onboarding_completed === true;
    if (settings.status === "error" || !wasSetUp) return { screen: "flow" };

    const retired = await asked.retired;
    const inUseRetiredModelId = retired.find((model) => model.id === (settings.data.selected_model ?? ""))?.id;
    if (await asked.isDenied) {
      await showMainWindow();
      return { screen: "permissions", inUseRetiredModelId };
    }
    if (!inUseRetiredModelId) return { screen: "done" };
    await showMainWindow();
    return { screen: "migration", inUseRetiredModelId };
  } catch (error) {
    console.error("Failed to check onboarding status:", error);
    return { screen: wasSetUp ? "done" : "flow" };
  }
}

const notDenied = (error: unknown) => {
  console.error("Failed to check Windows microphone permissions:", error);
  return false;
};

let isDenied: boolean | undefined;
/** As it was when somebody asked last. */
export const wasMicrophoneDenied = () => isDenied;

/** Rejects if the system doesn't tell. */
export async function isMicrophoneDenied(): Promise<boolean> {
  if (host.platform !== "windows") return (isDenied = false);
  const permission = await commands.getWindowsMicrophonePermissionStatus();
  return (isDenied = permission.supported && permission.overall_access === "denied");
}

async function showMainWindow() {
  const failed = (error: unknown) => console.error("Failed to show main window for permission onboarding:", error);
  try {
    const shown = await commands.showMainWindowCommand();
    if (shown.status === "error") failed(shown.error);
  } catch (error) {
    failed(error);
  }
}
