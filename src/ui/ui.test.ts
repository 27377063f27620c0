// Drives the gallery in a real browser: what only a page can show of focus, presses, keys and links.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { findBrowser } from "../host/chromium/find-browser.ts";

const folder = mkdtempSync(join(tmpdir(), "ui-gallery-"));
const types: Record<string, string> = { ".html": "text/html", ".js": "text/javascript", ".css": "text/css" };
let browser: Browser;
let page: Page;
let requests: string[];

// The gallery is built once for all tests. The output folder lies outside Vite's root, where Vite
// empties a folder only when told to.
beforeAll(async () => {
  await build({
    root: import.meta.dirname,
    configFile: false,
    logLevel: "error",
    build: { outDir: folder, emptyOutDir: true, rollupOptions: { input: join(import.meta.dirname, "gallery.html") } },
  });
  browser = await chromium.launch({ executablePath: findBrowser() });
});

afterAll(async () => {
  // There is no browser when the build or the launch failed; the folder must go even then.
  await browser?.close();
  rmSync(folder, { recursive: true, force: true });
});

beforeEach(async () => {
  page = await browser.newPage({ viewport: { width: 1200, height: 800 } });
  requests = [];
  // No server runs: pages of the made-up origin are answered from the build folder. Requests to
  // any other origin are noted and aborted, so a test can prove that the page asked for nothing
  // outside.
  await page.route("**/*", async (route) => {
    const { origin, pathname } = new URL(route.request().url());
    if (origin !== "http://localhost") {
      requests.push(route.request().url());
      return route.abort();
    }
    await route.fulfill({ body: readFileSync(join(folder, pathname)), contentType: types[extname(pathname)] });
  });
  await page.goto("http://localhost/gallery.html");
});

afterEach(() => page.close());

const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * Elements without text, such as an input, are told by their tag name.
 */
const focused = () =>
  page.evaluate(() => document.activeElement?.textContent?.trim() || document.activeElement?.tagName);

test("a popover closes by its button, a press outside, Escape, a resize and a lost window", async () => {
  const opener = button("Open popover");
  const popover = page.locator(".gallery-popover");
  // Each closer starts from an open popover and must leave it closed, because the next round's
  // click on the opener would otherwise close it. The resize leaves the window at 1100 pixels for
  // the round after it.
  const closers: Record<string, () => Promise<unknown>> = {
    button: () => opener.click(),
    outside: () => page.mouse.click(5, 5),
    escape: () => page.keyboard.press("Escape"),
    resize: () => page.setViewportSize({ width: 1100, height: 800 }),
    blur: () => page.evaluate(() => window.dispatchEvent(new Event("blur"))),
  };
  for (const [name, close] of Object.entries(closers)) {
    await opener.click();
    expect(await popover.count(), `open before ${name}`).toBe(1);
    await close();
    // Polled, since the popover may go a moment after the event that closes it.
    await expect.poll(() => popover.count(), { message: name }).toBe(0);
  }
});

test("a long list scrolls inside its popover, draws only what is in view, and the popover stays", async () => {
  await button("Open popover").click();
  // The wheel acts on what lies under the pointer, so the pointer has to be over the list first.
  await page.locator(".gallery-popover .virtual-list").hover();
  await page.mouse.wheel(0, 60_000);
  await page.getByText("feature/branch-2003", { exact: true }).waitFor();
  expect(await page.locator(".gallery-line").count()).toBeLessThan(30);
});

test("what opens inside a popover closes first and alone", async () => {
  await button("Open popover").click();
  await button("Sort: By name").click();
  await page.getByRole("option").waitFor();
  // Escape goes to the innermost layer: the options close and the popover around them stays.
  // Choosing an option below must spare the popover as well.
  await page.keyboard.press("Escape");
  expect(await page.getByRole("option").count()).toBe(0);
  expect(await page.locator(".gallery-popover").count()).toBe(1);
  await button("Sort: By name").click();
  await page.getByRole("option").click();
  expect(await page.locator(".gallery-popover").count()).toBe(1);
});

test("a press that closes one menu opens the next", async () => {
  await button("Sandbox mode: Read + Write").click();
  await button("Empty: Select").click();
  // One listbox without a single option can only be the empty one, so the first menu has gone and
  // a single press did both.
  expect(await page.getByRole("listbox").count()).toBe(1);
  expect(await page.getByRole("option").count()).toBe(0);
});

test("a menu is used by keyboard alone and gives the focus back", async () => {
  await button("Open menu").focus();
  await page.keyboard.press("Enter");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  // Three presses cover the choosable entries up to "Newest"; a stop on the disabled one would
  // leave the focus one entry short.
  await page.keyboard.press("ArrowDown");
  // "Fork" can't be chosen and is passed over.
  expect(await focused()).toBe("Newest");
  await page.keyboard.press("p");
  expect(await focused()).toBe("Pin");
  await page.keyboard.press("Enter");
  // The gallery shows answers as JSON, hence the quotes inside the text.
  expect(await page.locator("output").first().textContent()).toBe('"pin"');
  expect(await focused()).toBe("Open menu");
});

