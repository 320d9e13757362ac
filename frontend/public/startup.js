// Runs in every page before the page's own scripts, so that the program's log has whatever goes wrong in them.
{
  const describe = (value) => {
    if (value instanceof Error) return value.stack?.includes(value.message) ? value.stack : `${value}\n${value.stack ?? ""}`;
    if (typeof value === "string") return value;
    try {
      return JSON.stringify(value) ?? String(value);
    } catch {
      return String(value);
    }
  };
  const log = (level, ...values) => window.webkit.messageHandlers.log.postMessage([level, values.map(describe).join(" ")]);

  for (const level of ["error", "warn"]) {
    const print = console[level];
    console[level] = (...values) => {
      print.apply(console, values);
      log(level, ...values);
    };
  }
  // Capturing, since a script or picture that fails to load tells only its own element.
  addEventListener("error", (event) => {
    const address = event.target?.src ?? event.target?.href;
    if (address) log("error", `Failed to load ${address}`);
    else log("error", event.error ?? event.message, `(${event.filename}:${event.lineno}:${event.colno})`);
  }, true);
  addEventListener("unhandledrejection", (event) => log("error", "Unhandled rejection:", event.reason));
}
