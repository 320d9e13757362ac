/**
 * Lets a double click count as one, and so a held Enter, until the returned function is called. What a press deletes gives its
 * place and the focus to the next in its list: that one would go, too, and with a held Enter the whole history.
 */
export function keepPressesSingle(): () => void {
  const stop = (event: Event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const listeners = new AbortController();
  const options = { capture: true, signal: listeners.signal };
  window.addEventListener("click", (event) => event.detail > 1 && stop(event), options);
  window.addEventListener(
    "keydown",
    (event) => event.repeat && event.key === "Enter" && !(event.target instanceof HTMLTextAreaElement) && stop(event),
    options,
  );
  return () => listeners.abort();
}
