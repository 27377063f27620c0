/*
 * Runs the whole app against a core played in memory and checks what loading leaves in the stores,
 * in the storage and in the list of requests. A new world is built before a test; `start` then
 * makes bridge and app from it, so a test that wants other records changes `world` first. Answers
 * can be held back with `later`, which puts a user's action or a second load in the middle of a
 * request. The table at the end calls `repairSelection` directly, without an app.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { Project, Thread } from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { createApp } from "../createApp.ts";
import { repairSelection } from "../state/repairSelection.ts";
import { type FakeBridge, memoryStorage } from "../testing/fakeBridge.ts";
import { createSampleCore } from "../testing/sampleCore.ts";
import {
  ago,
  emptyWorld,
  makeProject,
  makeProjectSettings,
  makeThread,
  makeWorkspace,
} from "../testing/sampleWorld.ts";
import { readWindowMode } from "../windowMode.ts";

const minute = 60_000;
let world: ReturnType<typeof emptyWorld>;
let bridge: FakeBridge;
let app: App;

beforeEach(() => {
  // Promises still settle by themselves, while the app's waits pass when a test moves the clock.
  // `vi.waitFor` moves a faked clock itself as it polls.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  // The numbers are ages, so from new to old the order is b-newest, a-new at one minute, a-pinned
  // at nine. Some tests reach in by position: `threads[0]` is a-new and `threads[2]` is b-newest.
  world = {
    ...emptyWorld(),
    projects: [makeProject("a"), makeProject("b")],
    threads: [
      makeThread("a-new", "a", minute),
      makeThread("a-pinned", "a", 9 * minute, { pinnedAt: ago(0) }),
      makeThread("b-newest", "b"),
    ],
  };
});

afterEach(() => {
  // `start` puts a new app into the shared variable, so this reaches the last one alone; a test
  // that starts twice disposes the first itself.
  app.load.dispose();
  vi.useRealTimers();
});

async function start(stored: Record<string, string> = {}, query = "") {
  const storage = memoryStorage(stored);
  bridge = createSampleCore(world);
  app = createApp({ mode: readWindowMode(query), api: bridge.api, storage });
  await app.load.start();
  return storage;
}

const asked = (channel: string) => bridge.requests.filter((request) => request.channel === channel);
const selection = () => app.stores.selection.get();

/** Answers only when told to. */
function later<Answer>() {
  // One promise serves all calls of the handler, so a single answer settles every request that
  // waits for it.
  const { promise, resolve } = Promise.withResolvers<Answer>();
  return { handler: () => promise, answer: resolve };
}

test("a window starts where the last one left off, and activates that project alone", async () => {
  // Pinning doesn't count here: a-new, one minute old, is taken before the older a-pinned. The
  // stored label of `gone` is dropped because loading keeps marks for listed threads only.
  await start({ "vantorel.selectedProject": "a", "vantorel.threadLabels": '{"a-new":"Told by an agent","gone":"x"}' });
  expect(selection()).toEqual({ workspaceId: "default", projectId: "a", threadId: "a-new" });
  expect(asked("projectTerminal:setActiveProject").map(({ payload }) => payload)).toEqual([{ projectId: "a" }]);
  expect(app.stores.threads.of("a-new").label).toBe("Told by an agent");
  expect(app.stores.threads.get()).not.toHaveProperty("gone");
});

test("what came with the page is shown at once and not asked for", async () => {
  world.threads[0]!.runState = "running";
  bridge = createSampleCore(world);
  const storage = memoryStorage({ "vantorel.selectedProject": "a" });
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage });
  // The page's lists are taken before `start` first waits, so the next lines can look at the
  // stores without awaiting anything.
  void app.load.start(world);
  expect(selection().threadId).toBe("a-new");
  expect(app.stores.threads.of("a-new").runStatus).toBe("running");
  // Passes the 50 ms left to the first frame, after which the remaining requests go out.
  await vi.runAllTimersAsync();
  expect(["workspaces:list", "projects:list", "threads:list"].flatMap(asked)).toEqual([]);
  expect(asked("installer:doctor")).toHaveLength(1);
});

test("the main window alone writes what is kept over restarts", async () => {
  const storage = await start();
  app.selection.openThread("a", "a-new");
  app.stores.projects.patch("b", { open: false });
  vi.advanceTimersByTime(1000);
  expect(storage.getItem("vantorel.selectedProject")).toBe("a");
  expect(storage.getItem("vantorel.openProjects")).toBe('{"b":false}');
  app.load.dispose();

  const untouched = await start({ "vantorel.selectedProject": "a" }, "?codeWindow=1&codeProjectId=b");
  // Gives this window the same time to write, so the old value below shows that a code window
  // leaves the storage alone.
  vi.advanceTimersByTime(1000);
  expect(selection().projectId).toBe("b");
  expect(untouched.getItem("vantorel.selectedProject")).toBe("a");
  expect(asked("projectTerminal:setActiveProject")).toEqual([]);
});

