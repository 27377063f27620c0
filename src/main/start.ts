import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { setImmediate } from "node:timers/promises";
import packageJson from "../../package.json" with { type: "json" };
import { createDesktopHost } from "../host/host.ts";
import type { DesktopHost } from "../host/types.ts";
import { createBroadcasts } from "../ipc/broadcasts.ts";
import { openRepository } from "../services/store/repository.ts";
import type { MainPageData } from "../shared/pages.ts";
import { applyRuntimePathToProcessEnv } from "../utils/searchPath.ts";
import { createMainWindow } from "./windows/main.ts";
import { uiServerUrl, type WindowSetup } from "./windows/pages.ts";

const root = resolve(import.meta.dirname, "../..");
const pagesDir = join(root, "dist/renderer");

/** The whole start, up to a running application. What prevents it is told on the terminal. */
export async function start(): Promise<void> {
  // One failure that nobody caught must not end the agents of every thread.
  process.on("uncaughtException", (error) => console.error("Unexpected failure", error));
  // Its terminal may close before the application does. Nobody reads the log then, and that is no failure to log.
  for (const stream of [process.stdout, process.stderr]) stream.on("error", () => {});
  applyRuntimePathToProcessEnv();
  const host = createDesktopHost({
    appName: "Vantorel",
    version: packageJson.version,
    resourcesDir: root,
    pagesDir,
  });
  try {
    if (await host.start()) await openApplication(host);
    else console.log("Vantorel is running already: its window comes to the front.");
  } catch (error) {
    console.error(`App bootstrap failed: ${error instanceof Error ? error.message : error}`);
    await host.quit(1);
  }
}

/** The window comes first: its browser starts while the services are built, and its first requests wait for them. */
async function openApplication(host: DesktopHost): Promise<void> {
  if (!uiServerUrl() && !existsSync(join(pagesDir, "index.html"))) {
    console.error("The pages have to be built first: npm run build");
    throw new Error("Renderer build output not found.");
  }
  const repository = openRepository(host.userDataDir);
  const broadcasts = createBroadcasts(host);
  const setup: WindowSetup = { host, broadcasts, theme: () => repository.getSettings().theme };
  const firstData = Promise.withResolvers<() => MainPageData>();
  const mainWindow = createMainWindow(setup, async () => (await firstData.promise)());
  const failure = uiServerUrl() ? "Failed to load dev server" : "Failed to load renderer build";
  const showMainWindow = () =>
    mainWindow.open().catch((error) => {
      console.error(`${failure}: ${error.message}`);
      // Nobody would ever see an application that can't open its first window.
      if (host.windows().length === 0) host.quit(1);
    });
  showMainWindow();
  host.onActivate(showMainWindow);
  host.onAllWindowsClosed(() => {
    // On a Mac an application lives on without windows, until it is quit.
    if (process.platform !== "darwin") host.quit();
  });

  // Reading the services' sources holds up everything else: the browser gets its start first.
  await setImmediate();
  const { startServices } = await import("./services.ts");
  firstData.resolve(startServices({ host, repository, broadcasts, setup }));
}
