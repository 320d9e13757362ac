import { create } from "zustand";
import { type AudioDevice, commands, type CustomSounds } from "../bindings";

type Kind = "input" | "output";

/** The device that the desktop chooses. Always the first of its list. */
const defaultDevice: AudioDevice = { index: "default", name: "Default", is_default: true };

const useStore = create(() => ({
  input: [defaultDevice],
  output: [defaultDevice],
  customSounds: { start: false, stop: false } as CustomSounds,
}));

/** Microphones, or what plays sound, as `refreshDevices` found them last. */
export function useDevices(kind: Kind): AudioDevice[] {
  return useStore((state) => state[kind]);
}

export async function refreshDevices(kind: Kind): Promise<void> {
  let found: AudioDevice[] = [];
  try {
    const reply = await (kind === "input" ? commands.getAvailableMicrophones() : commands.getAvailableOutputDevices());
    if (reply.status === "error") throw reply.error;
    found = reply.data.filter(({ name }) => name.toLowerCase() !== "default");
  } catch (error) {
    console.error(`Failed to load ${kind === "input" ? "audio" : "output"} devices:`, error);
  }
  useStore.setState({ [kind]: [defaultDevice, ...found] });
}

/** Which sounds of the user's own lie in the program's folder. */
export function useCustomSounds(): CustomSounds {
  return useStore((state) => state.customSounds);
}

export async function refreshCustomSounds(): Promise<void> {
  try {
    useStore.setState({ customSounds: await commands.checkCustomSounds() });
  } catch (error) {
    console.error("Failed to check custom sounds:", error);
  }
}
