// Drives the built window over its sample core: what only a real browser shows of keys, focus, presses and scrolling.
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { App } from "../src/renderer/app.ts";
import { buildSamplePages, type SamplePages } from "./support/samplePage.ts";

/**
 * Exists in the page, not in this process, so it may be used only inside functions handed to the
 * page. The declaration serves the type checker alone.
 */
declare const app: App;

let pages: SamplePages;
let page: Page;

beforeAll(async () => {
  pages = await buildSamplePages();
});

afterAll(() => pages?.close());
// The question mark covers a test that failed before its page was opened.
afterEach(() => page?.close());

/**
 * Waits for a row to be attached, not visible: in a narrow window the rows sit in a closed drawer.
 * The page goes into the shared variable that all helpers below read.
 */
async function open(query = "", size?: { width: number; height: number }) {
  page = await pages.open(query, size);
  await page.locator(".thread-row").first().waitFor({ state: "attached" });
}

/**
 * The title has to match exactly, so a row whose title merely contains the words isn't taken.
 */
const row = (title: string) => page.locator(".thread-row", { has: page.getByText(title, { exact: true }) });
const openTitle = () => page.locator(".thread-row.is-active .thread-name").textContent();
const selectedProject = () => page.evaluate(() => app.stores.selection.get().projectId);

test("keys open threads and projects, show archived ones, and are left alone where nothing answers", async () => {
  await open();
  await page.keyboard.press("Control+4");
  await expect.poll(openTitle).toBe("Migrate sessions to SQLite");
  await page.evaluate(() => {
    const keys: string[] = [];
    Object.assign(window, { keys });
    // Records only keys whose default was prevented, that is, keys something in the window
    // answered.
    addEventListener("keydown", (event) => event.defaultPrevented && keys.push(event.key));
  });
  // Traced: Control+8 finds no eighth thread, b is answered and brings more rows, so the second
  // Control+8 works, and Alt+3 changes the project. There the second b has nothing to do, and
  // Alt+9 has no project. That leaves b, 8, 3.
  for (const key of ["Control+8", "Control+b", "Control+8", "Alt+3", "Control+b", "Alt+9"])
    await page.keyboard.press(key);
  expect(await page.evaluate(() => (window as unknown as { keys: string[] }).keys)).toEqual(["b", "8", "3"]);
  expect(await selectedProject()).toBe("field-notes");
});

test("held keys number the rows they lead to, and losing the window forgets them", async () => {
  await open();
  await page.keyboard.down("Control");
  await expect
    .poll(() => page.locator(".thread-row .key-cap").allTextContents())
    .toEqual(["1", "2", "3", "4", "5", "6"]);
  // Control is still held down here. A window that loses focus may never hear of the key's
  // release, so blur alone has to clear the numbers.
  await page.evaluate(() => dispatchEvent(new Event("blur")));
  await expect.poll(() => page.locator(".thread-row .key-cap").count()).toBe(0);
  await page.keyboard.up("Control");
  await page.keyboard.down("Alt");
  await expect.poll(() => page.locator(".project-row .key-cap").allTextContents()).toEqual(["1", "2", "3"]);
});

test("an action's hotkey starts it, and stops it while it runs", async () => {
  await open();
  // The hotkey is pressed only after the project's settings have arrived.
  await page.waitForFunction(() => app.stores.projects.of("atlas-api").settings);
  const running = () =>
    page.evaluate(() => {
      const terminals = app.stores.projects.of("atlas-api").terminals?.terminals ?? [];
      return terminals.filter((terminal) => terminal.running).map((terminal) => terminal.commandId);
    });
  await page.keyboard.press("Control+Shift+E");
  // "default" runs from the beginning, so the hotkey adds "tests" and its second press takes away
  // only that one.
  await expect.poll(running).toEqual(["default", "tests"]);
  await page.keyboard.press("Control+Shift+E");
  await expect.poll(running).toEqual(["default"]);
});

test("a new thread is named and opened by keys alone; below a dialog the keys rest", async () => {
  await open();
  await page.locator(".thread-row button").first().focus();
  await page.keyboard.press("Control+n");
  // Typed without waiting for the name field to appear: no first letter may be lost or land on the
  // row that had the focus.
  await page.keyboard.type("Typed at once");
  await page.keyboard.press("Enter");
  await expect.poll(openTitle).toBe("Typed at once");

  await row("Flaky upload test").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Rename thread" }).click();
  // With the dialog open, this key must not open the second thread; the last line checks that the
  // thread from before is still open.
  await page.keyboard.press("Control+2");
  await page.keyboard.type("Steady upload test");
  await page.keyboard.press("Enter");
  await row("Steady upload test").waitFor();
  expect(await openTitle()).toBe("Typed at once");
});

test("a thread has a second line where that says more than its title", async () => {
  await open();
  // Gives an empty list when the row has no second line, so absence can be compared like any text.
  const lines = (title: string) => row(title).locator(".thread-summary").allTextContents();
  expect(await lines("Release checklist")).toEqual([]);
  expect(await lines("Flaky upload test")).toEqual(["Retry without sleeping"]);
  await page.evaluate(() => app.threads.rename("upload", "Steady upload test"));
  await row("Steady upload test").waitFor();
  expect(await lines("Steady upload test")).toEqual([]);
});

