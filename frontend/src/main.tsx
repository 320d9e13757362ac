import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { host } from "./bridge";
import { syncLanguageFromSettings } from "./i18n";
import "./main.css";
import { MainWindowApp } from "./main_window_app";
import { applyTheme, readStoredTheme, syncThemeFromSettings } from "./theme";

document.documentElement.dataset.platform = host.platform;
applyTheme(readStoredTheme());
void syncThemeFromSettings();
void syncLanguageFromSettings();

createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <MainWindowApp />
  </StrictMode>,
);
