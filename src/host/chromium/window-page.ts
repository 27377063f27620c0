import type { HostWindow, Json, Page, WindowOptions } from "../types.ts";
import type { PageConfig } from "../wire.ts";
import { type Connection, type EventName, type EventParams, Session } from "./connection.ts";
import { isSamePage } from "./guard.ts";
import { answerRequest, interception } from "./interceptor.ts";
import { Messages } from "./messages.ts";
import { addressOf, ownOrigin, readDocument } from "./pages.ts";
import { Views } from "./views.ts";

/** What a window needs of the host around it. */
export interface Surroundings {
  packaged: boolean;
  pagesDir: string;
  /** The source of `installPage`. */
  pageScript: string;
  answer(channel: string, payload: unknown, sender: HostWindow): unknown;
  openUrl(url: string): Promise<void>;
  warn(message: string, error?: unknown): void;
}

/** Where the browser has put a new window. */
export interface Place {
  connection: Connection;
  /** The browser itself. */
  root: Session;
  sessionId: string;
  targetId: string;
  /**
   * The browser's first window is on its way to an address already, which the next may replace at once. Others set out
   * only once they are set up, and so would replace ours.
   */
  isFirst: boolean;
}

const binding = "__hostMessages";

function toColor(hex: string): { r: number; g: number; b: number } {
  const value = Number.parseInt(hex.slice(1), 16);
  return { r: value >> 16, g: (value >> 8) & 255, b: value & 255 };
}

/** The inside of a window: the document in its top frame, and everything that comes and goes there. */
export class WindowPage {
  readonly place: Place;
  readonly session: Session;
  readonly messages: Messages;
  readonly options: WindowOptions;
  /** The last window that the page asked for. */
  lastOpened: EventParams<"Page.windowOpen"> | null = null;
  readonly #host: Surroundings;
  readonly #views: Views;
  readonly #origins = [ownOrigin];
  #title: string;
  #page: Page | null = null;
  #url: string | null = null;
  #loads = 0;
  #script: { identifier: string } | null = null;
  /** No document is answered before: commands for the page and for the browser overtake each other. */
  readonly #ready: Promise<unknown>;
  #context: { id: number; uniqueId: string } | null = null;
  /** The page wanted last has appeared; so what appears next has no business there. */
  #shown = false;
  #loaded = false;
  #loadListeners: (() => void)[] = [];

  constructor(place: Place, options: WindowOptions, host: Surroundings, owner: HostWindow | null) {
    this.place = place;
    this.options = options;
    this.#host = host;
    this.#title = options.title;
    this.session = new Session(place.connection, place.sessionId, (method, params) =>
      this.#receive(this.session, method, params),
    );
    this.messages = new Messages(this.session, binding, (channel, payload) => {
      if (channel === "host:view") return this.#actOnView(payload as { name: string; action: string });
      if (channel === "host:openUrl") return host.openUrl(String(payload));
      return owner && host.answer(channel, payload, owner);
    });
    this.#views = new Views(this.session, place.targetId, (channel, event) => this.messages.push(channel, event));
    this.#ready = this.#setUp();
    this.#ready.catch(() => {});
  }

