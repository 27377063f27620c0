import { readFile } from "node:fs/promises";
import { extname, join, normalize } from "node:path";
import { escapeHtml, toScriptLiteral } from "../../shared/html.ts";
import type { Json, Page } from "../types.ts";

/**
 * Our pages live at this address, where the host answers in the network's place. With "localhost" they count as secure,
 * and a local development server shown inside them keeps its cookies. The port is one of those that browsers never
 * connect to, so no other program can answer for the host.
 */
export const ownOrigin = "http://localhost:10080";

const types: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".webp": "image/webp",
  ".ico": "image/x-icon",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
  ".ttf": "font/ttf",
  ".wasm": "application/wasm",
  ".wav": "audio/wav",
  ".mp3": "audio/mpeg",
  ".ogg": "audio/ogg",
};

export interface Answer {
  status: number;
  headers: Record<string, string>;
  body: Buffer;
}

/** Where a window goes to show a page. Generated pages get an address of their own, so each is a new document. */
export function addressOf(page: Page, number: number): string {
  const address = new URL("html" in page ? `/generated-${number}.html` : "file" in page ? page.file : "", ownOrigin);
  const url = "devServerUrl" in page ? new URL(page.devServerUrl) : address;
  if (!("html" in page))
    for (const [name, value] of Object.entries(page.query ?? {})) url.searchParams.set(name, value);
  return url.href;
}

/** A file of the built pages, by its address. */
export async function readPageFile(pagesDir: string, url: string): Promise<Answer> {
  const path = normalize(decodeURIComponent(new URL(url).pathname));
  const body = path.includes("\0") ? null : await readFile(join(pagesDir, path)).catch(() => null);
  if (!body) return { status: 404, headers: { "Content-Type": "text/plain" }, body: Buffer.from("Not found") };
  const type = types[extname(path).toLowerCase()] ?? "application/octet-stream";
  return { status: 200, headers: { "Content-Type": type, "Cache-Control": "no-cache" }, body };
}

const pagePolicy = "script-src 'self' 'wasm-unsafe-eval'; worker-src 'self' blob:; object-src 'none'";

/** The page itself: with the window's title, and in a process of its own, apart from the pages shown inside it. */
export async function readDocument(page: Page, pagesDir: string, url: string, title: string): Promise<Answer> {
  const headers: Record<string, string> = { "Content-Type": types[".html"]!, "Origin-Agent-Cluster": "?1" };
  if ("html" in page) return { status: 200, headers, body: Buffer.from(withTitle(page.html, title)) };
  const file = await readPageFile(pagesDir, url);
  if (file.status !== 200) return file;
  const data = "file" in page && page.data;
  const source = file.body.toString();
  const body = Buffer.from(withTitle(data ? await withData(source, data) : source, title));
  // A built page needs no inline script, so text that slips into it as markup can't run as one.
  return { status: 200, headers: { ...headers, "Content-Security-Policy": pagePolicy }, body };
}

async function withData(html: string, read: () => Json | Promise<Json>): Promise<string> {
  try {
    const data = toScriptLiteral(await read());
    return html.replace(/(?<=<script id="data"[^>]*>)[^<]*/, () => data);
  } catch {
    return html;
  }
}

/** Puts the title into the page's source, so that no other one ever shows. */
export function withTitle(html: string, title: string): string {
  const element = `<title>${escapeHtml(title)}</title>`;
  const old = /<title>[^<]*<\/title>/i;
  if (old.test(html)) return html.replace(old, () => element);
  const head = [/<head(\s[^>]*)?>/i, /<html(\s[^>]*)?>/i, /<!doctype[^>]*>/i]
    .map((tag) => tag.exec(html))
    .find(Boolean);
  const at = head ? head.index + head[0].length : 0;
  return html.slice(0, at) + element + html.slice(at);
}
