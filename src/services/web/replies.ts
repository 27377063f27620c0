import { hash } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { discardBody } from "./requests.ts";

/** What a request is answered with. Only `send` writes to a response. */
export interface Reply {
  status: number;
  headers?: Record<string, string | string[]>;
  body?: string | Uint8Array;
}

const JSON_TYPE = "application/json; charset=utf-8";

export const json = (status: number, value: object, headers: Reply["headers"] = {}): Reply => ({
  status,
  headers: { "Content-Type": JSON_TYPE, ...headers },
  body: JSON.stringify(value),
});

export const failure = (status: number, error: string): Reply => json(status, { error });
export const unavailable = (operation: string): Reply => failure(501, `${operation} is unavailable.`);

/**
 * For what browsers ask about every few seconds: they keep the reply and get 304 as long as it is still the same. A
 * `version`, which must change whenever the JSON text does, spares making the text; without one the text is compared.
 */
export function polled(request: IncomingMessage, text: () => string | Uint8Array, version?: string): Reply {
  const made = version === undefined ? text() : undefined;
  const tag = `"${version ?? hash("sha1", made!, "base64url")}"`;
  const headers = { ETag: tag, "Cache-Control": "private, no-cache" };
  const known = request.headers["if-none-match"]?.split(",").some((given) => given.trim().replace(/^W\//, "") === tag);
  if (known) return { status: 304, headers };
  return { status: 200, headers: { "Content-Type": JSON_TYPE, ...headers }, body: made ?? text() };
}

/** No page of ours belongs into another site's frame, and nothing is to be taken for what it doesn't say it is. */
const SAFETY = { "X-Frame-Options": "DENY", "X-Content-Type-Options": "nosniff" };

/** Answers at once, also when the request's body is still on its way. Node.js leaves a reply's body out for HEAD. */
export async function send(request: IncomingMessage, response: ServerResponse, reply: Reply): Promise<void> {
  const { status, headers, body } = reply;
  const size = body === undefined ? undefined : { "Content-Length": Buffer.byteLength(body) };
  response.writeHead(status, { ...SAFETY, ...size, ...headers });
  if (!request.complete) {
    // Ending the response may end the connection, and browsers drop an answer when that cuts off what they send.
    if (body) response.write(body);
    else response.flushHeaders();
    await discardBody(request);
    response.end();
  } else response.end(body);
}
