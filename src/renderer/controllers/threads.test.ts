/*
 * Runs the threads and selection controllers together in a whole app, against a sample core that
 * answers from a small world of workspaces, projects and threads. Each test calls start with its
 * threads and the one to open, acts through the controllers, and then looks at the stores, the log
 * and the requests that reached the bridge. Questions are answered with yes unless a test says
 * otherwise.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { askConfirm } from "../../ui/index.ts";
import type { App } from "../app.ts";
import { createApp } from "../createApp.ts";
import { type FakeBridge, memoryStorage } from "../testing/fakeBridge.ts";
import { createSampleCore } from "../testing/sampleCore.ts";
import { ago, emptyWorld, makeProject, makeThread, makeWorkspace, type World } from "../testing/sampleWorld.ts";
import { readWindowMode } from "../windowMode.ts";

vi.mock(import("../../ui/index.ts"), async (original) => ({ ...(await original()), askConfirm: vi.fn() }));

const minute = 60_000;
let world: World;
let bridge: FakeBridge;
let app: App;

/**
 * Project "bare" has no threads in any test at first, and "far" lies in another workspace. The
 * catalog has to be loaded before a thread is opened, since the selection looks up projects and
 * harnesses there.
 */
async function start(threads: World["threads"], open: string) {
  world = {
    ...emptyWorld(),
    workspaces: [makeWorkspace("default", "Default"), makeWorkspace("other", "Other")],
    projects: [makeProject("p"), makeProject("bare"), makeProject("far", { workspaceId: "other" })],
    threads,
  };
  bridge = createSampleCore(world);
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage: memoryStorage() });
  await app.load.start();
  const thread = threads.find(({ id }) => id === open)!;
  app.selection.openThread(thread.projectId, open);
}

beforeEach(() => {
  // The reset also drops one-time answers that an earlier test left unused.
  vi.mocked(askConfirm).mockReset().mockResolvedValue(true);
});

/**
 * Looks in the catalog anew on each call, so it shows the state after the last action. For a
 * deleted thread it gives undefined, despite the assertion.
 */
const thread = (id: string) => app.stores.catalog.get().threads.find((one) => one.id === id)!;
const openThread = () => app.stores.selection.get().threadId;
const log = () => app.stores.log.get().lines;
const sent = (channel: string) =>
  bridge.requests.filter((request) => request.channel === channel).map(({ payload }) => payload);

/**
 * The number is an age, so a larger one means an older thread. Outside the parent's family,
 * "newest" at 2 minutes comes before "oldest" at 9; "elsewhere" at 3 belongs to another project
 * and must not be chosen.
 */
const family = () => [
  makeThread("parent", "p", 0),
  makeThread("child", "p", minute, { parentThreadId: "parent" }),
  makeThread("newest", "p", 2 * minute),
  makeThread("oldest", "p", 9 * minute),
  makeThread("elsewhere", "far", 3 * minute),
];

test("archiving the thread above the open one opens the next that stays", async () => {
  await start(family(), "child");
  await app.threads.setArchived(thread("parent"), true);
  // The open child goes along with its parent, so neither may be picked, although both are more
  // recent than "newest".
  expect(openThread()).toBe("newest");
  expect(thread("child").archivedAt).toBeTruthy();
});

test("the last thread of a project isn't opened again once it is archived", async () => {
  await start([makeThread("only", "p"), makeThread("elsewhere", "far")], "only");
  await app.threads.setArchived(thread("only"), true);
  // The other project still has a thread, but archiving doesn't move the person there: project and
  // workspace stay, with no thread open.
  expect(app.stores.selection.get()).toEqual({ workspaceId: "default", projectId: "p", threadId: null });
  await app.load.refresh();
  expect(openThread()).toBeNull();
});

test("a pinned thread is not archived", async () => {
  await start([makeThread("pinned", "p", 0, { pinnedAt: ago(0) })], "pinned");
  await app.threads.setArchived(thread("pinned"), true);
  expect(log()).toEqual(["Unpin the thread before archiving it."]);
  expect(sent("threads:archive")).toEqual([]);
});

