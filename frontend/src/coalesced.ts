/** `task`, never twice at once: calls during a run become one further run after it. The task must not reject. */
export function coalesced<T>(task: () => Promise<T>): () => Promise<T> {
  let running: Promise<T> | undefined;
  let next: Promise<T> | undefined;
  const run = (): Promise<T> => {
    if (!running) return (running = task().finally(() => (running = undefined)));
    return (next ??= running.then(() => {
      next = undefined;
      return run();
    }));
  };
  return run;
}
