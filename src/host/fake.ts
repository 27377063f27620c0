import type { DesktopHost, HostWindow, Json, Page, RequestHandler, WindowOptions } from "./types.ts";

/** What is left of a value after the way between core and page. */
function cross(value: unknown): unknown {
  return value === undefined ? undefined : JSON.parse(JSON.stringify(value) ?? "null");
}

/** A window that nobody sees: it records what is done with it and lets a test act as its page. */
export class FakeWindow implements HostWindow {
  readonly options: WindowOptions;
  readonly loads: Page[] = [];
  readonly pushes: { channel: string; payload: unknown }[] = [];
  readonly calls: { fn: string; args: Json[] }[] = [];
  readonly shows: { focus: boolean }[] = [];
  /** The functions that the core can call on the page. */
  functions: Record<string, (...args: Json[]) => unknown> = {};
  /** Runs with every load; what it throws is the load's failure, and what it awaits its duration. */
  onLoad: (page: Page) => unknown = () => {};
  title: string;
  state: "normal" | "minimized" | "maximized" = "normal";
  devToolsOpened = 0;
  closed = false;
  readonly #host: FakeHost;
  readonly #closedListeners: (() => void)[] = [];

  constructor(options: WindowOptions, host: FakeHost) {
    this.options = options;
    this.title = options.title;
    this.#host = host;
  }

  /** Asks the core as the page would. */
  async request(channel: string, payload?: unknown): Promise<unknown> {
    if (!this.options.bridge) throw new Error("This window has no bridge.");
    return cross(await this.#host.answer(channel, cross(payload), this));
  }

  async load(page: Page): Promise<void> {
    this.loads.push(page);
    await this.onLoad(page);
  }

  async call(fn: string, ...args: Json[]): Promise<unknown> {
    this.calls.push({ fn, args });
    if (!this.functions[fn]) throw new Error(`The page has no function ${fn}.`);
    return cross(await this.functions[fn](...args));
  }

  push(channel: string, payload: Json): void {
    if (!this.closed && this.options.bridge) this.pushes.push({ channel, payload: cross(payload) });
  }

  setTitle(title: string): void {
    this.title = title;
  }

  show(options: { focus: boolean }): void {
    this.shows.push(options);
  }

  async minimize(): Promise<void> {
    this.state = "minimized";
  }

  async setMaximized(on: boolean): Promise<void> {
    this.state = on ? "maximized" : "normal";
  }

  async isMaximized(): Promise<boolean> {
    return this.state === "maximized";
  }

  async openDevTools(): Promise<void> {
    this.devToolsOpened++;
  }

  /** Also what happens when the user closes it. Listeners hear of it a little later, as with a real window. */
  close(): void {
    if (this.closed) return;
    this.closed = true;
    setImmediate(() => {
      for (const listener of this.#closedListeners.splice(0)) listener();
      this.#host.windowClosed();
    });
  }

  onClosed(listener: () => void): void {
    this.#closedListeners.push(listener);
  }
}

/** A desktop without a screen, for tests of what stands on the host. */
export class FakeHost implements DesktopHost {
  readonly version = "1.0.0";
  readonly packaged = false;
  readonly resourcesDir: string;
  readonly userDataDir: string;
  /** All that were ever created. */
  readonly created: FakeWindow[] = [];
  readonly openedUrls: string[] = [];
  readonly openedFolders: string[] = [];
  /** What the user picks next. */
  folderToPick: string | null = null;
  quits = 0;
  readonly #handlers = Promise.withResolvers<Record<string, RequestHandler>>();
  readonly #quitHooks: (() => Promise<void>)[] = [];
  readonly #activateListeners: (() => void)[] = [];
  readonly #allClosedListeners: (() => void)[] = [];
  #quitting: Promise<void> | null = null;

  constructor(folders: { resourcesDir: string; userDataDir: string }) {
    this.resourcesDir = folders.resourcesDir;
    this.userDataDir = folders.userDataDir;
  }

  async answer(channel: string, payload: unknown, sender: HostWindow): Promise<unknown> {
    const handler = (await this.#handlers.promise)[channel];
    if (!handler) throw new Error(`Nothing answers "${channel}".`);
    return handler(payload, sender);
  }

  /** A second start of the application. */
  activate(): void {
    for (const listener of this.#activateListeners) listener();
  }

  windowClosed(): void {
    if (this.created.every((window) => window.closed)) for (const listener of this.#allClosedListeners) listener();
  }

  async start(): Promise<boolean> {
    return true;
  }

  quit(): Promise<void> {
    this.quits++;
    this.#quitting ??= (async () => {
      for (const hook of this.#quitHooks) await hook();
      for (const window of this.created) window.close();
    })();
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

  createWindow(options: WindowOptions): FakeWindow {
    const window = new FakeWindow(options, this);
    this.created.push(window);
    return window;
  }

  windows(): HostWindow[] {
    return this.created.filter((window) => window.options.bridge && !window.closed);
  }

  serve(handlers: Record<string, RequestHandler>): void {
    this.#handlers.resolve(handlers);
  }

  async pickFolder(_title: string): Promise<string | null> {
    return this.folderToPick;
  }

  async openUrl(url: string): Promise<void> {
    if (!/^https?:/i.test(url)) throw new Error(`Only web addresses can be opened, not "${url}".`);
    this.openedUrls.push(url);
  }

  async openFolder(path: string): Promise<void> {
    this.openedFolders.push(path);
  }
}