test("deleting asks first, takes sub-threads along, and leaves others open", async () => {
  await start(family(), "oldest");
  // Applies to the first question only; the second removal gets the default yes.
  vi.mocked(askConfirm).mockResolvedValueOnce(false);
  await app.threads.remove(thread("parent"));
  expect(sent("threads:delete")).toEqual([]);

  await app.threads.remove(thread("parent"));
  // One request for the parent is enough, as the core deletes the child with it.
  expect(sent("threads:delete")).toEqual([{ id: "parent" }]);
  expect(openThread()).toBe("oldest");
  expect(thread("child")).toBeUndefined();

  await app.threads.remove(thread("oldest"));
  expect(openThread()).toBe("newest");
});

test("deleting the last active thread opens an archived one of the project", async () => {
  await start([makeThread("last", "p"), makeThread("old", "p", minute, { archivedAt: ago(0) })], "last");
  await app.threads.remove(thread("last"));
  // Unlike archiving, deleting may fall back on an archived thread when no active one is left.
  expect(openThread()).toBe("old");
});

test("deleting all archived threads spares those with a sub-thread in use", async () => {
  const archivedAt = ago(0);
  const threads = [
    makeThread("in-use", "p"),
    makeThread("kept", "p", 0, { archivedAt, title: "Kept" }),
    makeThread("restored-fork", "p", 0, { parentThreadId: "kept" }),
    makeThread("archived-fork", "p", 0, { parentThreadId: "kept", archivedAt }),
    makeThread("root", "p", 0, { archivedAt }),
    makeThread("below-root", "p", 0, { parentThreadId: "root", archivedAt }),
    makeThread("elsewhere", "far", 0, { archivedAt }),
  ];
  await start(threads, "below-root");
  await app.threads.removeArchived("p");
  // The three are "archived-fork", "root" and "below-root". "kept" stays because "restored-fork"
  // below it is in use, and "elsewhere" belongs to another project.
  expect(vi.mocked(askConfirm).mock.lastCall![0].title).toBe("Delete 3 archived threads?");
  expect(world.threads.map(({ id }) => id).sort()).toEqual(["elsewhere", "in-use", "kept", "restored-fork"]);
  expect(log()).toEqual(["Kept 1 archived thread with sub-threads that are not archived: Kept"]);
  // The open "below-root" is deleted. Both remaining active threads have the same age, so the test
  // accepts either.
  expect(["in-use", "restored-fork"]).toContain(openThread());
});

test("two clicks on a project without threads make one thread", async () => {
  await start(family(), "parent");
  // Both calls start before the first thread exists; the second has to join the first instead of
  // finding the project empty again.
  await Promise.all([app.selection.focusProject("bare"), app.selection.focusProject("bare")]);
  expect(sent("threads:create")).toHaveLength(1);
  expect(thread(openThread()!)).toMatchObject({ projectId: "bare", title: "New thread" });
});

test("a workspace opens with its first thread, or empty", async () => {
  await start(family(), "parent");
  await app.selection.selectWorkspace("other");
  expect(openThread()).toBe("elsewhere");
  world.workspaces.push(makeWorkspace("new", "New"));
  // The new workspace exists only in the core's world until a refresh brings it into the catalog.
  await app.load.refresh();
  await app.selection.selectWorkspace("new");
  // A further refresh must not fill the empty selection with a thread from elsewhere.
  await app.load.refresh();
  expect(app.stores.selection.get()).toEqual({ workspaceId: "new", projectId: null, threadId: null });
});

test("a new title gives the thread a new label", async () => {
  await start(family(), "parent");
  await app.threads.rename("parent", "Please fix the flaky upload");
  expect(thread("parent").title).toBe("Please fix the flaky upload");
  expect(app.stores.threads.of("parent").label).toBe("Fix Flaky Upload");
});

test("the harness changes until the first prompt", async () => {
  await start(family(), "parent");
  // Switching is refused until the conversation page has loaded, so the test waits for it.
  await vi.waitFor(() => expect(app.stores.conversation.get().phase).toBe("ready"));
  await app.threads.switchHarness("gemini", "gemini-3-pro");
  expect(thread("parent").harnessId).toBe("gemini");
  expect(app.composer.optionsOf("parent").model).toBe("gemini-3-pro");

  // One message by the user is what marks the conversation as started; no other field of it
  // matters to the check.
  app.stores.conversation.set({ messages: [{ role: "user" } as never] });
  await app.threads.switchHarness("codex", "gpt-5.4");
  // The refusal comes before the options are touched, so a refused switch doesn't change the model
  // either.
  expect(thread("parent").harnessId).toBe("gemini");
  expect(log()).toEqual(["Create a new thread to switch harnesses after a conversation has started."]);
});
