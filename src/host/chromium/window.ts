import type { Protocol } from "devtools-protocol/types/protocol.js";
import type { HostWindow, Json, Page, WindowOptions } from "../types.ts";
import { placeWindow } from "./place-window.ts";
import { type Place, type Surroundings, WindowPage } from "./window-page.ts";

type WindowState = NonNullable<Protocol.Browser.Bounds["windowState"]>;

/** A window from the moment it is asked for; what is asked of it waits until the browser has opened it. */
export class ChromiumWindow implements HostWindow {
  readonly options: WindowOptions;
  readonly host: Surroundings;
  closed = false;
  /** Null before the browser has opened the window. */
  page: WindowPage | null = null;
  readonly #opened = Promise.withResolvers<WindowPage>();
  readonly #closedListeners: (() => void)[] = [];
  #gone = false;
  /** Why the window never came to be. */
  #failure: Error | null = null;
  #title: string;
  #early: [channel: string, payload: Json][] = [];
  #placed: Promise<void> = Promise.resolve();
  #loading: Promise<void> | null = null;
  #previous: WindowPage | null = null;

  constructor(options: WindowOptions, host: Surroundings) {
    this.options = options;
    this.host = host;
    this.#title = options.title;
    // Not everybody asks anything of a window that then can't be opened.
    this.#opened.promise.catch(() => {});
  }

  /**
   * The browser has opened it, with the focus; `previous` is the window that had it until then, if any. `hasPlace`: it
   * stands where the user wants it.
   */
  attach(place: Place, previous: WindowPage | null, hasPlace: boolean): void {
    const page = new WindowPage(place, { ...this.options, title: this.#title }, this.host, this);
    this.page = page;
    this.#previous = previous;
    for (const message of this.#early.splice(0)) page.messages.push(...message);
    if (!hasPlace || this.options.wishes) this.#place(page);
    this.#opened.resolve(page);
    if (this.closed) this.#closeTarget(page);
  }

  #place({ session, place }: WindowPage): void {
    this.#placed = placeWindow(session, place.root, place.targetId, this.options).catch(() => {});
  }

  /** The window is no more, or never came to be for this reason. */
  gone(failure: Error | null = null): void {
    if (this.#gone) return;
    this.#gone = true;
    this.closed = true;
    this.#failure = failure;
    this.#opened.reject(failure ?? new Error("The window has been closed."));
    this.page?.end();
    for (const listener of this.#closedListeners.splice(0)) listener();
  }

  async load(page: Page): Promise<void> {
    const mine = this.#opened.promise.then((inside) => inside.load(page));
    this.#loading = mine;
    await this.#settled();
  }

  /** Follows the latest load, whichever it is by the time it ends. */
  async #settled(): Promise<void> {
    for (;;) {
      const latest = this.#loading;
      const failure = await latest?.then(
        () => null,
        (error) => error,
      );
      if (latest !== this.#loading) continue;
      if (this.#failure) throw this.#failure;
      if (failure && !this.closed) throw failure;
      return;
    }
  }

  async call(fn: string, ...args: Json[]): Promise<unknown> {
    await this.#settled();
    return (await this.#opened.promise).call(fn, args);
  }

  push(channel: string, payload: Json): void {
    if (this.closed || !this.options.bridge) return;
    if (this.page) this.page.messages.push(channel, payload);
    else this.#early.push([channel, structuredClone(payload)]);
  }

  setTitle(title: string): void {
    this.#title = title;
    this.page?.setTitle(title);
  }

  show({ focus }: { focus: boolean }): void {
    this.#opened.promise
      .then(async (page) => {
        // Opening a window gives it the focus; who doesn't want that gets the window before back on top.
        const front = focus ? page : this.#previous;
        this.#previous = null;
        if (!front) return;
        if ((await this.#state()) === "minimized" && focus) await this.#setState("normal");
        if (this.options.wishes?.centered) this.#place(page);
        await front.place.root.send("Target.activateTarget", { targetId: front.place.targetId });
      })
      .catch(() => {});
  }

  minimize(): Promise<void> {
    return this.#setState("minimized");
  }

  async setMaximized(on: boolean): Promise<void> {
    // The browser changes between the special states only by way of the normal one.
    if ((await this.#state()) === "minimized") await this.#setState("normal");
    await this.#setState(on ? "maximized" : "normal");
  }

  async isMaximized(): Promise<boolean> {
    return (await this.#state()) === "maximized";
  }

  async openDevTools(): Promise<void> {
    await (await this.#opened.promise).openDevTools();
  }

  close(): void {
    if (this.closed) return;
    this.closed = true;
    // An answer to the page that asked for it still gets out.
    if (this.page) setImmediate(() => this.#closeTarget(this.page!));
  }

  onClosed(listener: () => void): void {
    if (this.#gone) listener();
    else this.#closedListeners.push(listener);
  }

  /** Again until it is gone: in the moment in which a page appears, the browser says yes and forgets about it. */
  #closeTarget({ place }: WindowPage): void {
    if (this.#gone) return;
    place.root.tell("Target.closeTarget", { targetId: place.targetId });
    setTimeout(() => this.#closeTarget(this.page!), 200);
  }

  async #bounds(): Promise<Protocol.Browser.GetWindowForTargetResponse> {
    const { root, targetId } = (await this.#opened.promise).place;
    await this.#placed;
    return root.send("Browser.getWindowForTarget", { targetId });
  }

  async #state(): Promise<WindowState> {
    return (await this.#bounds()).bounds.windowState ?? "normal";
  }

  /** Answers when the window manager has followed, or seems not to want to. */
  async #setState(windowState: WindowState): Promise<void> {
    const { root } = (await this.#opened.promise).place;
    const { windowId } = await this.#bounds();
    await root.send("Browser.setWindowBounds", { windowId, bounds: { windowState } });
    for (let attempt = 0; attempt < 20 && (await this.#state()) !== windowState; attempt++) {
      await new Promise((resolve) => setTimeout(resolve, 25));
    }
  }
}
