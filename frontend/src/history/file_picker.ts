import { invoke } from "../bridge";
import i18n from "../i18n";
import { transcribeFiles } from "./files";

const mediaFileExtensions = "mp3 m4a aac wav flac ogg oga opus aif aiff mp4 m4v mov webm".split(" ");

/** Lets the user choose recordings and videos, and hands them to the program. False if none was chosen. */
export async function pickFilesToTranscribe(): Promise<boolean> {
  const paths = await invoke<string[] | null>("dialog|open", {
    filters: [{ name: i18n.t("settings.history.mediaFiles"), extensions: mediaFileExtensions }],
    multiple: true,
  });
  if (!paths?.length) return false;
  await transcribeFiles(paths);
  return true;
}
