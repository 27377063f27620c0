import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { ownOrigin, readPageFile, withTitle } from "./pages.ts";

const folder = mkdtempSync(join(tmpdir(), "pages-"));
mkdirSync(join(folder, "pages"));
writeFileSync(join(folder, "secret.txt"), "secret");
writeFileSync(join(folder, "pages", "a b.js"), "1");
afterAll(() => rmSync(folder, { recursive: true }));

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

test.each([
  ["<!doctype html><html><head><title>Old</title>", "<!doctype html><html><head><title>A &lt;b> $&amp;</title>"],
  ['<html lang="en"><header>', '<html lang="en"><title>A &lt;b> $&amp;</title><header>'],
  ["<!doctype html><p>text", "<!doctype html><title>A &lt;b> $&amp;</title><p>text"],
  ["<p>text", "<title>A &lt;b> $&amp;</title><p>text"],
])("%s gets the window's title", (html, expected) => {
  expect(withTitle(html, "A <b> $&")).toBe(expected);
});