test("a thread made while the lists were on their way stays open", async () => {
  await start();
  const lists = later<Thread[]>();
  bridge.answer({ threads: { list: lists.handler } });
  const loading = app.load.refresh();
  const made = await app.threads.create("b", "Made meanwhile");
  // The answer leaves the new thread out, as a list read before it was made would.
  lists.answer(world.threads.filter((thread) => thread.id !== made!.id).map((thread) => ({ ...thread })));
  await loading;
  expect(selection().threadId).toBe(made!.id);
  expect(app.stores.catalog.get().threads.map(({ title }) => title)).toContain("Made meanwhile");
});

test("loads asked for during a load share one that follows it, and so see what changed", async () => {
  await start();
  const first = later<Project[]>();
  bridge.answer({ projects: { list: first.handler } });
  const before = asked("projects:list").length;
  // The first call starts a load; the second and third get one common load after it. The held
  // promise went to the first request, so the handler set below serves the second load alone:
  // first `a`, then `late`, two requests for three calls.
  const calls = [app.load.refresh(), app.load.refresh(), app.load.refresh()];
  bridge.answer({ projects: { list: () => [makeProject("late")] } });
  first.answer([makeProject("a")]);
  await calls[0];
  expect(app.stores.catalog.get().projects.map(({ id }) => id)).toEqual(["a"]);
  await Promise.all(calls);
  expect(app.stores.catalog.get().projects.map(({ id }) => id)).toEqual(["late"]);
  expect(asked("projects:list").length - before).toBe(2);
});

test("a failed start says so once and leaves an empty window", async () => {
  bridge = createSampleCore(world);
  bridge.answer({ threads: { list: () => Promise.reject(new Error("The store is busy")) } });
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage: memoryStorage() });
  // The failure ends in the log and not in a rejection: `start` resolves, and its many requests
  // still leave one line.
  await app.load.start();
  expect(app.stores.log.get().lines).toEqual(["Init failed: Error: The store is busy"]);
  expect(selection().threadId).toBeNull();
});

test("run states come from the core, at once and with every event", async () => {
  // Set before `start`, so the states arrive with the list. `awaiting_input` counts as a run under
  // way, hence `running` with the second mark true.
  world.threads[0]!.runState = "running";
  world.threads[2]!.runState = "awaiting_input";
  await start();
  const marks = (id: string) => {
    const { runStatus, awaitingInput } = app.stores.threads.of(id);
    return [runStatus, awaitingInput];
  };
  expect([marks("a-new"), marks("b-newest"), marks("a-pinned")]).toEqual([
    ["running", false],
    ["running", true],
    ["idle", false],
  ]);
  const event = { threadId: "b-newest", type: "progress", payload: "", ts: ago(0) };
  bridge.push("sessions", "onEvent", { ...event, data: { category: "turn", runState: "idle" } });
  expect(marks("b-newest")).toEqual(["idle", false]);
});

test("an event of a thread that nobody knows here brings the lists up to date, once", async () => {
  await start();
  const before = asked("threads:list").length;
  world.threads.push(makeThread("from-a-phone", "a"));
  // Four events, two loads: the first of `from-a-phone` brings the thread in, and the second finds
  // it known. The first of `deleted` loads in vain, and the second must not try again, or a stream
  // of such events would keep loading.
  for (const threadId of ["from-a-phone", "from-a-phone", "deleted", "deleted"]) {
    bridge.push("sessions", "onEvent", { threadId, type: "progress", payload: "", ts: ago(0) });
    await vi.waitFor(() => expect(app.stores.catalog.get().threads.some(({ id }) => id === "from-a-phone")).toBe(true));
  }
  expect(asked("threads:list").length - before).toBe(2);
  world.threads[0]!.title = "Renamed on a phone";
  bridge.push("threads", "onChanged", null);
  await vi.waitFor(() =>
    expect(app.stores.catalog.get().threads.map(({ title }) => title)).toContain("Renamed on a phone"),
  );
});

