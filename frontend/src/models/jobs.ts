import { create } from "zustand";
import { events, type TranscriptionJobStatus } from "../bindings";

/** The files that are transcribed or wait for it, by the id of their entry: `useJobs((jobs) => jobs.get(entry.id))`. */
export const useJobs = create<ReadonlyMap<number, TranscriptionJobStatus>>(() => new Map());

/** While a file is transcribed or waits for it, the model stays. */
export const useModelLock = () => useJobs((jobs) => jobs.size > 0);
export const isModelLocked = () => useJobs.getState().size > 0;

/** Once for each page. */
export function followJobs(): void {
  events.transcriptionJob.listen(({ payload: { entry_id: id, status } }) => {
    const jobs = new Map(useJobs.getState());
    if (status.state === "queued" || status.state === "running") jobs.set(id, status);
    else jobs.delete(id);
    if (status.state === "failed") console.error(`Transcription of entry ${id} failed:`, status);
    useJobs.setState(jobs, true);
  });
}
