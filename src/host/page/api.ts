import type { ViewEvent } from "../wire.ts";

export type { ViewEvent };

/**
 * What the host puts on `window` of its pages before any script of theirs runs. The root element gets the class
 * "native-frame" while the system draws the title bar and its buttons.
 */
export interface HostBridge {
  /** Rejects with the handler's message. */
  request(channel: string, payload?: unknown): Promise<unknown>;
  /** Listeners get the payload alone. Each call adds one subscription; the answer removes exactly that one. */
  subscribe(channel: string, listener: (payload: unknown) => void): () => void;
  /** Only in windows that may embed. The view fills `container`; it shows nothing until `load`. */
  embedView?(container: HTMLElement): EmbeddedView;
}

/** A web page shown inside one of ours. It can't reach the bridge, leave its frame or open windows. */
export interface EmbeddedView {
  load(url: string): void;
  back(): void;
  forward(): void;
  reload(): void;
  /** Rejects where the browser has none to open. */
  openDevTools(): Promise<void>;
  onEvent(listener: (event: ViewEvent) => void): () => void;
  remove(): void;
}

declare global {
  interface Window {
    /** Absent in windows without the bridge, in child windows and in every frame inside a page. */
    readonly hostBridge?: HostBridge;
  }
}
