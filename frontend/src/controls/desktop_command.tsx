import { useShortcutService } from "../settings/shortcut_service";

const options = { transcribe: "--toggle-transcription", read_aloud: "--read-aloud", cancel: "--cancel" };

/** On a desktop that has no shortcuts for programs, its own settings can start this in place of one. */
export function DesktopCommand({ id }: { id: keyof typeof options }) {
  const command = useShortcutService((service) => service.command);
  return (
    <code
      dir="ltr"
      className="block cursor-text rounded-md border border-line-strong bg-wash px-2 py-1 text-start font-mono text-small break-all select-text"
    >
      {command} {options[id]}
    </code>
  );
}

export const useNeedsCommand = () => useShortcutService(({ desktop }) => desktop === "none");
