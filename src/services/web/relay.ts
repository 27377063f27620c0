import type { IncomingMessage } from "node:http";
import type { Reply } from "./replies.ts";

const REDIRECTS = 10;
const TIME_LIMIT_MS = 30_000;

/** Asks the web client's development server, and never another one, whatever path the browser sends. */
export async function relay(devServerUrl: string, request: IncomingMessage, { pathname, search }: URL): Promise<Reply> {
  // Set one by one: resolved against the server's address, a path such as "//elsewhere/" would lead elsewhere.
  let target = Object.assign(new URL(devServerUrl), { pathname, search, hash: "" });
  for (let redirects = 0; ; redirects++) {
    const answer = await fetch(target, {
      method: request.method,
      headers: { accept: request.headers.accept ?? "*/*" },
      redirect: "manual",
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
    });
    const location = answer.status >= 300 && answer.status < 400 && answer.headers.get("location");
    const next = location && URL.parse(location, target);
    // A way out of the server is the browser's to take.
    if (!next || next.origin !== target.origin || redirects === REDIRECTS) return toReply(answer, request.method);
    await answer.body?.cancel();
    target = next;
  }
}

/** They describe the connection to the development server, from which the body arrives unpacked. */
const droppedHeaders = ["connection", "transfer-encoding", "content-encoding", "content-length"];

async function toReply(answer: Response, method: string | undefined): Promise<Reply> {
  const headers: Record<string, string | string[]> = {};
  for (const [name, value] of answer.headers) if (!droppedHeaders.includes(name)) headers[name] = value;
  const cookies = answer.headers.getSetCookie();
  if (cookies.length > 0) headers["set-cookie"] = cookies;
  const body = method === "HEAD" ? undefined : new Uint8Array(await answer.arrayBuffer());
  return { status: answer.status, headers, body };
}
