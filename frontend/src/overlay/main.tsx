import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import type { Theme } from "../bindings";
import { listen, pageReady } from "../bridge";
import { syncLanguageFromSettings } from "../i18n";
import { applyTheme, readStoredTheme, syncThemeFromSettings } from "../theme";
import "./overlay.css";
import { RecordingOverlayApp } from "./recording_overlay_app";
import { followProgram } from "./store";

applyTheme(readStoredTheme());
void syncThemeFromSettings();
void syncLanguageFromSettings();
listen<Theme>("theme-changed", ({ payload }) => applyTheme(payload));
document.addEventListener("contextmenu", (event) => event.preventDefault());

createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <RecordingOverlayApp />
  </StrictMode>,
);
followProgram();
pageReady();
