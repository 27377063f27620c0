/*
 * Drives the pane and pop-out actions of a started app and checks the shell's state, the log and
 * the requests sent to a core played in memory. Before a test the app is started and project `a`
 * opened. Port 1 is the page of `a`, port 2 that of `b`, and `plain` has none, so the address in a
 * request tells whose page was meant.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { App } from "../app.ts";
import { createApp } from "../createApp.ts";
import { type FakeBridge, memoryStorage } from "../testing/fakeBridge.ts";
import { createSampleCore } from "../testing/sampleCore.ts";
import { emptyWorld, makeProject, makeProjectSettings, makeThread } from "../testing/sampleWorld.ts";
import { readWindowMode } from "../windowMode.ts";

let bridge: FakeBridge;
let app: App;

beforeEach(async () => {
  const preview = (id: string, port: number) =>
    makeProjectSettings(id, { lastDetectedPreviewUrl: `http://localhost:${port}/` });
  bridge = createSampleCore({
    ...emptyWorld(),
    projects: [makeProject("a"), makeProject("b"), makeProject("plain")],
    threads: ["a", "b", "plain"].map((id) => makeThread(`${id}-thread`, id)),
    projectSettings: { a: preview("a", 1), b: preview("b", 2), plain: makeProjectSettings("plain") },
  });
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage: memoryStorage() });
  await app.load.start();
  await open("a");
});

async function open(id: string) {
  app.selection.openThread(id, `${id}-thread`);
  // What the preview shows depends on the project's settings, which arrive some time after the
  // selection has changed.
  await vi.waitFor(() => expect(app.stores.projects.of(id).settings).toBeDefined());
}

const shell = () => app.stores.shell.get();
const log = () => app.stores.log.get().lines;
const sent = (prefix: string) =>
  bridge.requests.filter(({ channel }) => channel.startsWith(prefix)).map(({ channel, payload }) => [channel, payload]);
const setBrowser = (browserMode: "in_app" | "default_browser") =>
  app.stores.settings.set(({ current }) => ({ current: { ...current, browserMode } }));

test("the right pane shows the preview or git, and the code window takes the place of both", async () => {
  app.panes.toggleGit();
  app.panes.togglePreview();
  expect(shell().rightPane).toBe("preview");
  app.panes.toggleGit();
  expect(shell().rightPane).toBe("git");
  await app.panes.toggleCodeWindow();
  expect(shell()).toMatchObject({ rightPane: "none", codeWindowOpen: true });
  // This is an answer and not a failed request: the window didn't close, so it stays marked as
  // open and the log says so.
  bridge.answer({ codePanel: { closePopout: () => ({ ok: false }) } });
  await app.panes.toggleCodeWindow();
  expect(shell().codeWindowOpen).toBe(true);
  expect(log()).toEqual(["Code pop-out failed to close."]);
});

test("the preview window follows the selected project's page without coming to the front", async () => {
  await app.panes.openPreviewPopout();
  // `plain` has no page, so the window stays where it was and nothing is sent. Then b brings ports
  // 2 and 3, one request for each, although several stores change on the way.
  await open("plain");
  await open("b");
  const event = { projectId: "b", type: "preview_url_detected", payload: "http://localhost:3/", ts: "" };
  bridge.push("projectTerminal", "onEvent", event);
  expect(sent("preview:")).toEqual([
    ["preview:openPopout", { url: "http://localhost:1/", projectId: "a", projectName: "a" }],
    ["preview:navigate", { url: "http://localhost:2/", projectId: "b", projectName: "b", focus: false }],
    ["preview:navigate", { url: "http://localhost:3/", projectId: "b", projectName: "b", focus: false }],
  ]);
  // Once the window is reported closed nothing more is sent, so the count stays at three.
  bridge.push("preview", "onEvent", { type: "popout_closed" });
  await open("a");
  expect(sent("preview:")).toHaveLength(3);
});

test("pane and window go when the project's browser is switched off, the window also for the default browser", async () => {
  app.panes.togglePreview();
  await app.panes.openPreviewPopout();
  // With the default browser the pane stays and the window goes. Its mark is off at once, before
  // the request to close has been answered.
  setBrowser("default_browser");
  expect(shell()).toMatchObject({ rightPane: "preview", previewPopoutOpen: false });
  await app.panes.openPreviewPopout();
  setBrowser("in_app");
  await app.panes.openPreviewPopout();
  app.stores.projects.patch("a", ({ settings }) => ({ settings: { ...settings!, browserEnabled: false } }));
  expect(shell()).toMatchObject({ rightPane: "none", previewPopoutOpen: false });
  // Sends nothing, as the project's browser is off: the list below ends with the close before it.
  await app.panes.openPreviewPopout();
  expect(sent("preview:").map(([channel]) => channel)).toEqual([
    "preview:openPopout",
    "preview:closePopout",
    "preview:openExternal",
    "preview:openPopout",
    "preview:closePopout",
  ]);
});

test("a refused preview window isn't marked as open, and one that won't close stays marked", async () => {
  const refuse = () => Promise.reject(new Error("no"));
  bridge.answer({ preview: { openPopout: refuse, closePopout: refuse } });
  await app.panes.openPreviewPopout();
  expect(shell().previewPopoutOpen).toBe(false);
  // Marked by hand, since the refused opening left the mark off.
  app.stores.shell.set({ previewPopoutOpen: true });
  await app.panes.closePreviewPopout();
  expect(shell().previewPopoutOpen).toBe(true);
  expect(log()).toEqual(["Preview pop-out failed: Error: no", "Preview close failed: Error: no"]);
});

// A host without a scheme gets `https`, a given `http` stays, and an address with a space in its
// host is logged and not sent. The log has the name as it was given, the request has it trimmed.
test.each([
  ["example.com/docs", "https://example.com/docs"],
  ["http://example.com", "http://example.com/"],
  ["exa mple.com", undefined],
])("the web link %s", async (url, opened) => {
  await app.panes.openWebLink({ id: "docs", name: " Docs ", url });
  expect(sent("projects:openWebLink").map(([, payload]) => payload)).toEqual(
    opened ? [{ url: opened, name: "Docs", projectName: "a", focus: true }] : [],
  );
  expect(log()).toEqual(opened ? [] : ['Invalid web link URL for " Docs ".']);
});