test("output of the open project is asked for every 120 ms at most, an end at once", async () => {
  await start({ "vantorel.selectedProject": "a" });
  // Lets the background loading of terminals finish, so that its requests are part of `before` and
  // not of the count.
  await vi.runAllTimersAsync();
  const before = asked("projectTerminal:getState").length;
  const count = () => asked("projectTerminal:getState").length - before;
  const push = (projectId: string, type: string, payload = "") =>
    bridge.push("projectTerminal", "onEvent", { projectId, type, payload, ts: ago(0) });
  // Twenty outputs of the open project fall into one wait and give one request. The output of b,
  // which isn't open, adds none, yet its page address is stored.
  for (let event = 0; event < 20; event++) push("a", "stdout");
  push("b", "stdout");
  push("b", "preview_url_detected", "http://localhost:3000/");
  expect(count()).toBe(0);
  await vi.advanceTimersByTimeAsync(120);
  expect(count()).toBe(1);
  // The first exit asks at once, which takes the count from 1 to 2. The other two come while that
  // request is under way and share one more after it, which makes 3.
  push("b", "exit");
  push("b", "exit");
  push("b", "exit");
  expect(count()).toBe(2);
  await vi.advanceTimersByTimeAsync(0);
  expect(count()).toBe(3);
  expect(app.stores.projects.of("b").previewUrl).toBe("http://localhost:3000/");
});

test("only the project that is still open takes the web-link window along", async () => {
  for (const id of ["a", "b"]) {
    const webLinks = [{ id: "docs", name: `Docs of ${id}`, url: "docs.example.com" }];
    world.projectSettings[id] = makeProjectSettings(id, { webLinks });
  }
  await start({ "vantorel.selectedProject": "a" });
  const state = later<{ open: boolean; url: string }>();
  bridge.answer({ projects: { getWebLinkState: state.handler } });
  app.selection.openThread("b", "b-newest");
  // The request for b has to be out before the switch back, so that its answer finds a open again.
  await vi.waitFor(() => expect(asked("projects:getWebLinkState").length).toBe(2));
  app.selection.openThread("a", "a-new");
  state.answer({ open: true, url: "https://docs.example.com/" });
  await vi.waitFor(() => expect(asked("projects:openWebLink")).not.toEqual([]));
  await vi.advanceTimersByTimeAsync(100);
  expect(asked("projects:openWebLink").map(({ payload }) => payload)).toEqual([
    { url: "docs.example.com", name: "Docs of a", projectName: "a", focus: false },
  ]);
});

describe("the selection after the lists have changed", () => {
  const workspaces = [makeWorkspace("home", "Home"), makeWorkspace("work", "Work"), makeWorkspace("empty", "Empty")];
  const projects = [
    makeProject("one", { workspaceId: "home" }),
    makeProject("two", { workspaceId: "home" }),
    makeProject("bare", { workspaceId: "work" }),
    makeProject("put-away", { workspaceId: "home", archivedAt: ago(0) }),
  ];
  // By age alone `two-archived` and `hidden` would win, but one is archived and the other belongs
  // to an archived project. That leaves `two-new` at one minute, before `one-new` at three and the
  // pinned `one-old` at five.
  const threads = [
    makeThread("one-old", "one", 5 * minute, { pinnedAt: ago(0) }),
    makeThread("one-new", "one", 3 * minute),
    makeThread("two-archived", "two", 0, { archivedAt: ago(0) }),
    makeThread("two-new", "two", minute),
    makeThread("hidden", "put-away"),
  ];
  // A name, the selection before and the one expected, both as workspace, project and thread.
  // `null` means that nothing was open there, which differs from an id that has gone: `empty` with
  // the project `gone` moves to another workspace, while `empty` with `null` stays.
  const cases: [
    string,
    [string | null, string | null, string | null],
    [string | null, string | null, string | null],
  ][] = [
    ["nothing was open: the newest thread", [null, null, null], ["home", "two", "two-new"]],
    ["all of it is there: it stays", ["home", "two", "one-old"], ["home", "two", "one-old"]],
    ["an open archived thread stays", ["home", "two", "two-archived"], ["home", "two", "two-archived"]],
    [
      "the thread is gone: the newest of its project, none archived",
      ["home", "two", "gone"],
      ["home", "two", "two-new"],
    ],
    ["the thread is gone and was the last one: none", ["work", "bare", "gone"], ["work", "bare", null]],
    ["the project is archived: another one", ["home", "put-away", "hidden"], ["home", "two", "two-new"]],
    ["the project is gone, and with it all of its workspace", ["empty", "gone", null], ["home", "two", "two-new"]],
    ["the workspace was left empty: it stays so", ["empty", null, null], ["empty", null, null]],
    ["the workspace is gone", ["gone", "gone", "gone"], ["home", "two", "two-new"]],
  ];
  test.each(cases)("%s", (_, [workspaceId, projectId, threadId], expected) => {
    const repaired = repairSelection({ workspaces, projects, threads }, { workspaceId, projectId, threadId });
    expect([repaired.workspaceId, repaired.projectId, repaired.threadId]).toEqual(expected);
  });
});
