import { create } from "zustand";
import { type AppSettings, commands } from "./bindings";
import { listen } from "./bridge";

interface SettingsStore {
  /** Null until they were read. */
  settings: AppSettings | null;
  refresh: () => Promise<void>;
}

/** The main window's copy of the user's settings. */
export const useSettings = create<SettingsStore>((set) => ({
  settings: null,
  refresh: async () => {
    try {
      const reply = await commands.getAppSettings();
      if (reply.status === "error") throw reply.error;
      set({ settings: reply.data });
    } catch (error) {
      console.error("Failed to load settings:", error);
    }
  },
}));

/** Reads the settings, and again whenever one changes in the program. */
export function followSettings() {
  void useSettings.getState().refresh();
  return listen("settings-changed", () => void useSettings.getState().refresh());
}