test("Tab goes round inside a dialog, which gives the focus back", async () => {
  await button("Open dialog").click();
  const inside = () => page.evaluate(() => Boolean(document.activeElement?.closest("[role=dialog]")));
  expect(await focused()).toBe("INPUT");
  // Both directions are tried, and the focus is checked after every step, so that leaving the
  // dialog for just one press is noticed too.
  for (const key of ["Tab", "Shift+Tab"]) {
    for (let step = 0; step < 8; step++) {
      await page.keyboard.press(key);
      expect(await inside()).toBe(true);
    }
  }
  await page.keyboard.press("Escape");
  expect(await page.getByRole("dialog").count()).toBe(0);
  expect(await focused()).toBe("Open dialog");
});

test("questions answer with what the person did", async () => {
  const answer = page.locator("output").first();
  await button("Ask").click();
  await page.keyboard.press("Escape");
  // Dismissing a yes-or-no question counts as no, while a canceled question for text gives null,
  // which differs from an empty text.
  await expect.poll(() => answer.textContent()).toBe("false");
  await button("Ask").click();
  await button("Delete").click();
  await expect.poll(() => answer.textContent()).toBe("true");
  await button("Ask for text").click();
  await page.keyboard.type("New title");
  // A press outside must neither close this dialog nor lose what was typed: Enter still answers
  // with the text afterwards.
  await page.mouse.click(5, 5);
  await page.keyboard.press("Enter");
  await expect.poll(() => answer.textContent()).toBe('"New title"');
  await button("Ask for text").click();
  await button("Cancel").click();
  await expect.poll(() => answer.textContent()).toBe("null");
});

test("an agent's text opens web links through the page alone, and nothing else", async () => {
  const text = page.locator(".assistant-md");
  const opened = page.locator("output").last();
  const address = page.url();
  await text.getByText("the guide").click();
  expect(await opened.textContent()).toBe("https://example.com/limits");
  // Neither a middle click nor the link on "this" may report an address, so the output keeps the
  // one from the first click.
  await text.getByText("the guide").click({ button: "middle" });
  await text.getByText("this", { exact: true }).click();
  expect(await opened.textContent()).toBe("https://example.com/limits");
  expect(await text.locator("a[href^=javascript], b, img, script").count()).toBe(0);
  // A link to a bare "#" may add that sign to the address; apart from it the page must not have
  // moved.
  expect(page.url().replace("#", "")).toBe(address);
  expect(page.context().pages().length).toBe(1);
  expect(requests).toEqual([]);
});

test("a tooltip takes the place of the title and leaves with the pointer", async () => {
  // Hidden elements have to be included, because the tooltip is looked at while aria-hidden is
  // still true.
  const tooltip = page.getByRole("tooltip", { includeHidden: true });
  await page.evaluate(() => document.querySelector("[aria-label=Settings]")!.setAttribute("title", "Old"));
  await button("Settings").first().hover();
  // Right after the pointer arrives the tooltip is still hidden; it shows only after a delay,
  // which the next line waits out.
  expect(await tooltip.getAttribute("aria-hidden")).toBe("true");
  await page.locator(".app-global-tooltip.is-visible.is-below").waitFor();
  expect(await tooltip.textContent()).toBe("Settings\nThemes, harnesses and keys\nShortcut: Ctrl+I");
  // The title is taken away while the tooltip shows, or the browser would draw its own beside it.
  // It comes back once the pointer has left.
  expect(await button("Settings").first().getAttribute("title")).toBeNull();
  await page.mouse.move(5, 5);
  expect(await tooltip.getAttribute("aria-hidden")).toBe("true");
  expect(await button("Settings").first().getAttribute("title")).toBe("Old");
});

test("a pressed control keeps its tooltip away until the pointer has left it", async () => {
  const shown = page.locator(".app-global-tooltip.is-visible");
  const { x, y } = (await button("Settings").first().boundingBox())!;
  await page.mouse.click(x + 4, y + 4);
  await page.mouse.move(x + 12, y + 12);
  // Gives a tooltip the time to appear, since its absence can't be waited for.
  await page.waitForTimeout(700);
  expect(await shown.count()).toBe(0);
  // Leaving and coming back lifts the block that the press had set.
  await page.mouse.move(5, 5);
  await page.mouse.move(x + 12, y + 12);
  await shown.waitFor();
});

test("a part is resized by pointer and keys, within its limits", async () => {
  const handle = page.getByRole("separator", { name: "Sidebar" });
  const width = () => handle.getAttribute("aria-valuenow");
  await handle.hover();
  const { x, y } = (await handle.boundingBox())!;
  await page.mouse.down();
  await page.mouse.move(x + 54, y + 10);
  // A precision of -1 allows a difference below 5. The press lands in the middle of the handle,
  // while the 54 pixels count from its left edge.
  expect(Number(await width())).toBeCloseTo(290, -1);
  await page.mouse.move(x + 900, y + 10);
  await page.mouse.up();
  // A move after the release must change nothing: the width stays at its upper limit of 400, and
  // one arrow key then takes 16 off.
  await page.mouse.move(x, y);
  expect(await width()).toBe("400");
  await handle.focus();
  await page.keyboard.press("ArrowLeft");
  expect(await width()).toBe("384");
});
