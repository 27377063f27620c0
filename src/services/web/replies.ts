import { hash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";

/** What a request is answered with. Only `send` writes to a response. */
export interface Reply {
  status: number;
  headers?: Record<string, string | string[]>;
  body?: string | Uint8Array;
}

export const JSON_TYPE = "application/json; charset=utf-8";

export const json = (status: number, value: object, headers: Reply["headers"] = {}): Reply => ({
  status,
  headers: { "Content-Type": JSON_TYPE, ...headers },
  body: JSON.stringify(value),
});

export const failure = (status: number, error: string): Reply => json(status, { error });
export const unavailable = (operation: string): Reply => failure(501, `${operation} is unavailable.`);

/**
 * For what browsers ask about every few seconds: they keep the reply and get 304 as long as it is still the same. A
 * `version`, which must change whenever the value does, spares making the value; without one its text is compared.
 */
export function polled(request: IncomingMessage, value: () => object, version?: string): Reply {
  const body = version === undefined ? JSON.stringify(value()) : undefined;
  const tag = `"${version ?? hash("sha1", body!, "base64url")}"`;
  const headers = { ETag: tag, "Cache-Control": "private, no-cache" };
  const known = request.headers["if-none-match"]?.split(",").some((given) => given.trim().replace(/^W\//, "") === tag);
  if (known) return { status: 304, headers };
  return { status: 200, headers: { "Content-Type": JSON_TYPE, ...headers }, body: body ?? JSON.stringify(value()) };
}

/** No page of ours belongs into another site's frame, and nothing is to be taken for what it doesn't say it is. */
const SAFETY = { "X-Frame-Options": "DENY", "X-Content-Type-Options": "nosniff" };

/** Node.js leaves the body out for HEAD. */
export function send(response: ServerResponse, { status, headers, body }: Reply): void {
  const size = body === undefined ? undefined : { "Content-Length": Buffer.byteLength(body) };
  response.writeHead(status, { ...SAFETY, ...size, ...headers });
  response.end(body);
}
