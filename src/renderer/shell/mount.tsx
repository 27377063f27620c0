import { StrictMode } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { DesktopApi } from "../../shared/bridge.ts";
import type { MainPageData } from "../../shared/pages.ts";
import { applyTheme, installTooltips } from "../../ui/index.ts";
import { type App, AppProvider } from "../app.ts";
import { createApp } from "../createApp.ts";
import { installShortcuts } from "../input/shortcuts.ts";
import type { PageStorage } from "../state/storage.ts";
import { readWindowMode } from "../windowMode.ts";
import { followWindowWidth } from "./layout.ts";
import { Root } from "./Root.tsx";

/** Fills the page with the window that its address asks for. `data` is what the main window shows first, if known. */
export function mountApp(api: DesktopApi, storage: PageStorage = localStorage, data?: MainPageData): App {
  const app = createApp({ mode: readWindowMode(location.search), api, storage });
  const { settings, shell } = app.stores;
  settings.subscribe(({ current, loaded }) => loaded && applyTheme(current.theme));
  installTooltips();
  if (app.mode.kind === "main") {
    followWindowWidth(shell);
    installShortcuts(app);
  }
  void app.load.start(data);
  // Now and not in a task of its own: the page's first frame shows the window.
  flushSync(() =>
    createRoot(document.getElementById("root")!).render(
      <StrictMode>
        <AppProvider value={app}>
          <Root />
        </AppProvider>
      </StrictMode>,
    ),
  );
  return app;
}
