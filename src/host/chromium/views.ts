import type { ViewEvent } from "../wire.ts";
import type { EventName, EventParams, Session } from "./connection.ts";

interface View {
  /** Of the frame element; unknown for frames that the page made without the host. */
  name?: string;
  /** Where the frame lives at the moment: the page's own session, or one of its own for foreign sites. */
  session: Session;
  /** The frame's script context, if it shares the page's session. */
  context?: string;
  started: boolean;
  url: string;
}

/** The frames directly inside a window's page: what they may do, and what the page hears of them. */
export class Views {
  readonly #top: Session;
  readonly #topFrame: string;
  readonly #push: (channel: string, event: ViewEvent) => void;
  readonly #views = new Map<string, View>();
  #telling: Promise<void> = Promise.resolve();

  constructor(top: Session, topFrame: string, push: (channel: string, event: ViewEvent) => void) {
    this.#top = top;
    this.#topFrame = topFrame;
    this.#push = push;
  }

  frameOf(frameId: string): "top" | "view" | "nested" {
    if (frameId === this.#topFrame) return "top";
    return this.#views.has(frameId) ? "view" : "nested";
  }

  /** True until the frame's first address has been let through. */
  isFirst(frameId: string): boolean {
    return this.#views.get(frameId)?.started === false;
  }

  letThrough(frameId: string): void {
    const view = this.#views.get(frameId);
    if (view) view.started = true;
  }

  /** A foreign site moves its frame to another process, and with it to another session. */
  moveTo(session: Session, frameId: string): void {
    const view = this.#views.get(frameId);
    if (view) Object.assign(view, { session, context: undefined });
  }

  /** Takes the events of all sessions of the window. */
  receive(session: Session, method: EventName, params: unknown): void {
    switch (method) {
      case "Page.frameAttached": {
        const { frameId, parentFrameId } = params as EventParams<typeof method>;
        if (parentFrameId === this.#topFrame && !this.#views.has(frameId)) {
          this.#views.set(frameId, { session, started: false, url: "" });
        }
        break;
      }
      case "Page.frameDetached": {
        const { frameId, reason } = params as EventParams<typeof method>;
        if (reason === "remove") this.#views.delete(frameId);
        break;
      }
      case "Runtime.executionContextCreated": {
        const { context } = params as EventParams<typeof method>;
        const view = this.#views.get(context.auxData?.frameId);
        if (view && context.auxData.isDefault) Object.assign(view, { session, context: context.uniqueId });
        break;
      }
      case "Page.frameStartedLoading":
        this.#tell((params as EventParams<typeof method>).frameId, "started");
        break;
      case "Page.frameStoppedLoading":
        this.#tell((params as EventParams<typeof method>).frameId, "stopped");
        break;
      case "Page.frameNavigated": {
        const { frame } = params as EventParams<typeof method>;
        if (frame.unreachableUrl) this.#tell(frame.id, "failed", frame.unreachableUrl);
        else this.#tell(frame.id, "navigated", frame.url + (frame.urlFragment ?? ""));
        break;
      }
      case "Page.navigatedWithinDocument": {
        const { frameId, url } = params as EventParams<typeof method>;
        this.#tell(frameId, "navigated-in-page", url);
        break;
      }
    }
  }

  /** What the page asks of a view, named by its frame element. */
  async act(name: string, action: string): Promise<void> {
    if (action === "attach") return this.#attach(name);
    if (action === "back") return this.#go(-1);
    if (action === "forward") return this.#go(1);
    const view = [...this.#views.values()].find((candidate) => candidate.name === name);
    if (action === "reload" && view) {
      await view.session.send("Runtime.evaluate", { expression: "location.reload()", uniqueContextId: view.context });
    }
  }

  async #attach(name: string): Promise<void> {
    const { frameTree } = await this.#top.send("Page.getFrameTree");
    const found = frameTree.childFrames?.find(({ frame }) => frame.name === name);
    const view = found && this.#views.get(found.frame.id);
    if (!view) throw new Error("There is no such view.");
    view.name = name;
    // Frames share the window's history; what earlier views left in it leads nowhere.
    await this.#top.send("Page.resetNavigationHistory");
  }

  async #go(step: number): Promise<void> {
    const { entries, currentIndex } = await this.#top.send("Page.getNavigationHistory");
    const entry = entries[currentIndex + step];
    if (entry) await this.#top.send("Page.navigateToHistoryEntry", { entryId: entry.id });
  }

  #tell(frameId: string, type: ViewEvent["type"], url?: string): void {
    const view = this.#views.get(frameId);
    if (!view?.name) return;
    const channel = `host:view:${view.name}`;
    view.url = url ?? view.url;
    const event = { type, url: view.url };
    const { session } = view;
    this.#telling = this.#telling
      .then(async () => {
        // The browser learns of a page's step a moment after us; once the page has answered again it surely knows.
        const answered = session.send("Runtime.evaluate", { expression: "0" });
        await Promise.race([answered.catch(() => {}), new Promise((resolve) => setTimeout(resolve, 200))]);
        const { entries, currentIndex } = await this.#top.send("Page.getNavigationHistory");
        const canGoForward = currentIndex < entries.length - 1;
        this.#push(channel, { ...event, canGoBack: currentIndex > 0, canGoForward });
      })
      .catch(() => {});
  }
}
