// The git and preview panes, over the sample core and in the whole application.
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { afterAll, beforeAll, expect, onTestFinished, test } from "vitest";
import type { App } from "../src/renderer/app.ts";
import type { FakeBridge } from "../src/renderer/testing/fakeBridge.ts";
import { startApplication } from "./support/application.ts";
import { git, makeClones, writeFiles } from "./support/repositories.ts";
import { buildSamplePages, type SamplePages } from "./support/samplePage.ts";
import { findWindow } from "./support/windows.ts";

/**
 * `app` and `bridge` are globals of the page, not of the test: they exist only inside functions
 * handed to `evaluate` or `waitForFunction`, which run over there.
 */
declare const app: App;
declare const bridge: FakeBridge;

let pages: SamplePages;

beforeAll(async () => {
  pages = await buildSamplePages();
});

afterAll(() => pages?.close());

test("the branch picker finds one of 5,000 by keyboard and keeps what was typed when the core fails", async () => {
  const page = await pages.open();
  onTestFinished(() => page.close());
  // The patch below spreads the project's git state, so that has to be loaded first; otherwise
  // reading `git!.state` would throw.
  await page.waitForFunction(() => app.stores.projects.of("atlas-api").git);
  await page.evaluate(() => {
    const { git } = app.stores.projects.of("atlas-api");
    const branches = Array.from({ length: 5000 }, (_, index) => ({
      ...{ name: `fix/Ticket-${index}`, isCurrent: false, isLocal: true, isOnOrigin: false },
    }));
    // Only the list of branches is replaced. The rest of the state stays as loaded, the current
    // branch included, by which the picker's button is found: "branch: main".
    app.stores.projects.patch("atlas-api", { git: { ...git!, state: { ...git!.state, branches } } });
    app.stores.shell.set({ rightPane: "git" });
    bridge.answer({ git: { checkoutBranch: () => Promise.reject(new Error("gone")) } });
  });
  const search = page.getByPlaceholder("Search branches or type a new one");
  const asked = () =>
    page.evaluate(() => bridge.requests.filter(({ channel }) => /Branch$/.test(channel)).map(({ payload }) => payload));
  const rows = page.locator(".branch-row");

  await page.getByRole("button", { name: "branch: main" }).click();
  expect(await rows.count()).toBeLessThan(25);
  // Eleven names match whatever the case of the letters: Ticket-499 and Ticket-4990 to
  // Ticket-4999. Enter after two steps down picks the second, Ticket-4990.
  await page.keyboard.type("ticket-499");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await page.getByText("Checkout failed: Error: gone").waitFor();
  expect(await asked()).toEqual([{ projectId: "atlas-api", branch: "fix/Ticket-4990" }]);
  expect(await search.inputValue()).toBe("ticket-499");

  // No branch name may hold a space, so this must ask nothing of the core. The check at the end
  // shows it: past the failed checkout, only the creation of new-branch was asked for.
  await search.fill("two words");
  await page.keyboard.press("Enter");
  await search.fill("new-branch");
  await page.getByRole("button", { name: "Create and switch to new-branch" }).click();
  await search.waitFor({ state: "detached" });
  expect((await asked()).slice(1)).toEqual([{ projectId: "atlas-api", branch: "new-branch", checkout: true }]);
});

test("changes are committed in the agent's words and pushed, and the project's page shows once it is served", async () => {
  const { mine, theirs } = makeClones({ "README.md": "One.\n" });
  // The new file's name has a space and a letter outside ASCII, which git by default puts in
  // quotes and escapes when it lists files.
  writeFiles(mine, { "README.md": "One.\nTwo.\n", "neue Datei ü.txt": "" });
  // Sites that forbid frames are shown all the same.
  const server = createServer((request, response) => {
    response.writeHead(200, { "content-type": "text/html", "x-frame-options": "DENY" });
    response.end(`<h1>Page ${request.url}</h1>`);
  });
  const listen = (port: number) => new Promise<void>((done) => server.listen(port, "127.0.0.1", done));
  await listen(0);
  const { port } = server.address() as AddressInfo;
  // The first listen only finds a free port. Closed again, it leaves an address where nothing
  // answers until `listen(port)` further down.
  await new Promise((done) => server.close(done));

  const { api, browser, page, close } = await startApplication({ script: ["Count to two"] });
  onTestFinished(async () => {
    await close();
    server.close();
    server.closeAllConnections();
  });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const project = await api.projects.create({ name: "atlas", path: mine });
  await api.projectSettings.set({ projectId: project.id, lastDetectedPreviewUrl: `http://127.0.0.1:${port}/start` });
  await page.reload();
  await button("Open git panel").click();

  await page.getByText("+Two.").waitFor();
  await button("Stage neue Datei ü.txt").click();
  await page.getByText("Staged (1)").waitFor();
  // No message has been typed, so the commit takes the model's scripted answer as its subject.
  await button("Commit").click();
  await page.getByText("Local Commits (1)").waitFor();
  expect(git(mine, "log", "-1", "--format=%s", "--name-only")).toContain("Count to two");
  await button("Stage All").click();
  await page.getByLabel("Commit message").fill("Count\n\nAs far as two.");
  await page.keyboard.press("Control+Enter");
  await page.getByText("Working tree clean.").waitFor();
  await button("Sync").click();
  await page.getByText("Local Commits (0)").waitFor();
  // The second clone gets the commit only if Sync has really pushed it; %B prints subject and
  // body, so the typed message must arrive whole.
  git(theirs, "pull");
  expect(git(theirs, "log", "-1", "--format=%B")).toBe("Count\n\nAs far as two.");

  // What is changed in an editor shows as soon as the person is back.
  writeFiles(mine, { "three.txt": "Three." });
  await page.evaluate(() => dispatchEvent(new Event("focus")));
  await page.getByText("Unstaged / Untracked (1)").waitFor();

  await button("Show browser panel").click();
  await page.getByText("Nothing answers at").waitFor();
  // Nothing is clicked after this: the pane has to notice by itself that the address answers now.
  await listen(port);
  await page.frameLocator(".preview-frame iframe").getByText("Page /start").waitFor();
  await page.getByText("Nothing answers at").waitFor({ state: "detached" });

  // Closing the window has to bring the frame back into the pane, at the same address as before.
  await button("Pop Out").click();
  const popout = await findWindow(browser, "Project Preview — atlas");
  await page.getByText("Browser is popped out.").waitFor();
  await popout.close();
  await page.frameLocator(".preview-frame iframe").getByText("Page /start").waitFor();
});
