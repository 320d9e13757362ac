import { commands } from "../bindings";
import { host } from "../bridge";

let isDenied: boolean | undefined;
/** As it was when somebody asked last. */
export const wasMicrophoneDenied = () => isDenied;

/** Rejects if the system doesn't tell. */
export async function isMicrophoneDenied(): Promise<boolean> {
  if (host.platform !== "windows") return (isDenied = false);
  const permission = await commands.getWindowsMicrophonePermissionStatus();
  return (isDenied = permission.supported && permission.overall_access === "denied");
}
