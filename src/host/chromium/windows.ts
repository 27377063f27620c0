import type { HostWindow, WindowOptions } from "../types.ts";
import { type EventName, type EventParams, Session } from "./connection.ts";
import { type LaunchOptions, launchBrowser, type RunningBrowser } from "./launch.ts";
import { placeWindow } from "./place-window.ts";
import { ChromiumWindow } from "./window.ts";
import { type Place, type Surroundings, WindowPage } from "./window-page.ts";

export interface WindowsOptions extends Surroundings {
  launch: Pick<LaunchOptions, "program" | "appName" | "profileDir" | "headless" | "debuggingPort">;
  onAllClosed(): void;
  /** The browser ended with windows open. */
  onCrash(): void;
}

/** A window that is being opened, by the name under which one of our pages asks the browser for it. */
interface Expected {
  name: string | null;
  window: ChromiumWindow;
  opener: WindowPage | null;
  arrived: PromiseWithResolvers<void>;
}

/** All windows, and the browser that shows them: it starts with the first and ends with the last. */
export class Windows {
  readonly #options: WindowsOptions;
  readonly #windows = new Set<ChromiumWindow>();
  /** Blank windows that pages write, by their session. */
  readonly #children = new Map<string, { page: WindowPage; opener: WindowPage }>();
  #browser: (RunningBrowser & { root: Session }) | null = null;
  #expected: Expected | null = null;
  #opening: Promise<void> = Promise.resolve();
  #opened = 0;
  #quitting = false;
  #crashed = false;

  constructor(options: WindowsOptions) {
    this.#options = options;
  }

