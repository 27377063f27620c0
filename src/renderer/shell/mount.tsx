import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import type { DesktopApi } from "../../shared/bridge.ts";
import { applyTheme, installTooltips } from "../../ui/index.ts";
import { type App, AppProvider } from "../app.ts";
import { createApp } from "../createApp.ts";
import { installShortcuts } from "../input/shortcuts.ts";
import type { PageStorage } from "../state/storage.ts";
import { readWindowMode } from "../windowMode.ts";
import { followWindowWidth } from "./layout.ts";
import { Root } from "./Root.tsx";
import { endSplash } from "./splash.ts";

/** Fills the page with the window that its address asks for. */
export function mountApp(api: DesktopApi, storage: PageStorage = localStorage): App {
  const app = createApp({ mode: readWindowMode(location.search), api, storage });
  const { catalog, settings, shell } = app.stores;
  settings.subscribe(({ current, loaded }) => loaded && applyTheme(current.theme));
  catalog.subscribe(({ loaded }) => loaded && endSplash());
  installTooltips();
  if (app.mode.kind === "main") {
    followWindowWidth(shell);
    installShortcuts(app);
  }
  const render = () =>
    createRoot(document.getElementById("root")!).render(
      <StrictMode>
        <AppProvider value={app}>
          <Root />
        </AppProvider>
      </StrictMode>,
    );
  void app.load.start();
  // The lists come in a moment, and the splash covers the page until then: the first view has them already.
  if (app.mode.kind === "main") void listsOrPatience(catalog).then(render);
  else render();
  return app;
}

const listsOrPatience = (catalog: App["stores"]["catalog"]) =>
  new Promise<void>((resolve) => {
    catalog.subscribe(({ loaded }) => loaded && resolve());
    setTimeout(resolve, 150);
  });
