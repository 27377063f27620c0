import { StrictMode } from "react";
import { createRoot } from "react-dom/client";
import { createDesktopApi } from "../shared/bridge.ts";
import { applyTheme, installTooltips } from "../ui/index.ts";
import { AppProvider } from "./app.ts";
import { createApp } from "./createApp.ts";
import { Root } from "./shell/Root.tsx";
import { readWindowMode } from "./windowMode.ts";

const app = createApp({ mode: readWindowMode(location.search), api: createDesktopApi(window.hostBridge!) });
applyTheme(app.stores.settings.get().current.theme);
installTooltips();

createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <AppProvider value={app}>
      <Root />
    </AppProvider>
  </StrictMode>,
);
