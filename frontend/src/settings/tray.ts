import { useEffect, useState } from "react";
import { invoke } from "../bridge";

/** Whether a panel shows the program's icon. Some desktops have none, and on others it comes late. */
export function useIsInTray(): boolean {
  const [isInTray, setIsInTray] = useState(true);
  useEffect(() => {
    const ask = () =>
      invoke<string | null>("tray|get_by_id", { id: "tray" }).then(
        (icon) => setIsInTray(icon !== null),
        (error) => console.error("Failed to look for the tray icon:", error),
      );
    void ask();
    window.addEventListener("focus", ask);
    return () => window.removeEventListener("focus", ask);
  }, []);
  return isInTray;
}
