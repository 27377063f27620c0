// What only a real page shows of the dialogs: keys, focus, what closes them, and which one a late answer closes.
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import { buildSamplePages, type SamplePages } from "../../../test/support/samplePage.ts";
import type { App } from "../app.ts";
import type { FakeBridge } from "../testing/fakeBridge.ts";

/**
 * These are globals of the page, declared here for their types. They can be used only inside
 * functions that Playwright runs in the browser, and such functions cannot see the variables of
 * the test around them.
 */
declare const app: App;
declare const bridge: FakeBridge;

let pages: SamplePages;
let page: Page;

beforeAll(async () => {
  pages = await buildSamplePages();
}, 60_000);
// `pages` is still undefined here when building them failed.
afterAll(() => pages?.close());

beforeEach(async () => {
  page = await pages.open("", { width: 700, height: 640 });
  // The tests read projects from the catalog and change settings, so both stores must be loaded
  // first.
  await page.waitForFunction(() => app.stores.catalog.get().loaded && app.stores.settings.get().loaded);
  await page.evaluate(() => app.api.settings.set({ defaultProjectDirectory: "/home/ada/code" }));
});
afterEach(() => page.close());

const button = (name: string) => page.getByRole("button", { name, exact: true });
const dialog = (name: string) => page.getByRole("dialog", { name });
const alert = () => page.getByRole("alert").textContent();
/**
 * An input is told by its placeholder, as it has no text content; a button falls through to its
 * text, such as "Save".
 */
const focused = () =>
  page.evaluate(() => document.activeElement?.getAttribute("placeholder") ?? document.activeElement?.textContent);

test("a project is made by keyboard alone, and nothing typed is lost on the way", async () => {
  await page.evaluate(() => {
    bridge.answer({ projects: { createInDirectory: () => Promise.reject(new Error("EEXIST: file already exists")) } });
    return app.projects.startNew();
  });
  await dialog("New Project").waitFor();
  expect(await focused()).toBe("my-project");
  await page.keyboard.type("weather");
  // Neither Escape nor a click at the window's left edge may close the dialog or drop the name.
  // The Enter that follows proves it, as it still submits.
  await page.keyboard.press("Escape");
  await page.mouse.click(5, 320);
  await page.keyboard.press("Enter");
  expect(await alert()).toBe("Create project failed: EEXIST: file already exists");
  expect(await focused()).toBe("my-project");
  await page.evaluate(() => {
    const created = { ...app.stores.catalog.get().projects[0]!, id: "new" };
    bridge.answer({ projects: { createInDirectory: ({ name }) => ({ ...created, name }) } });
  });
  // Typed without a click, so it lands in the name only if the failure left the focus there with
  // nothing selected: "weather" and " station" make the name expected below.
  await page.keyboard.type(" station");
  await page.keyboard.press("Enter");
  await dialog("New Project").waitFor({ state: "detached" });
  expect(await page.evaluate(() => app.selection.contextProject()?.name)).toBe("weather station");
});

test("a save that ends late closes its own dialog, not the one that is open by then", async () => {
  await page.evaluate(() => {
    // The save hangs on this promise. Its `resolve` is put on the window because a later evaluate,
    // with a scope of its own, has to end it.
    const { promise, resolve } = Promise.withResolvers<void>();
    const { set } = app.api.projectSettings;
    Object.assign(window, { finish: resolve });
    bridge.answer({
      projectSettings: {
        async set(values) {
          await promise;
          return { ...app.stores.projects.of("atlas-api").settings!, ...values } as Awaited<ReturnType<typeof set>>;
        },
      },
    });
    return app.projects.openSettings("atlas-api");
  });
  await button("Save").click();
  // The first dialog goes while its save is still waiting, and another project's opens in its
  // place.
  await button("Close").click();
  await page.evaluate(() => app.projects.openSettings("storefront"));
  await page.getByPlaceholder("Project name").fill("shop");
  await page.evaluate(() => (window as unknown as { finish(): void }).finish());
  // Nothing is supposed to happen, so there is no event to wait for; the pause gives a wrong close
  // the time to show.
  await page.waitForTimeout(100);
  expect(await page.getByPlaceholder("Project name").inputValue()).toBe("shop");
});

test("project settings lead to what is wrong in them, and keep the focus and all that was typed", async () => {
  await page.evaluate(() => app.projects.openSettings("atlas-api"));
  const { x, width } = (await dialog("Project Settings").boundingBox())!;
  expect([x >= 0, x + width <= 700]).toEqual([true, true]);
  await page.getByRole("tab", { name: "Environment" }).click();
  await page.getByLabel("Environment variables").fill("LOG_LEVEL=debug\nno variable");
  // Leaving the tab puts the faulty field out of sight before the save.
  await page.getByRole("tab", { name: "General" }).click();
  await page.getByPlaceholder("Project name").fill("atlas");
  await button("Workspace: Default").click();
  // This Escape is for the open list alone. The dialog has to survive it, or there would be no
  // Save to focus next.
  await page.keyboard.press("Escape");
  expect(await page.getByRole("listbox").count()).toBe(0);

  await button("Save").focus();
  await page.keyboard.press("Enter");
  expect(await alert()).toBe("Project settings save failed: Line 2: expected KEY=value");
  expect(await focused()).toBe("Save");
  // No tab is clicked first: `fill` waits for a visible field, so this passes only if the failed
  // save brought the Environment tab back.
  await page.getByLabel("Environment variables").fill("LOG_LEVEL=info");
  await button("Save").click();
  await dialog("Project Settings").waitFor({ state: "detached" });
  const { name, env } = await page.evaluate(() => ({
    name: app.selection.contextProject()?.name,
    env: app.stores.projects.of("atlas-api").settings?.envVars,
  }));
  // The name was typed before the failed save, so finding it here shows that the failure did not
  // discard it.
  expect({ name, env }).toEqual({ name: "atlas", env: { LOG_LEVEL: "info" } });
});

test("an address is cloned with Enter while the scan still runs, and the dialog stays until that has ended", async () => {
  await page.evaluate(() => {
    const { promise, reject } = Promise.withResolvers<never>();
    Object.assign(window, { fail: () => reject(new Error("fatal: repository not found")) });
    // The scan never settles, so the clone must start without it. The clone waits for `fail`.
    bridge.answer({ projects: { listGitRepositories: () => new Promise(() => {}), cloneFromGitUrl: () => promise } });
    return app.projects.startImport();
  });
  await page.getByText("Scanning repositories...").waitFor();
  await page.keyboard.type("git@example.com:ada/weather.git");
  await page.keyboard.press("Enter");
  // A second Enter during the clone must not start another; the count of requests at the end
  // checks that.
  await page.keyboard.press("Enter");
  await button("Cloning...").waitFor();
  // Close must have no effect while the clone runs, since the error is read from the dialog
  // afterwards.
  await button("Close").click();
  await page.evaluate(() => (window as unknown as { fail(): void }).fail());
  expect(await alert()).toBe("Clone project failed: fatal: repository not found");
  const clones = () => bridge.requests.filter(({ channel }) => channel === "projects:cloneFromGitUrl").length;
  expect(await page.evaluate(clones)).toBe(1);
});
