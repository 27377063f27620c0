import { timingSafeEqual } from "node:crypto";
import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import { isIP } from "node:net";
import { hostname } from "node:os";

export const SESSION_COOKIE = "vantorel_web_session";

/** What let a request in. */
export type Credential = "session" | "token";

/**
 * The one decision on who may use the API. The cookie counts only for our own pages: browsers send it along for pages on
 * other ports of this machine too, and those are written by agents.
 */
export function authorize(
  request: IncomingMessage,
  sessions: { accept(token: string): boolean },
  apiToken: string,
): Credential | null {
  if (isFromOwnPage(request)) {
    const session = readCookie(request.headers.cookie, SESSION_COOKIE);
    if (session && sessions.accept(session)) return "session";
  }
  return apiToken && isSame(presentedToken(request), apiToken) ? "token" : null;
}

/** False when a page from elsewhere made the browser ask. What is no browser, or doesn't say, counts as our own. */
export function isFromOwnPage({ headers }: IncomingMessage): boolean {
  const site = headers["sec-fetch-site"];
  if (site !== undefined) return site === "same-origin" || site === "none";
  if (headers.origin === undefined) return true;
  const from = URL.parse(headers.origin)?.host;
  return Boolean(from) && from === askedHost(headers)?.host;
}

const askedHost = ({ host }: IncomingHttpHeaders) => URL.parse(`http://${host ?? "127.0.0.1"}`);

/** False for a name that a stranger can make point to this machine. */
export function isAskedByLocalName({ headers }: IncomingMessage): boolean {
  const name = askedHost(headers)?.hostname ?? "";
  return (
    isIP(name.replace(/^\[(.*)\]$/, "$1")) > 0 ||
    !name.includes(".") ||
    name.endsWith(".local") ||
    name === hostname().toLowerCase()
  );
}

function readCookie(header: string | undefined, name: string): string | undefined {
  for (const pair of header?.split(";") ?? []) {
    const [key, ...value] = pair.split("=");
    if (key!.trim() === name) return decodeURIComponent(value.join("=").trim()) || undefined;
  }
  return undefined;
}

function presentedToken({ headers }: IncomingMessage): string {
  if (headers.authorization?.startsWith("Bearer ")) return headers.authorization.slice("Bearer ".length).trim();
  return String(headers["x-tamsel-token"] ?? "").trim();
}

function isSame(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)];
  return a.length === b.length && timingSafeEqual(a, b);
}