  /** Those that get pushes; the host's own dialogs don't. */
  get open(): HostWindow[] {
    const takesPart = (window: ChromiumWindow) => window.options.bridge && window.host === this.#options;
    return [...this.#windows].filter((window) => takesPart(window) && !window.closed);
  }

  /** With an `answer` of its own it's a dialog of the host: its requests go there, and it takes no part in pushes. */
  create(options: WindowOptions, answer?: Surroundings["answer"]): ChromiumWindow {
    const window = new ChromiumWindow(options, answer ? { ...this.#options, answer } : this.#options);
    this.#windows.add(window);
    window.onClosed(() => this.#forget(window));
    this.#opening = this.#opening.then(() => this.#show(window)).catch((error) => window.gone(error));
    return window;
  }

  quit(): Promise<void> {
    this.#quitting = true;
    return this.#endBrowser();
  }

  /** Closes everything; the browser gets a moment to write its data. */
  async #endBrowser(): Promise<void> {
    const browser = this.#browser;
    if (!browser) return;
    browser.root.tell("Browser.close");
    const timer = setTimeout(() => browser.process.kill("SIGKILL"), 5000);
    await browser.exited;
    clearTimeout(timer);
  }

  async #show(window: ChromiumWindow): Promise<void> {
    if (window.closed || this.#quitting) return window.gone();
    const openers = () => [...this.#windows].flatMap(({ closed, page }) => (page && !closed ? page : []));
    for (const opener of openers()) {
      // It may be closing at this very moment, or too busy.
      if (await this.#openFrom(opener, window).catch(() => false)) return;
    }
    if (openers().length > 0) throw new Error("None of the open windows answered.");
    await this.#launch(window);
  }

  /** Windows opened by one of our pages come as bare as the first, without a browser's bars. */
  async #openFrom(opener: WindowPage, window: ChromiumWindow): Promise<boolean> {
    const name = `host-window-${++this.#opened}`;
    const { session, place } = opener;
    // In a world of its own: the page's own `window.open` is a guarded one. Without a name each call would leave one.
    const open = async () => {
      const world = { frameId: place.targetId, worldName: "host" };
      const { executionContextId } = await session.send("Page.createIsolatedWorld", world);
      const expression = `window.open("about:blank", "${name}", "popup,noopener")`;
      await session.send("Runtime.evaluate", { expression, contextId: executionContextId, userGesture: true });
    };
    await Promise.all([this.#expect({ name, window, opener }, 10_000), open()]);
    return true;
  }

  async #launch(window: ChromiumWindow): Promise<void> {
    const { launch } = this.#options;
    const { title, width, height, background } = window.options;
    // Two browsers can't share a profile.
    await this.#endBrowser();
    const running = launchBrowser({ ...launch, title, width, height, background });
    const root: Session = new Session(running.connection, "", (method, params) => this.#receive(root, method, params));
    const browser = { ...running, root };
    this.#browser = browser;
    const arrived = this.#expect({ name: null, window, opener: null }, 60_000);
    running.exited.then((lastWords) => this.#ended(browser, lastWords));
    const filter = [{ type: "page" }, { exclude: true }];
    root.tell("Target.setAutoAttach", { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter });
    await arrived;
  }

  async #expect(expected: Omit<Expected, "arrived">, limitMs: number): Promise<void> {
    const arrived = Promise.withResolvers<void>();
    const timer = setTimeout(() => arrived.reject(new Error("The browser did not open the window.")), limitMs);
    const mine = { ...expected, arrived };
    this.#expected = mine;
    try {
      await arrived.promise;
    } finally {
      clearTimeout(timer);
      if (this.#expected === mine) this.#expected = null;
    }
  }

  #receive(root: Session, method: EventName, params: unknown): void {
    if (method === "Target.attachedToTarget") this.#arrived(root, params as EventParams<typeof method>);
    if (method === "Target.detachedFromTarget") this.#left((params as EventParams<typeof method>).sessionId);
  }

  /** The browser has opened a window, still empty and halted. It is the expected one, a page's child, or a stray. */
  #arrived(root: Session, { sessionId, targetInfo }: EventParams<"Target.attachedToTarget">): void {
    const { connection } = this.#browser!;
    const opener = this.#pages().find((page) => page.place.targetId === targetInfo.openerId);
    const request = opener?.lastOpened;
    if (opener) opener.lastOpened = null;
    const expected = this.#expected;
    const isFirst = expected?.name === null;
    const place = { connection, root, sessionId, targetId: targetInfo.targetId, isFirst };
    if (expected && (isFirst || expected.name === request?.windowName)) {
      this.#expected = null;
      expected.window.attach(place, expected.opener, isFirst && this.#browser!.hasPlace);
      expected.arrived.resolve();
    } else if (opener && request && isBlank(request.url) && opener.options.childWindows?.test(request.windowName)) {
      this.#adopt(place, opener, request.windowFeatures);
    } else if (targetInfo.url.startsWith("devtools://")) {
      connection.send("Runtime.runIfWaitingForDebugger", undefined, sessionId).catch(() => {});
    } else {
      root.tell("Target.closeTarget", { targetId: place.targetId });
      const url = request?.url ?? targetInfo.url;
      if (opener && !isBlank(url)) this.#options.openUrl(url).catch(() => {});
    }
  }

  #adopt(place: Place, opener: WindowPage, features: string[]): void {
    const size = (name: string, otherwise: number) =>
      Number(features.find((feature) => feature.startsWith(`${name}=`))?.slice(name.length + 1)) || otherwise;
    const { background } = opener.options;
    const options = { title: "", width: size("width", 800), height: size("height", 600), background, bridge: false };
    // It has no bridge, so it needs nobody who answers.
    const page = new WindowPage(place, options, this.#options, null);
    this.#children.set(place.sessionId, { page, opener });
    placeWindow(page.session, place.root, place.targetId, options).catch(() => {});
  }

  #left(sessionId: string): void {
    const window = [...this.#windows].find(({ page }) => page?.place.sessionId === sessionId);
    window?.gone();
    this.#children.get(sessionId)?.page.end();
    this.#children.delete(sessionId);
    for (const { page, opener } of this.#children.values()) {
      // Nobody would fill or drive it any more.
      if (opener === window?.page) page.place.root.tell("Target.closeTarget", { targetId: page.place.targetId });
    }
  }

  #forget(window: ChromiumWindow): void {
    this.#windows.delete(window);
    // Some systems keep a browser without windows alive.
    if (this.#windows.size === 0) this.#browser?.root.tell("Browser.close");
    // Whoever heard of the closing may be opening the next window.
    setImmediate(() => {
      if (this.#windows.size > 0 || this.#quitting || this.#crashed) return;
      this.#options.onAllClosed();
    });
  }

  #ended(browser: RunningBrowser, lastWords: string): void {
    if (this.#browser === browser) this.#browser = null;
    this.#expected?.arrived.reject(new Error(`The browser ended before it showed a window. ${lastWords}`));
    const left = [...this.#windows].filter(({ page }) => page?.place.connection === browser.connection);
    if (left.length === 0) return;
    this.#crashed = !this.#quitting;
    for (const window of left) window.gone();
    if (this.#crashed) this.#options.onCrash();
    setImmediate(() => (this.#crashed = false));
  }

  #pages(): WindowPage[] {
    const children = [...this.#children.values()].map(({ page }) => page);
    return [...[...this.#windows].flatMap(({ page }) => page ?? []), ...children];
  }
}

function isBlank(url: string): boolean {
  return url === "" || url === "about:blank";
}
