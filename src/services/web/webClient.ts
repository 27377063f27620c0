/*
 * Answers requests for the web client by relaying them to a development server when one is
 * configured, and otherwise by reading from a folder on disk. A request passes the method check,
 * the choice of source and the path checks, and ends as a file, the index page or a failure reply.
 * Nothing is remembered between requests: the index file is looked up each time, so a build that
 * appears while the service runs is picked up by the next request.
 */
import { readFile, stat } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { extname, join, resolve, sep } from "node:path";
import { relay } from "./relay.ts";
import { failure, type Reply } from "./replies.ts";

/** Where the web client's files come from: a development server, or the folder of the built ones. */
export interface WebClientSource {
  devServerUrl?: string;
  staticRoot?: string;
}

const INDEX = "index.html";
const NO_STORE = { "Cache-Control": "no-store" };

const HTML = "text/html; charset=utf-8";
const contentTypes: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".gif": "image/gif",
  ".html": HTML,
  ".ico": "image/x-icon",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json; charset=utf-8",
  ".map": "application/json; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".png": "image/png",
  ".svg": "image/svg+xml; charset=utf-8",
  ".txt": "text/plain; charset=utf-8",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

/** Everything outside the API: the web client's files, open to everybody. */
export async function answerWebClient(
  source: WebClientSource | undefined,
  request: IncomingMessage,
  url: URL,
): Promise<Reply> {
  if (request.method !== "GET" && request.method !== "HEAD") return failure(404, "Not found.");
  if (source?.devServerUrl) return relay(source.devServerUrl, request, url);
  const root = source?.staticRoot?.trim();
  return root ? answerFile(resolve(root), request, url.pathname) : unavailable(request);
}

async function answerFile(root: string, request: IncomingMessage, pathname: string): Promise<Reply> {
  let path: string;
  try {
    path = decodeURIComponent(pathname);
  } catch {
    return failure(400, "Invalid path.");
  }
  // Leading slashes must go, because resolve treats an absolute second argument as a new start and
  // would drop the root.
  const file = resolve(root, path === "/" ? INDEX : path.replace(/^\/+/, ""));
  // The separator belongs to the prefix, or a sibling folder would match: with root /srv/web, the
  // path /..%2Fweb-old/a.js resolves to /srv/web-old/a.js and gets 403.
  if (file !== root && !file.startsWith(root.endsWith(sep) ? root : root + sep)) return failure(403, "Forbidden.");
  const index = join(root, INDEX);
  // Without an index there is no usable build, so even files that do exist are answered with 503.
  if (!(await isFile(index))) return unavailable(request);
  if (await isFile(file)) return readReply(file);
  // The client's own addresses are no files; a missing script must not turn into a page.
  return acceptsHtml(request) && !extname(pathname) ? readReply(index) : failure(404, "Not found.");
}

async function readReply(file: string): Promise<Reply> {
  const extension = extname(file).toLowerCase();
  const headers = {
    "Content-Type": contentTypes[extension] ?? "application/octet-stream",
    ...(extension === ".html" ? NO_STORE : { "Cache-Control": "public, max-age=300" }),
  };
  // The whole file is read into memory; if it vanishes after the isFile check, the promise
  // rejects.
  return { status: 200, headers, body: await readFile(file) };
}

const isFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (stats) => stats.isFile(),
    () => false,
  );

const acceptsHtml = ({ headers: { accept } }: IncomingMessage): boolean =>
  accept === undefined || accept.includes("text/html") || accept.includes("*/*");

const MISSING =
  "Vantorel Web assets are unavailable. Build the @tamsel/http-client workspace or run the root build before enabling the HTTP service.";

const missingPage = `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width, initial-scale=1">
    <title>Vantorel Web Unavailable</title>
  </head>
  <body>
    <main>
      <h1>Vantorel Web is unavailable</h1>
      <p>${MISSING}</p>
    </main>
  </body>
</html>
`;

function unavailable(request: IncomingMessage): Reply {
  if (acceptsHtml(request)) return { status: 503, headers: { "Content-Type": HTML, ...NO_STORE }, body: missingPage };
  const reply = failure(503, MISSING);
  return { ...reply, headers: { ...reply.headers, ...NO_STORE } };
}
