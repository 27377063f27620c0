import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import type { DesktopApi } from "../../shared/bridge.ts";
import { applyTheme, installTooltips } from "../../ui/index.ts";
import { type App, AppProvider } from "../app.ts";
import { createApp } from "../createApp.ts";
import { readWindowMode } from "../windowMode.ts";
import { Root } from "./Root.tsx";

/** Fills the page with the window that its address asks for. */
export function mountApp(api: DesktopApi): App {
  const app = createApp({ mode: readWindowMode(location.search), api, storage: localStorage });
  const showTheme = () => applyTheme(app.stores.settings.get().current.theme);
  app.stores.settings.subscribe(showTheme);
  showTheme();
  installTooltips();
  createRoot(document.getElementById("root")!).render(
    <StrictMode>
      <AppProvider value={app}>
        <Root />
      </AppProvider>
    </StrictMode>,
  );
  void app.load.start();
  return app;
}
