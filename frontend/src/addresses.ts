import { invoke } from "./bridge";

/** The project has no pages on the web yet. Until then they stand on a name that nobody else can ever own. */
const site = "https://sorvek.invalid";

export const addresses = {
  support: `${site}/support`,
  source: `${site}/source`,
  releases: `${site}/releases`,
  /** Why shortcuts can be blocked on macOS. */
  secureInput: `${site}/help/secure-input`,
  /** What some Linux desktops need for shortcuts and typing. */
  linuxGuide: `${site}/help/linux`,
  voiceLicence: "https://huggingface.co/Supertone/supertonic-3/blob/main/LICENSE",
};

/** Opens an address in the user's browser. A failure goes to the log alone, after `failure`. */
export const openAddress = (address: string, failure: string) =>
  invoke<void>("opener|open_url", { url: address }).catch((error) => console.error(failure, error));
