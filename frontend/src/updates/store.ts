/** Looks for new versions and installs them, if this build may. */
import { create } from "zustand";
import { commands } from "../bindings";
import { host, invoke, listen } from "../bridge";
import { addresses } from "../addresses";

interface Update {
  version: string;
  rawJson?: { platforms?: Record<string, { url?: unknown } | undefined> };
}
type Progress = { event: "Started"; contentLength?: number } | { event: "Progress"; chunkLength: number } | { event: "Finished" };

interface UpdateState {
  isEnabled: boolean;
  isChecking: boolean;
  isAvailable: boolean;
  isUpToDate: boolean; // for a moment, after the user has asked
  installing?: number; // percent of the download
  /** Where somebody gets the new version whose installation can't replace itself. */
  manualDownload?: string;
}
const idle: UpdateState = { isEnabled: false, isChecking: false, isAvailable: false, isUpToDate: false };
export const useUpdates = create<UpdateState>(() => idle);
const { setState: set, getState: get } = useUpdates;

const shownFor = 3000;
let upToDateTimer: ReturnType<typeof setTimeout> | undefined;
let downloadAddress: string = addresses.releases;

export function enableUpdateChecks(isEnabled: boolean): void {
  clearTimeout(upToDateTimer);
  set({ ...idle, isEnabled }, true);
  if (isEnabled) void checkForUpdates(false);
}

export async function checkForUpdates(isAsked: boolean): Promise<void> {
  if (!get().isEnabled || get().isChecking) return;
  set({ isChecking: true });
  try {
    const update = await invoke<Update | null>("updater|check");
    if (!get().isEnabled) return;
    clearTimeout(upToDateTimer);
    set({ isAvailable: !!update, isUpToDate: !update && isAsked });
    if (update) downloadAddress = installerOf(update);
    else if (isAsked) upToDateTimer = setTimeout(() => set({ isUpToDate: false }), shownFor);
  } catch (error) {
    console.error("Failed to check for updates:", error);
  } finally {
    set({ isChecking: false });
  }
}

function installerOf({ rawJson }: Update): string {
  const url = host.platform === "windows" && rawJson?.platforms?.[`windows-${host.arch}-nsis`]?.url;
  return typeof url === "string" ? url : addresses.releases;
}

export async function installUpdate(): Promise<void> {
  if (!get().isEnabled || get().installing !== undefined) return;
  let unlisten = () => {};
  try {
    if (await commands.isPortable()) return set({ manualDownload: downloadAddress });
    set({ installing: 0 });
    if (!(await invoke<Update | null>("updater|check"))) return console.log("No update available during install attempt");
    let [done, total] = [0, 0];
    unlisten = listen<Progress>("update-progress", ({ payload }) => {
      if (payload.event === "Started") [done, total] = [0, payload.contentLength ?? 0];
      if (payload.event === "Progress") done += payload.chunkLength;
      set({ installing: total > 0 ? Math.min(100, Math.round((done / total) * 100)) : 0 });
    });
    await invoke("updater|download_and_install");
    await invoke("process|restart");
  } catch (error) {
    console.error("Failed to install update:", error);
  } finally {
    unlisten();
    set({ installing: undefined });
  }
}

export const closeManualDownload = () => set({ manualDownload: undefined });