test("the newest line of the log is in sight until somebody scrolls up", async () => {
  await open();
  const log = (from: number) =>
    page.evaluate((first) => {
      for (let line = first; line < first + 30; line++) app.log(`Line ${line} of what went wrong`);
    }, from);
  const isInSight = (line: number) =>
    page.getByText(`Line ${line} of`).evaluate((item) => {
      // A line is in sight only if its whole height lies within the section around it; a half
      // hidden one doesn't count.
      const { top, bottom } = item.getBoundingClientRect();
      const box = item.closest("section")!.getBoundingClientRect();
      return top >= box.top && bottom <= box.bottom;
    });
  await log(0);
  await log(30);
  expect(await isInSight(59)).toBe(true);
  await page.getByText("Line 40 of").scrollIntoViewIfNeeded();
  await log(60);
  expect([await isInSight(40), await isInSight(89)]).toEqual([true, false]);
});

test("arrows go from row to row, and a colour leaves the menu open", async () => {
  await open();
  const focused = () => page.evaluate(() => document.activeElement?.querySelector(".thread-name")?.textContent);
  await row("Flaky upload test").locator("button").first().focus();
  await page.keyboard.press("ArrowUp");
  expect(await focused()).toBe("Migrate sessions to SQLite");
  // The first press returns to the starting row, the second goes one beyond it.
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  expect(await focused()).toContain("Error colours");
  await row("Flaky upload test").click({ button: "right" });
  await page.getByLabel("Set thread color #059669").click();
  // The colour button belongs to the menu, so finding it pressed also shows that the menu is still
  // open. Only Escape closes it.
  await expect.poll(() => page.getByLabel("Set thread color #059669").getAttribute("aria-pressed")).toBe("true");
  await page.keyboard.press("Escape");
  expect(await page.getByRole("menu").count()).toBe(0);
});

test("a double click renames a project in place and makes no thread", async () => {
  await open();
  const name = page.getByText("field-notes", { exact: true });
  const count = () => page.evaluate(() => app.stores.catalog.get().threads.length);
  const before = await count();
  await name.dblclick();
  await page.getByLabel("Project name").fill("dropped");
  // Escape has to drop the text. Had it been saved, the old name wouldn't be found for the second
  // double click.
  await page.keyboard.press("Escape");
  await name.dblclick();
  await page.getByLabel("Project name").fill("travel-notes");
  await page.keyboard.press("Enter");
  await page.getByText("travel-notes", { exact: true }).waitFor();
  expect(await page.getByLabel("Project name").count()).toBe(0);

  // A project without threads gets one when it is opened, which moves it: not before the second click could come.
  await page.evaluate(() => {
    // A copy of the first project under its own id, to which no thread belongs.
    const bare = { ...app.stores.catalog.get().projects[0]!, id: "bare", name: "bare" };
    app.load.mergeProject({ ...bare, updatedAt: new Date(0).toISOString() });
  });
  // The delay holds each press for 60 ms, which makes the double click about as slow as a hand's.
  // A thread made on the first click would move the row away from under the second.
  await page.getByText("bare", { exact: true }).dblclick({ delay: 60 });
  expect(await page.getByLabel("Project name").inputValue()).toBe("bare");
  expect(await count()).toBe(before);
  await page.keyboard.press("Escape");
  await page.getByText("bare", { exact: true }).click();
  // A single click does make the thread, but only after a wait for a possible second click, hence
  // the poll.
  await expect.poll(count).toBe(before + 1);
});

test("in a narrow window the projects are a drawer that closes behind every choice", async () => {
  await open("", { width: 700, height: 800 });
  const drawer = page.locator(".sidebar");
  const toggle = page.getByRole("button", { name: "Open projects sidebar" });
  // The order matters: widening the window comes last because it removes the button that opens the
  // drawer, and the other ways need it.
  const closers = {
    Escape: () => page.keyboard.press("Escape"),
    backdrop: () => page.mouse.click(650, 400),
    thread: () => row("Flaky upload test").click(),
    "wide window": () => page.setViewportSize({ width: 1200, height: 800 }),
  };
  for (const [name, close] of Object.entries(closers)) {
    await toggle.click();
    // The drawer is open when the inert attribute is gone. Without this check a close could be
    // tested on a drawer that never opened.
    await expect.poll(() => drawer.getAttribute("inert"), { message: `open before ${name}` }).toBeNull();
    await close();
    await expect.poll(() => page.evaluate(() => app.stores.shell.get().sidebarOpen), { message: name }).toBe(false);
  }
  expect(await toggle.count()).toBe(0);
});

test("thousands of threads: few rows exist, and what is in view stays when rows above it go", async () => {
  await open("state=many");
  expect(await page.locator(".thread-row").count()).toBeLessThan(60);
  await page.locator(".sidebar-list").evaluate((list) => {
    list.scrollTop = 60_000;
  });
  // Reads the row at a fixed point of the window, so the same text before and after means that
  // nothing shifted for the viewer.
  const inView = () => page.evaluate(() => document.elementFromPoint(150, 500)!.closest(".sidebar-row")!.textContent);
  await expect.poll(inView).toBeTruthy();
  const before = await inView();
  const folded = await page.evaluate(() => {
    // Projects 5 to 24, which lie above the part scrolled to.
    const above = Array.from({ length: 20 }, (_, index) => `project-${index + 5}`);
    for (const id of above) app.stores.projects.patch(id, { open: false });
    // Read in the same turn as the folding, as a height to compare with: the poll below waits
    // until the list has become shorter, so the last check doesn't look at the old layout.
    return document.querySelector(".sidebar-list")!.scrollHeight;
  });
  await expect.poll(() => page.locator(".sidebar-list").evaluate((list) => list.scrollHeight)).toBeLessThan(folded);
  expect(await inView()).toBe(before);
});
