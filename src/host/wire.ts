// What the host and the script in its pages say to each other. Types only: both sides are compiled apart.

/** What the host tells the script that it puts into every page. */
export interface PageConfig {
  /** The one name that host and page share on `window`: first the way out, then the way in. */
  binding: string;
  /** Where our own pages come from. */
  origins: string[];
  views: boolean;
  childWindows?: { source: string; flags: string };
  minWidth: number;
  minHeight: number;
  fixedSize: boolean;
}

/** To the page: an answer [request, ok, value or message] or a push [channel, payload]. */
export type Incoming = [id: number, ok: boolean, value?: unknown] | [channel: string, payload: unknown];

/** What an embedded view tells the page around it. */
export interface ViewEvent {
  type: "started" | "stopped" | "failed" | "navigated" | "navigated-in-page";
  url: string;
  canGoBack: boolean;
  canGoForward: boolean;
}