  async #setUp(): Promise<void> {
    const { session } = this;
    const { bridge, background } = this.options;
    await Promise.all([
      // First: from here on nothing is loaded that the host hasn't seen.
      session.send("Fetch.enable", interception),
      session.send("Page.enable"),
      session.send("Runtime.enable"),
      bridge && session.send("Runtime.addBinding", { name: binding }),
      this.#installScript(),
      session.send("Emulation.setDefaultBackgroundColorOverride", { color: toColor(background) }),
      this.#watchParts(session),
      session.send("Runtime.runIfWaitingForDebugger"),
    ]);
  }

  async #installScript(): Promise<void> {
    const { views, childWindows, minWidth = 0, minHeight = 0, width, height, wishes } = this.options;
    const fixedSize = wishes?.fixedSize ?? false;
    const config: PageConfig = {
      binding,
      origins: this.#origins,
      views: views !== undefined,
      childWindows: childWindows && { source: childWindows.source, flags: childWindows.flags },
      minWidth: fixedSize ? width : minWidth,
      minHeight: fixedSize ? height : minHeight,
      fixedSize,
    };
    const source = `(${this.#host.pageScript})(${JSON.stringify(config)})`;
    const old = this.#script;
    this.#script = await this.session.send("Page.addScriptToEvaluateOnNewDocument", { source });
    if (old) await this.session.send("Page.removeScriptToEvaluateOnNewDocument", old);
  }

  /** Rejects with the browser's text, "net::ERR_ABORTED" if another load came in between. */
  async load(page: Page): Promise<void> {
    if ("devServerUrl" in page && this.#host.packaged) throw new Error("Development servers are for development runs.");
    if (!this.place.isFirst) await this.#ready;
    const url = addressOf(page, ++this.#loads);
    const { origin } = new URL(url);
    if (!this.#origins.includes(origin)) {
      this.#origins.push(origin);
      await this.#installScript();
    }
    this.#page = page;
    this.#url = url;
    this.#loaded = false;
    this.#shown = false;
    const { errorText, loaderId } = await this.session.send("Page.navigate", { url });
    if (errorText) throw new Error(errorText);
    // Without a new document there is nothing to wait for: only the fragment has changed.
    if (loaderId && !this.#loaded) await new Promise<void>((resolve) => this.#loadListeners.push(resolve));
    // Else the back button of a mouse would leave the page.
    this.session.tell("Page.resetNavigationHistory");
  }

  /** The page is gone for good; whoever waits for it goes on. */
  end(): void {
    this.#pageLoaded();
    this.place.connection.end(this.place.sessionId);
  }

  setTitle(title: string): void {
    this.#title = title;
    if (this.#url) this.session.tell("Runtime.evaluate", { expression: `document.title = ${JSON.stringify(title)}` });
  }

  async call(fn: string, args: Json[]): Promise<unknown> {
    if (!this.#context) throw new Error("The window shows no page.");
    const { result, exceptionDetails } = await this.session.send("Runtime.callFunctionOn", {
      functionDeclaration: `function (name, ...args) {
        if (typeof window[name] !== "function") throw new Error("The page has no function " + name + ".");
        return window[name](...args);
      }`,
      arguments: [fn, ...args].map((value) => ({ value })),
      uniqueContextId: this.#context.uniqueId,
      awaitPromise: true,
      returnByValue: true,
    });
    if (!exceptionDetails) return result.value;
    const { exception, text } = exceptionDetails;
    throw new Error(
      String(exception?.description ?? exception?.value ?? text)
        .split("\n")[0]!
        .replace(/^\w*Error: /, ""),
    );
  }

  /** Frames of foreign sites, and workers, come with sessions of their own. */
  #watchParts(session: Session): Promise<void> {
    const filter = [{ type: "iframe" }, { type: "worker" }, { exclude: true }];
    const options = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter };
    return session.send("Target.setAutoAttach", options);
  }

  #partAttached({ sessionId, targetInfo }: EventParams<"Target.attachedToTarget">): void {
    const session: Session = new Session(this.place.connection, sessionId, (method, params) =>
      this.#receive(session, method, params),
    );
    if (targetInfo.type === "iframe") {
      this.#views.moveTo(session, targetInfo.targetId);
      session.tell("Page.enable");
    }
    session.tell("Fetch.enable", interception);
    this.#watchParts(session).catch(() => {});
    session.tell("Runtime.runIfWaitingForDebugger");
  }

  #actOnView({ name, action }: { name: string; action: string }): Promise<void> {
    return action === "devtools" ? this.openDevTools() : this.#views.act(name, action);
  }

  async openDevTools(): Promise<void> {
    const { connection, targetId } = this.place;
    // Newer than the published list of commands.
    const open = "Target.openDevTools" as "Target.activateTarget";
    await connection.send(open, { targetId }).catch(() => {
      throw new Error("This browser can't open its developer tools from here. Press F12 in the window.");
    });
  }

  #receive(session: Session, method: EventName, params: unknown): void {
    this.#views.receive(session, method, params);
    switch (method) {
      case "Fetch.requestPaused":
        this.#answerRequest(session, params as EventParams<typeof method>);
        break;
      case "Target.attachedToTarget":
        this.#partAttached(params as EventParams<typeof method>);
        break;
      case "Target.detachedFromTarget":
        this.place.connection.end((params as EventParams<typeof method>).sessionId);
        break;
    }
    if (session === this.session) this.#receiveOfPage(method, params);
  }

  #receiveOfPage(method: EventName, params: unknown): void {
    switch (method) {
      case "Runtime.bindingCalled": {
        const { executionContextId, payload } = params as EventParams<typeof method>;
        if (!this.messages.receive(executionContextId, payload)) {
          this.#host.warn("A script outside the window's own page tried to call the core.");
        }
        break;
      }
      case "Runtime.executionContextCreated": {
        const { id, uniqueId, origin, auxData } = (params as EventParams<typeof method>).context;
        const isOfTopFrame = auxData?.isDefault && auxData.frameId === this.place.targetId;
        if (!isOfTopFrame || !this.#origins.includes(origin)) break;
        this.#context = { id, uniqueId };
        if (this.options.bridge) this.messages.connect(this.#context);
        break;
      }
      case "Runtime.executionContextDestroyed":
        if ((params as EventParams<typeof method>).executionContextUniqueId === this.#context?.uniqueId) this.#left();
        break;
      case "Runtime.executionContextsCleared":
        this.#left();
        break;
      case "Runtime.consoleAPICalled":
        // The browser keeps what a page logs as long as somebody might look at it through this session.
        this.session.tell("Runtime.releaseObjectGroup", { objectGroup: "console" });
        break;
      case "Runtime.exceptionThrown": {
        const { text, exception, url } = (params as EventParams<typeof method>).exceptionDetails;
        this.#host.warn(`A page failed: ${exception?.description ?? text} (${url ?? "no address"})`);
        break;
      }
      case "Page.loadEventFired":
        if (!this.#shown) break;
        // Pages from elsewhere have titles of their own, and this one may have changed on the way.
        this.setTitle(this.#title);
        this.#pageLoaded();
        break;
      case "Page.frameNavigated":
        this.#checkPlace((params as EventParams<typeof method>).frame);
        break;
      case "Page.windowOpen":
        this.lastOpened = params as EventParams<typeof method>;
        break;
      case "Inspector.targetCrashed":
        this.#host.warn("A page crashed and is loaded again.");
        this.#left();
        this.#reload();
        break;
    }
  }

  #left(): void {
    this.#context = null;
    this.messages.disconnect();
  }

  #pageLoaded(): void {
    this.#loaded = true;
    for (const listener of this.#loadListeners.splice(0)) listener();
  }

  /** Dropped files and the like get past the interception: then the window returns to its page. */
  #checkPlace(frame: EventParams<"Page.frameNavigated">["frame"]): void {
    if (frame.parentId || frame.unreachableUrl || !this.#url) return;
    if (isSamePage(frame.url, this.#url)) this.#shown = true;
    if (isSamePage(frame.url, this.#url) || !this.#shown) return;
    this.#host.warn(`A window left its page for ${frame.url} and was brought back.`);
    this.#reload();
  }

  #reload(): void {
    if (this.#url) this.session.tell("Page.navigate", { url: this.#url });
  }

  #answerRequest(session: Session, paused: EventParams<"Fetch.requestPaused">): void {
    const { pagesDir } = this.#host;
    const interceptor = {
      pagesDir,
      views: this.#views,
      rules: () => ({ pageUrl: this.#url, ownOrigins: this.#origins, views: this.options.views }),
      readPage: (url: string) => readDocument(this.#page!, pagesDir, url, this.#title),
    };
    this.#ready
      .then(() => answerRequest(session, paused, interceptor))
      // A request whose frame has gone needs no answer any more.
      .catch(() => session.tell("Fetch.failRequest", { requestId: paused.requestId, errorReason: "Failed" }));
  }
}
