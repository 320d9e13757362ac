/**
 * The main window's copy of the user's settings.
 *
 * The program holds the truth, and this module its last known state: the record. Changes that the program hasn't answered
 * yet lie over the record, so each shows at once. An answered change goes, and the record is read anew. So what a refusal
 * leaves is what the program holds, whatever else changed meanwhile.
 */
import { create } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { type BindingResponse, commands, events } from "../bindings";
import { attempt, type Result } from "../bridge";
import { coalesced } from "../coalesced";
import { notify } from "../notices/store";
import { refreshDevices } from "./devices";
import { type SettingKey, type Settings, settingCommands } from "./setting_commands";

export type { SettingKey, Settings };

interface State {
  /** The record with the changes under way. Null until the settings were read. */
  settings: Settings | null;
  /** The keys whose change has taken a while. */
  updating: ReadonlySet<string>;
}
const useStore = create<State>(() => ({ settings: null, updating: new Set() }));

// Reading

/** Once the settings were read, as for every page. The component renders again when what it picks has changed. */
export function useSettings<T>(pick: (settings: Settings) => T): T {
  return useStore(useShallow((state) => pick(state.settings!)));
}

/** Whether the change of an update key has taken so long that the user should see it: "binding_transcribe". */
export function useIsUpdating(updateKey: string): boolean {
  return useStore((state) => state.updating.has(updateKey));
}

/** One setting with all that its control needs. */
export function useSetting<K extends SettingKey>(key: K) {
  return {
    value: useSettings((settings) => settings[key]),
    /** False if the program refused the value. The user was told then. */
    onChange: (value: Settings[K]) => setSetting(key, value),
    /** Back to the program's default. */
    onReset: () => resetSetting(key),
    isUpdating: useIsUpdating(key),
  };
}

export const getSettings = (): Settings => useStore.getState().settings!;
export const wereSettingsRead = () => useStore.getState().settings !== null;
export const useWereSettingsRead = () => useStore((state) => state.settings !== null);

let record: Settings | null = null;

/** Reads the settings. What the program changed before this call is there once the promise is fulfilled. */
export async function refreshSettings(): Promise<void> {
  await read();
}

/** False if the program didn't answer. */
const read = coalesced(async () => {
  const reply = await attempt(commands.getAppSettings);
  if (reply.status === "error") {
    console.error("Failed to load settings:", reply.error);
    return false;
  }
  record = withDeviceNames(reply.data as Settings);
  publish();
  return true;
});

/** Where the desktop chooses the device, the record has none. In the lists it is the one named "Default". */
const withDeviceNames = (settings: Settings): Settings => ({
  ...settings,
  selected_microphone: settings.selected_microphone ?? "Default",
  clamshell_microphone: settings.clamshell_microphone ?? "Default",
  selected_output_device: settings.selected_output_device ?? "Default",
});

/** Reads the settings, and again whenever one changes in the program. Once for each page. */
export function followSettings(): Promise<void> {
  events.modelStateChanged.listen(() => void read()); // The choice of a model is a setting too.
  events.settingsChanged.listen(({ payload }) => {
    void read();
    if (payload.setting === "selected_microphone") void refreshDevices("input");
  });
  return refreshSettings();
}

// Changing

type Shown = Partial<Settings> | ((settings: Settings) => Partial<Settings>);

interface Change {
  key: string;
  shown: Shown;
  call: () => Promise<Result<unknown>>;
  /** A newer change of the key takes its place while it waits. */
  isReplaceable: boolean;
  outcome: Promise<Result<unknown>>;
  settle: (outcome: Result<unknown>) => void;
}

/** Oldest first. Of each key, the first is under way and the others wait for it. */
const changes: Change[] = [];
const slowMs = 300;

function publish() {
  const lay = (settings: Settings, { shown }: Change): Settings => ({
    ...settings,
    ...(typeof shown === "function" ? shown(settings) : shown),
  });
  useStore.setState({ settings: record && changes.reduce(lay, record) });
}

