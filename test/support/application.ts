// The whole application in a data folder of its own, with the real codex program and a language model that answers from
// a script. For tests, and for looking at it. A script like this one, run with `node_modules/.bin/node`, makes a picture:
//
//   import { startApplication } from "./test/support/application.ts";
//   const app = await startApplication({ script: ["Hello!"] });
//   await app.api.projects.create({ name: "atlas", path: "/some/folder" });
//   await app.page.getByText("atlas").click();
//   await app.page.screenshot({ path: "/tmp/picture.png" });
//   await app.close();
//
// Pages come from dist/renderer: build them first (`node_modules/.bin/vite build`).
import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import type { Browser, Page } from "playwright-core";
import { createDesktopApi, type DesktopApi } from "../../src/shared/bridge.ts";
import { createCodexHome } from "./codexHome.ts";
import { ensureDisplay } from "./display.ts";
import { type ModelScript, type ModelServer, startModelServer } from "./modelServer.ts";
import { connectToWindows, findWindow } from "./windows.ts";

const main = resolve(import.meta.dirname, "../../src/main/main.ts");
/** As the start script has it. */
const startEnv = { NODE_COMPILE_CACHE: resolve(import.meta.dirname, "../../node_modules/.cache/compiled") };

export interface RunningApplication {
  /** The main window, past its splash. */
  page: Page;
  /** All windows; `findWindow(browser, "Git")` waits for one by its title or address. */
  browser: Browser;
  /** The core's operations, asked through the main window. Subscribing is for pages alone. */
  api: DesktopApi;
  model: ModelServer;
  dataDir: string;
  env: NodeJS.ProcessEnv;
  core: ChildProcess;
  /** What the core has written to its terminal so far. */
  output(): string;
  /** Ends the core as Ctrl+C does and answers its exit code; data and model stay, for `reopen`. */
  quit(): Promise<number | null>;
  /** Starts the core anew on the same data; measurements leave it alone for a while. */
  reopen(options?: { lookAfterMs?: number }): Promise<void>;
  /** Ends everything and removes the data. */
  close(): Promise<void>;
}

export async function startApplication({ script = [] as ModelScript } = {}): Promise<RunningApplication> {
  await ensureDisplay();
  const model = await startModelServer(script);
  const home = createCodexHome(model.address);
  const dataDir = mkdtempSync(join(tmpdir(), "vantorel-app-"));
  const env = { ...process.env, ...startEnv, ...home.env, VANTOREL_DATA_DIR: dataDir, VANTOREL_DEBUG_PORT: "1" };
  let output = "";

  const application: RunningApplication = {
    // These three come with `reopen`.
    page: undefined!,
    browser: undefined!,
    core: undefined!,
    model,
    dataDir,
    env,
    output: () => output,
    api: createDesktopApi({
      request: (channel, payload) =>
        application.page.evaluate(([name, data]) => window.hostBridge!.request(name, data), [
          channel,
          payload,
        ] as const),
      subscribe: () => {
        throw new Error("Only pages can subscribe.");
      },
    }),

    async reopen({ lookAfterMs = 0 } = {}) {
      rmSync(join(dataDir, "browser", "DevToolsActivePort"), { force: true });
      const core = spawn(process.execPath, [main], { env, stdio: ["ignore", "pipe", "pipe"] });
      for (const stream of [core.stdout, core.stderr]) stream.on("data", (text) => (output += text));
      application.core = core;
      await sleep(lookAfterMs);
      application.browser = await connectToWindows(dataDir);
      application.page = await findWindow(application.browser, "bootSplash");
      await application.page.waitForSelector("#boot-splash", { state: "detached" });
    },

    async quit() {
      const { browser, core } = application;
      const ended = new Promise<number | null>((done) => core.once("exit", done));
      if (core.exitCode === null && core.signalCode === null) {
        core.kill("SIGTERM");
        await ended;
      }
      await browser.close();
      return core.exitCode;
    },

    async close() {
      await application.quit();
      await model.close();
      home.remove();
      rmSync(dataDir, { recursive: true, force: true, maxRetries: 5, retryDelay: 50 });
    },
  };
  await application.reopen();
  return application;
}
