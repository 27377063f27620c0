import type { Protocol } from "devtools-protocol/types/protocol.js";

/** A request of a window, before it goes anywhere. */
export interface WindowRequest {
  url: string;
  isDocument: boolean;
  /** The window's own page, a frame in it, or a frame inside such a frame. */
  frame: "top" | "view" | "nested";
  /** The frame has shown nothing yet. */
  isFirst: boolean;
}

export interface WindowRules {
  /** What the top frame shows; null for windows that only their opener writes. */
  pageUrl: string | null;
  ownOrigins: string[];
  views: ((firstUrl: string) => boolean) | undefined;
}

/** The host answers with the window's page or one of its files, the network is asked, or nobody is. */
type Verdict = "page" | "file" | "network" | "refuse";

/** Decides about every document and everything at our own address. */
export function judge(request: WindowRequest, rules: WindowRules, hostOrigin: string): Verdict {
  const { origin } = new URL(request.url);
  const isOwn = rules.ownOrigins.includes(origin);
  if (request.frame !== "top") {
    // A frame with one of our addresses could reach into the page around it.
    if (isOwn) return "refuse";
    if (request.frame === "nested" || !request.isDocument || !request.isFirst) return "network";
    return rules.views?.(request.url) ? "network" : "refuse";
  }
  if (!request.isDocument) return origin === hostOrigin ? "file" : "network";
  if (!rules.pageUrl || !isSamePage(request.url, rules.pageUrl)) return "refuse";
  return origin === hostOrigin ? "page" : "network";
}

/** Pages may change their own query and fragment. */
export function isSamePage(url: string, pageUrl: string): boolean {
  const [a, b] = [new URL(url), new URL(pageUrl)];
  return a.origin === b.origin && a.pathname === b.pathname;
}

type Header = Protocol.Fetch.HeaderEntry;

/** The headers of a document without its refusal to be framed, or null if it doesn't refuse. */
export function withoutFrameRefusal(headers: Header[]): Header[] | null {
  let changed = false;
  const kept = headers.flatMap((header) => {
    const name = header.name.toLowerCase();
    if (name === "x-frame-options") {
      changed = true;
      return [];
    }
    if (name !== "content-security-policy") return [header];
    const value = header.value.replace(/(^|[;,])\s*frame-ancestors[^;,]*/gi, "$1");
    changed ||= value !== header.value;
    return [{ name: header.name, value }];
  });
  // The body is handed on unpacked.
  return changed ? kept.filter(({ name }) => !/^content-(encoding|length)$/i.test(name)) : null;
}
