import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { events } from "../bindings";
import { pageReady } from "../bridge";
import { syncLanguageFromSettings } from "../i18n";
import { applyTheme, readStoredTheme, syncThemeFromSettings } from "../theme";
import "./overlay.css";
import { RecordingOverlayApp } from "./recording_overlay_app";
import { followProgram } from "./store";

applyTheme(readStoredTheme());
void syncThemeFromSettings();
void syncLanguageFromSettings();
events.themeChanged.listen(({ payload }) => applyTheme(payload));
document.addEventListener("contextmenu", (event) => event.preventDefault());

createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <RecordingOverlayApp />
  </StrictMode>,
);
followProgram();
pageReady();
