/*
 * Drives the side windows through the core's API on a fake host, and checks what the fake windows
 * recorded: loads, pushes, titles and shows. Each test starts a core of its own. A function put on
 * a fake window plays the page's answer to a call; without one the call fails and the window loads
 * its page instead. Tests that count closings wait a tick after closing, because the news arrives
 * later.
 */
import { setImmediate as tick } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { FakeWindow } from "../../host/fake.ts";
import type { Page } from "../../host/types.ts";
import { NAVIGATE, SET_GIT_PROJECT } from "../../shared/pages.ts";
import { startCore } from "../testing.ts";

/**
 * waitFor tries again as long as its callback throws, hence the expectation around the condition.
 */
const until = (condition: () => boolean) => vi.waitFor(() => expect(condition()).toBe(true));

/** What the core hands to a page that stands alone, or the query of the desktop UI's page. */
function shown(page: Page | undefined): unknown {
  if (!page || !("file" in page)) return undefined;
  // Data wins over the query. A desktop UI page made without data falls through to its query,
  // which is where codeProjectId is read from.
  return page.data?.() ?? page.query;
}
const pagesOf = (window: FakeWindow | undefined) => window?.loads.map(shown);

function startWindows() {
  const core = startCore();
  /** Whatever the main window has heard of side windows that closed. */
  const closings = () =>
    core.page.pushes.filter(({ payload }) => (payload as { type?: string }).type === "popout_closed").length;
  // Looked up on each call, so it gives the newest window, not the one that was newest at the
  // start.
  return { ...core, closings, last: () => core.host.created.at(-1)! };
}

test("the code window keeps its page and is told which project to show", async () => {
  const { api, closings, host, last } = startWindows();
  await api.codePanel.openPopout({ projectId: " a ", projectName: "Atlas" });
  const window = last();
  expect(shown(window.loads[0])).toEqual({ theme: "midnight", codeWindow: "1", codeProjectId: "a" });

  await api.codePanel.openPopout({ projectId: "b", projectName: "Borealis" });
  await api.codePanel.openPopout({});
  // One load for three requests. The two windows are the one present from the start and the code
  // window, and the title falls back to the kind alone when no project is named.
  expect([window.loads.length, host.created.length, window.title]).toEqual([1, 2, "Code"]);
  expect(window.pushes).toEqual([
    { channel: "codePanel:event", payload: { type: "focus_project", projectId: "b", projectName: "Borealis" } },
  ]);
  window.close();
  await tick();
  expect(closings()).toBe(1);
});

test("of requests that overlap the latest wins, and all answer with its outcome", async () => {
  const { api, last } = startWindows();
  const open = (projectId: string) => api.git.openPopout({ projectId, projectName: projectId });
  await open("a");
  const failure = Promise.withResolvers<void>();
  last().onLoad = () => failure.promise;
  // The first request goes out at once and gets stuck in its load; the other two follow a tick
  // later and replace each other as the wanted one.
  const requests = ["b", "c", "d"].map((projectId, index) =>
    index === 0 ? open(projectId) : tick().then(() => open(projectId)),
  );
  await until(() => last().loads.length === 2);
  // Has to come before the rejection: the load for "d" would otherwise wait on the same rejected
  // promise and fail too.
  last().onLoad = () => {};
  // What goes wrong for a project that nobody wants any more is no failure.
  failure.reject(new Error("net::ERR_ABORTED"));
  await Promise.all(requests);
  // "c" is missing because "d" had replaced it before the slot came round again. "d" is loaded,
  // not switched to, since the failed "b" left the window without a page to rely on.
  expect(pagesOf(last())).toMatchObject([{ projectId: "a" }, { projectId: "b" }, { projectId: "d" }]);
  expect(last().title).toBe("Git — d");
});

test("a failed load is repaired by the next open", async () => {
  const { api, host, last } = startWindows();
  // Fails one load only, and in place of the real method, so the failed attempt isn't among the
  // recorded loads.
  vi.spyOn(FakeWindow.prototype, "load").mockRejectedValueOnce(new Error("net::ERR_FAILED"));
  await expect(api.codePanel.openPopout({ projectId: "a" })).rejects.toThrow("ERR_FAILED");
  await api.codePanel.openPopout({ projectId: "b" });
  expect(pagesOf(last())).toMatchObject([{ codeProjectId: "b" }]);
  // The window whose load failed is used again; the other one was there from the start.
  expect(host.created.length).toBe(2);
});

