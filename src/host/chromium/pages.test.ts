/*
 * Checks how page files are found by address and how title and data get into a page's source.
 * Files are read from a real temporary folder, made once for all tests and removed at the end.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { ownOrigin, readDocument, readPageFile, withTitle } from "./pages.ts";

const folder = mkdtempSync(join(tmpdir(), "pages-"));
mkdirSync(join(folder, "pages"));
// Lies one level above the served folder, where a path that climbs out would find it.
writeFileSync(join(folder, "secret.txt"), "secret");
writeFileSync(join(folder, "pages", "a b.js"), "1");
writeFileSync(join(folder, "pages", "page.html"), '<script id="data" type="application/json">{}</script>');
afterAll(() => rmSync(folder, { recursive: true }));

// The URL parser itself resolves "/../", but an encoded slash survives until the path is decoded,
// so normalizing must come after that.
test.each([
  ["/a%20b.js?v=1", 200],
  ["/missing.js", 404],
  ["/", 404],
  ["/%00", 404],
  ["/../secret.txt", 404],
  ["/..%2fsecret.txt", 404],
  ["/..%5csecret.txt", 404],
])("%s answers %i", async (path, status) => {
  expect((await readPageFile(join(folder, "pages"), ownOrigin + path)).status).toBe(status);
});

// The "$&" would be expanded by a plain replacement string, and "<header>" must not pass for
// "<head>".
test.each([
  ["<!doctype html><html><head><title>Old</title>", "<!doctype html><html><head><title>A &lt;b&gt; $&amp;</title>"],
  ['<html lang="en"><header>', '<html lang="en"><title>A &lt;b&gt; $&amp;</title><header>'],
  ["<!doctype html><p>text", "<!doctype html><title>A &lt;b&gt; $&amp;</title><p>text"],
  ["<p>text", "<title>A &lt;b&gt; $&amp;</title><p>text"],
])("%s gets the window's title", (html, expected) => {
  expect(withTitle(html, "A <b> $&")).toBe(expected);
});

// An unescaped "</script>" in the data would end the element early. When reading the data fails,
// the file's own "{}" stays.
test.each([
  ["what it shows", async () => ({ name: "</script>$&" }), { name: "</script>$&" }],
  ["nothing when that can't be had", () => Promise.reject(new Error("busy")), {}],
])("a page comes with %s", async (_case, data, expected) => {
  const page = { file: "page.html", data };
  const { body } = await readDocument(page, join(folder, "pages"), `${ownOrigin}/page.html`, "Title");
  const [, text] = /<script id="data" [^>]*>(.*)<\/script>$/.exec(body.toString())!;
  expect(text).not.toContain("<");
  expect(JSON.parse(text!)).toEqual(expected);
});
