/*
 * Runs a desktop application in the windows of an installed browser. A start prepares the data
 * folder, locks it, finds the browser and only then builds the Windows object that window creation
 * and the folder dialog depend on. Requests from pages wait until handlers have been served, then
 * go to the one named by their channel. Signals, a repeated crash and the application itself all
 * end in the same shutdown, which runs once: hooks, windows, lock, exit.
 */
import { accessSync, chmodSync, constants, mkdirSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { findBrowser, installHint, isProgram } from "./chromium/find-browser.ts";
import { hasNoDisplay, profileDirFor } from "./chromium/launch.ts";
import type { Surroundings } from "./chromium/window-page.ts";
import { Windows, type WindowsOptions } from "./chromium/windows.ts";
import { pickFolderInWindow } from "./folder-dialog.ts";
import { type DataDirLock, lockDataDir } from "./lock.ts";
import { openFolder, openUrl } from "./native/open.ts";
import { pickFolderNatively } from "./native/pick-folder.ts";
import type { DesktopHost, DesktopHostOptions, HostWindow, RequestHandler, WindowOptions } from "./types.ts";

/** A browser that dies again within this time isn't started a third time. */
const crashWindowMs = 60_000;

/** Where the system keeps the data of applications. */
function defaultDataDir(appName: string, platform = process.platform, env = process.env): string {
  if (platform === "win32") return join(env.APPDATA ?? join(homedir(), "AppData", "Roaming"), appName);
  if (platform === "darwin") return join(homedir(), "Library", "Application Support", appName);
  // An empty XDG_CONFIG_HOME counts as unset, hence || here.
  return join(env.XDG_CONFIG_HOME || join(homedir(), ".config"), appName);
}

/** The source of the script for our pages. Loaded by name, since this side of the project is compiled without DOM. */
async function readPageScript(): Promise<string> {
  const { installPage } = await import(new URL("./page/install.ts", import.meta.url).href);
  // Only the function's source text travels to the page, so installPage can't use imports or
  // variables from outside its own body.
  return String(installPage);
}

class BrowserHost implements DesktopHost {
  readonly version: string;
  readonly packaged: boolean;
  readonly resourcesDir: string;
  readonly userDataDir: string;
  readonly openUrl = openUrl;
  readonly openFolder = openFolder;
  readonly #options: DesktopHostOptions;
  /**
   * A promise, so that a page may ask before serve was called: its request waits. Only the first
   * serve counts.
   */
  readonly #handlers = Promise.withResolvers<Record<string, RequestHandler>>();
  readonly #activateListeners: (() => void)[] = [];
  readonly #allClosedListeners: (() => void)[] = [];
  readonly #quitHooks: (() => Promise<void>)[] = [];
  #windows: Windows | null = null;
  #lock: DataDirLock | null = null;
  #quitting: Promise<void> | null = null;
  #picking: Promise<string | null> | null = null;
  /**
   * Makes the first crash infinitely far from a previous one, so it never counts as a repeated
   * one.
   */
  #lastCrash = Number.NEGATIVE_INFINITY;

  constructor(options: DesktopHostOptions) {
    this.#options = options;
    this.version = options.version;
    this.packaged = options.packaged ?? false;
    this.resourcesDir = options.resourcesDir;
    // The option wins over the environment variable, and that over the system's usual place.
    this.userDataDir = options.userDataDir ?? this.#variable("DATA_DIR") ?? defaultDataDir(options.appName);
  }

  /**
   * False means that the caller should not go on: either another process holds the folder and has
   * been activated, or no usable browser was found. The second case also exits with code 1.
   */
  async start(): Promise<boolean> {
    const { appName } = this.#options;
    // Has to come before the lock, whose file lies in this folder.
    this.#prepareDataDir();
    this.#lock = await lockDataDir(this.userDataDir, () => this.#activate());
    if (!this.#lock) return false;
    const program = this.#options.browser ?? this.#variable("BROWSER") ?? findBrowser();
    if (!program || !isProgram(program)) {
      console.error(installHint(appName, this.#variableName("BROWSER")));
      // The exit function may be the caller's own and return, so the lock is given up explicitly.
      this.#lock.release();
      this.#exit(1);
      return false;
    }
    const headless = hasNoDisplay();
    if (headless) console.log(`${appName} found no display: its windows run, but nobody can see them.`);
    this.#windows = new Windows(await this.#windowsOptions(program, headless));
    // With these listeners a signal no longer ends the process at once, and the quit hooks get
    // their turn.
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, this.#onSignal);
    return true;
  }

  #prepareDataDir(): void {
    try {
      mkdirSync(this.userDataDir, { recursive: true, mode: 0o700 });
      // The mode given to mkdir applies only to a folder it creates; one that exists already is
      // narrowed to its owner here.
      chmodSync(this.userDataDir, 0o700);
      accessSync(this.userDataDir, constants.W_OK);
    } catch (error) {
      const variable = this.#variableName("DATA_DIR");
      throw new Error(`The data folder can't be used. Name another in ${variable}. ${(error as Error).message}`);
    }
  }

  quit(code = 0): Promise<void> {
    // The first call decides the exit code. Later ones get the same promise, and their code is
    // ignored.
    this.#quitting ??= this.#end(code);
    return this.#quitting;
  }

  onBeforeQuit(hook: () => Promise<void>): void {
    this.#quitHooks.push(hook);
  }

  onActivate(listener: () => void): void {
    this.#activateListeners.push(listener);
  }

  onAllWindowsClosed(listener: () => void): void {
    this.#allClosedListeners.push(listener);
  }

  createWindow(options: WindowOptions): HostWindow {
    if (!this.#windows) throw new Error("The desktop host has not been started.");
    return this.#windows.create(options);
  }

  windows(): HostWindow[] {
    return this.#windows?.open ?? [];
  }

  serve(handlers: Record<string, RequestHandler>): void {
    this.#handlers.resolve(handlers);
  }

  /** One dialog at a time; who asks meanwhile shares it. */
  pickFolder(title: string): Promise<string | null> {
    // Cleared after a failure too, so the next call opens a new dialog. Whoever shares a dialog
    // gets the title of the first caller.
    this.#picking ??= this.#pickFolder(title).finally(() => (this.#picking = null));
    return this.#picking;
  }

  async #pickFolder(title: string): Promise<string | null> {
    const path = hasNoDisplay() ? undefined : await pickFolderNatively(title);
    // Undefined means that no native dialog could be shown, and the window steps in. Null is a
    // cancel and is passed on, so the user isn't asked twice.
    return path === undefined ? pickFolderInWindow(title, this.#windows!) : path;
  }

  async #windowsOptions(program: string, headless: boolean): Promise<WindowsOptions> {
    const { appName, pagesDir } = this.#options;
    const surroundings: Surroundings = {
      packaged: this.packaged,
      pagesDir,
      pageScript: await readPageScript(),
      answer: (channel, payload, sender) => this.#answer(channel, payload, sender),
      openUrl,
      warn: (message, error) => this.#log("warn", message, error),
    };
    return {
      ...surroundings,
      launch: {
        program,
        appName,
        headless,
        profileDir: profileDirFor(program, this.userDataDir, appName),
        debuggingPort: this.#options.debuggingPort ?? this.#variable("DEBUG_PORT") === "1",
      },
      onAllClosed: () => {
        for (const listener of this.#allClosedListeners) listener();
      },
      onCrash: () => this.#onCrash(),
    };
  }

  async #answer(channel: string, payload: unknown, sender: HostWindow): Promise<unknown> {
    const handlers = await this.#handlers.promise;
    // Looks at own properties only, so that a channel called "toString" doesn't find an inherited
    // function.
    if (!Object.hasOwn(handlers, channel)) throw new Error(`Nothing answers "${channel}".`);
    return handlers[channel]!(payload, sender);
  }

  #activate(): void {
    // A second start must not bring up windows while the shutdown is closing them.
    if (this.#quitting) return;
    for (const listener of this.#activateListeners) listener();
  }

  /** Work goes on without windows, so they come back once. */
  #onCrash(): void {
    // Measured from the latest crash: after one at 10 s, another at 50 s quits with code 1, while
    // one at 80 s activates the application again. The clock of performance.now isn't moved by
    // changes of the system time.
    const again = performance.now() - this.#lastCrash < crashWindowMs;
    this.#lastCrash = performance.now();
    this.#log("error", again ? "The browser ended unexpectedly again." : "The browser ended unexpectedly.");
    if (again) this.quit(1);
    else this.#activate();
  }

  /**
   * A field with an arrow function, so that process.on and process.off get the same function and
   * "this" stays bound.
   */
  readonly #onSignal = () => {
    this.quit();
  };

  async #end(code: number): Promise<void> {
    // From here on, another start waits for the lock instead of activating a core that is about to
    // end.
    this.#lock?.stopListening();
    for (const hook of this.#quitHooks) {
      // Hooks run one after another in the order they were added. A rejected one is logged and
      // doesn't keep the rest from running.
      await hook().catch((error) => this.#log("error", "Quitting went on after a failure.", error));
    }
    await this.#windows?.quit();
    // Only after the windows are gone, so that the next holder of the folder doesn't overlap with
    // this browser.
    this.#lock?.release();
    for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.off(signal, this.#onSignal);
    this.#exit(code);
  }

  #exit(code: number): void {
    (this.#options.exit ?? process.exit)(code);
  }

  #log(level: "info" | "warn" | "error", message: string, error?: unknown): void {
    if (this.#options.log) this.#options.log(level, message, error);
    else console[level](message, ...(error === undefined ? [] : [error]));
  }

  #variableName(name: string): string {
    // For an application called "My App", "DATA_DIR" gives MY_APP_DATA_DIR: each run of other
    // characters becomes one underscore.
    return `${this.#options.appName.toUpperCase().replace(/\W+/g, "_")}_${name}`;
  }

  #variable(name: string): string | undefined {
    // An empty variable counts as unset, so the ?? chains above move on to their next choice.
    return process.env[this.#variableName(name)] || undefined;
  }
}

export function createDesktopHost(options: DesktopHostOptions): DesktopHost {
  return new BrowserHost(options);
}
