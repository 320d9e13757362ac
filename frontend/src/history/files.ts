import { create } from "zustand";
import { commands } from "../bindings";
import { reasonOf } from "../bridge";
import i18n from "../i18n";
import { notify } from "../notices/store";

/** A file that the program is reading. Its entry in the history comes once it was read. */
export interface FileRead {
  id: number;
  name: string;
}

/** Newest first. They outlive the page that shows them. */
export const useFileReads = create<{ reads: readonly FileRead[] }>(() => ({ reads: [] }));
let lastId = 0;

const baseName = (path: string) => path.split(/[/\\]/).at(-1) || path;

/** Hands files to the program, one after the other, and tells of each that it can't read. Answers how many it took. */
export async function transcribeFiles(paths: string[]): Promise<number> {
  const files = paths.map((path) => ({ path, id: ++lastId, name: baseName(path) }));
  const added = files.map(({ id, name }) => ({ id, name })).reverse();
  useFileReads.setState(({ reads }) => ({ reads: [...added, ...reads] }));

  let accepted = 0;
  for (const { path, id, name } of files) {
    try {
      const reply = await commands.transcribeFile(path);
      if (reply.status === "error") throw reply.error;
      accepted++;
    } catch (error) {
      console.error(`Failed to transcribe ${path}:`, error);
      notify({ title: i18n.t("settings.history.fileUnsupported", { name }), detail: reasonOf(error), key: `file:${path}` });
    }
    useFileReads.setState(({ reads }) => ({ reads: reads.filter((read) => read.id !== id) }));
  }
  return accepted;
}