test("a window that was closed to open the next one at once says nothing when it is gone", async () => {
  const { api, closings, host } = startWindows();
  const target = { url: "http://localhost:5173/", projectId: "a" };
  await api.preview.openPopout(target);
  // The order matters: closing also drops a request that still waits, so the open has to come
  // second.
  await Promise.all([api.preview.closePopout(), api.preview.openPopout(target)]);
  await tick();
  // The second preview already fills the slot when the first reports its end, so that report is
  // ignored. Three windows: the one from the start and two previews.
  expect([closings(), host.created.length]).toEqual([0, 3]);
  expect(await api.preview.openDevTools()).toEqual({ ok: true });
  await api.preview.closePopout();
  await tick();
  expect(closings()).toBe(1);
  expect(await api.preview.openDevTools()).toEqual({ ok: false });
});

test("the preview keeps its page within a project, and gets a fresh one for another or when it can't go there", async () => {
  const { api, last } = startWindows();
  const go = (path: string, projectId?: string) =>
    api.preview.navigate({ url: `http://127.0.0.1:3000/${path}`, projectId, focus: false });
  await go("1", "a");
  const window = last();
  const visited: unknown[] = [];
  // push returns the new length, so the page accepts the first address and refuses the later ones.
  window.functions[NAVIGATE] = (url) => visited.push(url) === 1;
  await go("2", "a");
  await go("3", "b");
  await go("4", "b");
  // "3" is absent because a change of project loads a page without asking the old one. "4" was
  // asked for and refused, so it also appears among the loads below.
  expect(visited).toEqual(["http://127.0.0.1:3000/2", "http://127.0.0.1:3000/4"]);
  expect(pagesOf(window)).toMatchObject(["1", "3", "4"].map((path) => ({ url: `http://127.0.0.1:3000/${path}` })));
  expect(window.shows.every(({ focus }) => !focus)).toBe(true);
  await expect(api.preview.navigate({ url: "https://example.com" })).rejects.toThrow("must target localhost");
});

test("web links share a window, which forgets its address when it closes", async () => {
  const { api, host, last } = startWindows();
  expect(await api.projects.getWebLinkState()).toEqual({ open: false });
  await expect(api.projects.openWebLink({ url: "file:///etc/passwd" })).rejects.toThrow("must use http/https");
  await api.projects.openWebLink({ url: "https://example.com/1", name: " Docs ", projectName: "Atlas" });
  last().functions[NAVIGATE] = () => true;
  await api.projects.openWebLink({ url: "https://example.com/2" });
  // The second link has neither a name nor a project, so nothing of "Docs — Atlas" stays in the
  // title.
  expect([last().loads.length, last().title, host.created.length]).toEqual([1, "Website", 2]);
  expect(await api.projects.getWebLinkState()).toEqual({ open: true, url: "https://example.com/2" });
  last().close();
  expect(await api.projects.getWebLinkState()).toEqual({ open: false });
});

test("the git window changes projects in place, and is loaded anew when its page can't", async () => {
  const { api, last } = startWindows();
  await api.git.openPopout({ projectId: "a", projectName: "</script><b>" });
  expect(shown(last().loads[0])).toMatchObject({ projectName: "</script><b>" });
  const asked: unknown[] = [];
  // The first call returns nothing and still counts as a switch, since only a rejection means
  // failure here. The second throws, which forces a load.
  last().functions[SET_GIT_PROJECT] = (...project) => {
    asked.push(project);
    if (asked.length > 1) throw new Error("broken");
  };
  await api.git.openPopout({ projectId: "b", projectName: " " });
  await api.git.openPopout({ projectId: "c" });
  expect(asked).toEqual([
    ["b", "Project"],
    ["c", "Project"],
  ]);
  // Loaded for "a" and "c", switched in place for "b". The page gets "Project" for a blank name,
  // while the title then shows the kind alone.
  expect([last().loads.length, last().title]).toEqual([2, "Git"]);
});