function change<T>(key: string, call: () => Promise<Result<T>>, shown: Shown, isReplaceable: boolean) {
  const ofKey = changes.filter((other) => other.key === key);
  const last = ofKey.at(-1);
  if (isReplaceable && ofKey.length > 1 && last?.isReplaceable) {
    Object.assign(last, { call, shown });
    publish();
    return last.outcome as Promise<Result<T>>;
  }
  let settle!: Change["settle"];
  const outcome = new Promise<Result<unknown>>((resolve) => (settle = resolve));
  const added = { key, shown, call, isReplaceable, outcome, settle };
  changes.push(added);
  publish();
  if (!last) void carryOut(added);
  return outcome as Promise<Result<T>>;
}

async function carryOut(change: Change): Promise<void> {
  const slow = setTimeout(() => setUpdating(change.key, true), slowMs);
  const outcome = await attempt(change.call);
  const wasRead = await read();
  clearTimeout(slow);

  changes.splice(changes.indexOf(change), 1);
  if (!wasRead && outcome.status === "ok" && record)
    record = { ...record, ...(typeof change.shown === "function" ? change.shown(record) : change.shown) };
  publish();
  change.settle(outcome);

  const next = changes.find((other) => other.key === change.key);
  if (next) return carryOut(next);
  setUpdating(change.key, false);
}

function setUpdating(key: string, isUpdating: boolean) {
  const { updating } = useStore.getState();
  if (updating.has(key) === isUpdating) return;
  const others = [...updating].filter((other) => other !== key);
  useStore.setState({ updating: new Set(isUpdating ? [...others, key] : others) });
}

/** Tells the user of a refusal, in the program's words. */
async function told<T>(key: string, call: () => Promise<Result<T>>): Promise<Result<T>> {
  const outcome = await attempt(call);
  if (outcome.status === "error") {
    console.error(`Failed to update setting ${key}:`, outcome.error);
    notify({ title: outcome.error });
  }
  return outcome;
}

/**
 * Shows a new value at once and sends it. While an earlier one of that setting is under way, only the newest is kept to
 * follow it. False if the program refused: the user was told, and the setting shows what holds.
 */
export async function setSetting<K extends SettingKey>(key: K, value: Settings[K]): Promise<boolean> {
  const send = settingCommands[key] as (value: Settings[K]) => Promise<Result<null>>;
  return (await change(key, () => told(key, () => send(value)), { [key]: value }, true)).status === "ok";
}

async function resetSetting(key: SettingKey): Promise<boolean> {
  const defaults = await told(key, commands.getDefaultSettings);
  return defaults.status === "ok" && setSetting(key, withDeviceNames(defaults.data as Settings)[key]);
}

/**
 * For a command that changes settings and stands for no key: shows `shown` at once, calls, and reads the settings anew.
 * Calls of one update key follow each other, and each is made. Never rejects. The user was told of a refusal.
 */
export function changeSettings<T>(updateKey: string, call: () => Promise<Result<T>>, shown: Shown = {}): Promise<Result<T>> {
  return change(updateKey, () => told(updateKey, call), shown, false);
}

/** Rejects with an `Error` that has the program's text. The caller tells the user. */
export function updateBinding(id: string, hotkey: string): Promise<void> {
  return changeBinding(id, () => commands.changeBinding(id, hotkey), ({ bindings }) => ({
    bindings: bindings[id] ? { ...bindings, [id]: { ...bindings[id], current_binding: hotkey } } : bindings,
  }));
}

/** As `updateBinding`. */
export function resetBinding(id: string): Promise<void> {
  return changeBinding(id, () => commands.resetBinding(id), {});
}

async function changeBinding(id: string, call: () => Promise<Result<BindingResponse>>, shown: Shown) {
  const outcome = await change(`binding_${id}`, call, shown, false);
  const error = outcome.status === "error" ? outcome.error : !outcome.data.success && (outcome.data.error ?? "Failed to update binding");
  if (error) throw new Error(error);
}
