/** What is new in each version: Markdown in release_notes/VERSION.md, and release_notes/VERSION.SYSTEM.md for one system. */
export interface ReleaseNote {
  version: string;
  markdown: string;
}
export type NoteFiles = Record<string, string>;

const bundled = import.meta.glob<string>("../release_notes/*.md", { eager: true, query: "?raw", import: "default" });

type Version = [number, number, number];

export function parseVersion(text: string): Version | undefined {
  const parts = /^v?(\d+)\.(\d+)\.(\d+)/i.exec(text.trim());
  return parts ? [Number(parts[1]), Number(parts[2]), Number(parts[3])] : undefined;
}

/** Below 0: `a` is the older one. */
const compare = (a: Version, b: Version) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2];

/** The notes that concern a system, the newest first. */
function notesFor(system: string, files: NoteFiles): (ReleaseNote & { parsed: Version })[] {
  const texts = new Map<string, string[]>();
  for (const path of Object.keys(files).sort()) {
    const name = /([\d.]+\d)(?:\.(linux|macos|windows))?\.md$/.exec(path);
    const parsed = name && parseVersion(name[1]!);
    if (!parsed || (name[2] && name[2] !== system) || !files[path]!.trim()) continue;
    const known = texts.get(name[1]!) ?? [];
    // What concerns everybody stands first.
    texts.set(name[1]!, name[2] ? [...known, files[path]!] : [files[path]!, ...known]);
  }
  return [...texts]
    .map(([version, parts]) => ({ version, markdown: parts.map((part) => part.trim()).join("\n\n"), parsed: parseVersion(version)! }))
    .sort((a, b) => compare(b.parsed, a.parsed));
}

/** The newest note that somebody has not seen yet who now runs this version. Without a last seen version, the newest. */
export function releaseNoteForUpdate(
  system: string,
  current: string,
  lastSeen: string,
  files: NoteFiles = bundled,
): ReleaseNote | undefined {
  const running = parseVersion(current);
  const seen = parseVersion(lastSeen);
  if (!running) return undefined;
  return notesFor(system, files).find(
    ({ parsed }) => compare(parsed, running) <= 0 && (!seen || compare(parsed, seen) > 0),
  );
}

export const latestReleaseNote = (system: string, files: NoteFiles = bundled): ReleaseNote | undefined => notesFor(system, files)[0];
