/*
 * Pins down which requests of a window are let through, answered by the host or refused, and which
 * response headers are dropped so that a site can be framed. Both functions under test are pure,
 * so plain values go in and no browser is needed.
 */
import { expect, test } from "vitest";
import { judge, type WindowRequest, type WindowRules, withoutFrameRefusal } from "./guard.ts";

const own = "http://localhost:1000";
const ui = "http://localhost:5173";
const rules: WindowRules = {
  pageUrl: `${own}/index.html?tab=1`,
  ownOrigins: [own, ui],
  // Matches every localhost port, yet a frame never gets our own origins this way: those are
  // refused before this is asked.
  views: (url) => url.startsWith("http://localhost:"),
};
const document = { isDocument: true, isFirst: false };
const file = { isDocument: false, isFirst: false };

// Each row overrides the shared rules with its third entry. An explicit undefined or null counts
// as an override too, which is how a row takes away the views or the page.
test.each<[string, Omit<WindowRequest, "url">, Partial<WindowRules>, string]>([
  [`${own}/index.html`, { frame: "top", ...document }, {}, "page"],
  [`${own}/other.html`, { frame: "top", ...document }, {}, "refuse"],
  ["https://example.com/index.html", { frame: "top", ...document }, {}, "refuse"],
  ["file:///index.html", { frame: "top", ...document }, {}, "refuse"],
  [`${own}/index.html`, { frame: "top", ...document }, { pageUrl: null }, "refuse"],
  [`${ui}/?a=1`, { frame: "top", ...document }, { pageUrl: `${ui}/` }, "network"],
  [`${own}/assets/main.js`, { frame: "top", ...file }, {}, "file"],
  ["https://example.com/font.woff2", { frame: "top", ...file }, {}, "network"],
  [`${own}/index.html`, { frame: "view", ...document }, {}, "refuse"],
  [`${ui}/`, { frame: "nested", ...document }, {}, "refuse"],
  [`${own}/assets/main.js`, { frame: "view", ...file }, {}, "refuse"],
  ["http://localhost:3000/", { frame: "view", isDocument: true, isFirst: true }, {}, "network"],
  ["https://example.com/", { frame: "view", isDocument: true, isFirst: true }, {}, "refuse"],
  ["https://example.com/", { frame: "view", ...document }, {}, "network"],
  ["http://localhost:3000/", { frame: "view", isDocument: true, isFirst: true }, { views: undefined }, "refuse"],
])("%s asked for by %o, rules %o: %s", (url, request, more, verdict) => {
  // Only the first of the two own origins is the host's, so the page on port 5173 comes out as
  // "network" and not "page".
  expect(judge({ url, ...request }, { ...rules, ...more }, own)).toBe(verdict);
});

test("only what forbids framing leaves a site's headers", () => {
  const header = (name: string, value: string) => ({ name, value });
  const type = header("Content-Type", "text/html");
  const packed = header("content-encoding", "gzip");
  expect(withoutFrameRefusal([type, packed, header("Content-Security-Policy", "script-src 'self'")])).toBeNull();
  // The comma starts a second policy, so a directive must go from each without swallowing the
  // separator before it. That leaves ";;" in the middle and a comma at the end.
  const policy = "default-src 'self'; frame-ancestors 'none'; img-src *, frame-ancestors https://a.example";
  expect(
    withoutFrameRefusal([type, packed, header("x-frame-options", "DENY"), header("content-security-policy", policy)]),
  )
    // Empty policies and directives ask for nothing.
    .toEqual([type, header("content-security-policy", "default-src 'self';; img-src *,")]);
});
