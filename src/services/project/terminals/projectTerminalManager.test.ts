/*
 * Runs real shell commands through `ProjectTerminalManager` and checks what it reports, what it
 * stores and which processes it leaves alive. Each test starts with a temporary repository, a new
 * manager and an empty event list that the manager's `emit` fills. Output and exits come from
 * other processes at their own pace, so tests poll with `until` before they compare. Checks
 * without `until` are deliberate too: they require that the effect is there as soon as the call
 * returns.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DevCommand, Project, ProjectTerminalEvent } from "../../../shared/records/index.ts";
import { type TemporaryRepository, temporaryRepository } from "../../store/testing.ts";
import { ProjectTerminalManager } from "./projectTerminalManager.ts";

let store: TemporaryRepository;
let manager: ProjectTerminalManager;
let events: ProjectTerminalEvent[];
const projectsWithAgent = new Set<string>();

beforeEach(() => {
  store = temporaryRepository();
  events = [];
  // Ended in the middle of it, a developer's own login profile may leave its locks behind.
  vi.stubEnv("HOME", store.userData);
  projectsWithAgent.clear();
  manager = new ProjectTerminalManager({
    repository: store.repository,
    // Asked through a callback, so a test can change the answer while the manager is running.
    hasActiveAgentSessionInProject: (id) => projectsWithAgent.has(id),
    emit: (event) => events.push(event),
  });
});

afterEach(async () => {
  vi.unstubAllEnvs();
  // The manager goes first: its actions run in folders below the store's own, which the next step
  // removes.
  await manager.shutdown();
  await store.remove();
});

type Action = Partial<DevCommand> & { id: string; command: string };

/**
 * Makes a real folder as well as the record, because actions run in it. A name can be used once
 * per test, or `mkdirSync` throws.
 */
function project(name: string, actions: Action[], more = {}): Project {
  const path = join(store.userData, name);
  mkdirSync(path);
  const created = store.repository.createProject({ name, path });
  setActions(created.id, actions, more);
  return created;
}

function setActions(projectId: string, actions: Action[], more = {}) {
  // The defaults stand before the spread, so an action may override them: `{ id: "a", name:
  // "Print" }` keeps "Print", while one without a name is called "a".
  const devCommands = actions.map((action) => ({ name: action.id, autoStart: false, ...action }));
  store.repository.setProjectSettings({ projectId, devCommands, ...more });
}

const action = (projectId: string, id: string) =>
  manager.getState(projectId).terminals.find(({ commandId }) => commandId === id)!;
const payloads = (...types: string[]) => events.filter(({ type }) => types.includes(type)).map((e) => e.payload);
/**
 * Signal 0 delivers nothing and only asks whether the process exists; `kill` throws when it
 * doesn't. A process that has ended but hasn't been reaped by its parent still counts as alive.
 */
const isAlive = (pid: number) => {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
};
/**
 * Tries again for as long as the check throws, then returns its value. A check that merely returns
 * false passes at once, so conditions need an `expect` or an expression that throws, such as
 * indexing a failed match.
 */
const until = <T>(check: () => T) => vi.waitFor(check, { timeout: 8_000, interval: 20 });
const runs = (projectId: string) =>
  manager
    .getState(projectId)
    .terminals.filter(({ running }) => running)
    .map(({ commandId }) => commandId);

test("runs an action in its project with the project's variables, and reports its output and end", async () => {
  // The project's settings define only GREETING and TERM. In the expected `hi 1` followed by the
  // id, the 1 is FORCE_COLOR and the rest is TAMSEL_PROJECT_ID.
  const command = `printf '\\033[31mred\\033[0m %s %s\\n' "$GREETING" "$FORCE_COLOR$TAMSEL_PROJECT_ID"; pwd; exit 3`;
  const { id, path } = project("one", [{ id: "a", name: "Print", command }], {
    envVars: { GREETING: "hi", TERM: "x" },
  });

  const started = manager.start(id, "a");
  expect(started.running).toBe(true);
  expect(started.pid).toBeGreaterThan(0);
  await until(() => expect(payloads("exit")).toEqual(["Exited Print with code 3"]));

  const state = manager.getState(id);
  expect(state).toMatchObject({ running: false, commandId: "a", lastExitCode: 3 });
  expect(state.pid).toBeUndefined();
  // The stored tail is raw: it keeps the colour sequences and the `\r\n` that the pseudo-terminal
  // makes of each line break. The events carry the readable form.
  expect(state.outputTail).toBe(`\x1b[31mred\x1b[0m hi 1${id}\r\n${path}\r\n`);
  expect(payloads("stdout").join("\n")).toBe(`red hi 1${id}\n${path}`);
  expect(events[0]).toMatchObject({ type: "status", payload: "Started: Print", data: { commandId: "a", command } });
  expect(events[0]?.data?.envHash).toMatch(/^[0-9a-f]{40}$/);
});

test("keeps the end of a long output, and sends only that", async () => {
  // This prints well over a million characters, about a hundred times what is kept.
  const { id } = project("long", [{ id: "a", command: "seq 1 200000" }]);
  manager.start(id);
  await until(() => expect(payloads("exit")).toHaveLength(1));
  const { outputTail } = manager.getState(id);
  expect(outputTail).toHaveLength(12_000);
  expect(outputTail.endsWith("199999\r\n200000\r\n")).toBe(true);
  expect(Math.max(...payloads("stdout").map((text) => text.length))).toBeLessThanOrEqual(12_000);
});

test("types into an action and resizes it; an unknown id means the only one that runs", async () => {
  const { id } = project("input", [{ id: "a", command: "echo ready; read x; stty size; echo got $x; sleep 60" }]);
  expect(manager.write(id, "a", "early")).toEqual({ ok: false });
  manager.start(id, "a");
  await until(() => expect(action(id, "a").outputTail).toContain("ready"));
  // The id is trimmed and the sizes become whole numbers of at least 1: 100.9 columns turn into
  // 100 and 0.5 rows into 1, which `stty size` prints below as `1 100`.
  expect(manager.resize(id, " a ", 100.9, 0.5)).toEqual({ ok: true });
  expect(manager.resize(id, "a", Number.NaN, 20)).toEqual({ ok: false });
  expect(manager.write(id, "a", "")).toEqual({ ok: false });
  // The carriage return is what the Enter key sends; the terminal turns it into the line break
  // that ends `read`.
  expect(manager.write(id, "other", "words\r")).toEqual({ ok: true });
  await until(() => expect(action(id, "a").outputTail).toContain("1 100\r\ngot words"));
});

test("a long paste into an action that is busy leaves the core free, and arrives whole", async () => {
  // Raw mode lifts the terminal's limit on the length of a line, and the sleep leaves the input
  // unread for half a second. `head` waits for all 60,000 bytes, so a single lost one would keep
  // the count from being printed.
  const count = `stty raw -echo; echo ready; sleep 0.5; head -c 60000 | wc -c`;
  const { id } = project("one", [{ id: "a", command: count }]);
  manager.start(id, "a");
  await until(() => expect(payloads("stdout").join()).toContain("ready"));
  const before = performance.now();
  manager.write(id, "a", "x".repeat(60_000));
  // The program is still asleep at this point, so a write that waited for its reader would take
  // far longer than this.
  expect(performance.now() - before).toBeLessThan(100);
  await until(() => expect(payloads("stdout").join()).toContain("60000"));
});

test("a restart belongs to the new process: the old one's last words and its end count for nothing", async () => {
  // On TERM the old process lingers for 0.3 seconds, prints an address and exits with code 7,
  // which gives it something to report after its successor has started.
  const command = `echo up $$; trap 'sleep 0.3; echo late http://localhost:1111/; exit 7' TERM; while :; do sleep 0.05; done`;
  const { id } = project("restart", [{ id: "a", command }]);
  manager.start(id, "a");
  await until(() => expect(action(id, "a").outputTail).toContain("up"));
  const old = action(id, "a").pid!;

  manager.start(id, "a");
  expect(payloads("status")).toEqual(["Started: a", "Stopped: a", "Started: a"]);
  // Only when the old process is gone has it said its last words; checking for `late` any sooner
  // would prove nothing.
  await until(() => expect(isAlive(old)).toBe(false));
  await until(() => expect(action(id, "a").outputTail).toContain("up"));
  expect(action(id, "a")).toMatchObject({ running: true });
  expect(action(id, "a").outputTail).not.toContain("late");
  expect(payloads("exit", "preview_url_detected")).toEqual([]);

  // After a plain stop they do count.
  expect(manager.stop(id, "a")).toEqual({ ok: true });
  await until(() => expect(payloads("exit")).toEqual(["Exited a with code 7"]));
  expect(action(id, "a").outputTail).toContain("late");
  expect(payloads("preview_url_detected")).toEqual(["http://localhost:1111/"]);
  expect(manager.stop(id, "a")).toEqual({ ok: false });
});

test("a restarted server finds its port free, although the old one takes its time to close", async () => {
  // Port 0 lets the system choose on the first run; the second is given that same port through the
  // settings. The old server holds it for 1.2 seconds after SIGTERM, so a successor that listened
  // too soon would fail.
  const server = `
    const server = require("node:http").createServer().listen(Number(process.env.PORT ?? 0), "127.0.0.1", () => console.log("port " + server.address().port));
    process.on("SIGTERM", () => setTimeout(() => process.exit(), 1200));`;
  const { id, path } = project("server", [{ id: "a", command: `"${process.execPath}" server.cjs` }]);
  writeFileSync(join(path, "server.cjs"), server);
  manager.start(id);
  const port = () => until(() => action(id, "a").outputTail.match(/port (\d+)/)![1]!);
  const PORT = await port();
  store.repository.setProjectSettings({ projectId: id, envVars: { PORT } });
  manager.start(id);
  expect(await port()).toBe(PORT);
});

test("an action stopped in the moment of its start ends too", async () => {
  const ids = Array.from({ length: 10 }, (_, index) => `a${index}`);
  const { id } = project(
    "hasty",
    ids.map((name) => ({ id: name, command: "sleep 60" })),
  );
  // Start and stop follow each other without a pause, ten times over, since the outcome may depend
  // on timing. The pid is read in between because the state drops it once an action has ended.
  const pids = ids.map((name) => {
    manager.start(id, name);
    const { pid } = action(id, name);
    manager.stop(id, name);
    return pid!;
  });
  await until(() => expect(pids.filter(isAlive)).toEqual([]));
});

test("at the end nothing is left running, not even what refuses to go", async () => {
  const { id } = project("stubborn", [{ id: "a", command: "trap '' TERM HUP; echo up; while :; do sleep 0.1; done" }]);
  const { pid } = manager.start(id);
  // `up` is printed after the trap is set, so from here on the process is known to ignore TERM and
  // HUP.
  await until(() => expect(action(id, "a").outputTail).toContain("up"));
  await manager.shutdown();
  // There is no polling here: `shutdown` may resolve only after the process is gone.
  expect(isAlive(pid!)).toBe(false);
});

test("stores and announces the preview address, first as guessed, then as printed", async () => {
  const { id } = project("preview", [
    { id: "a", command: "printf 'vite on http://localhost:51'; printf '73/'; sleep 60" },
  ]);
  manager.start(id, "a");
  const stored = () => store.repository.getProjectSettings(id).lastDetectedPreviewUrl;
  // The guess must be stored by the time `start` returns, before the program has printed anything.
  expect(stored()).toBe("http://127.0.0.1:5173");
  // The address is printed in two pieces without a line break, so it is read only after a quiet
  // spell. Taking the first piece alone would have announced port 51.
  await until(() => expect(stored()).toBe("http://localhost:5173/"));
  expect(events.filter(({ type }) => type === "preview_url_detected").map((e) => [e.payload, e.data?.source])).toEqual([
    ["http://127.0.0.1:5173", "command_fallback"],
    ["http://localhost:5173/", "output"],
  ]);
});

test("switching projects ends what need not stay and starts what belongs to the new one", async () => {
  const sleep = { command: "sleep 60" };
  const one = project("one", [
    { id: "stays", stayRunning: true, ...sleep },
    { id: "goes", ...sleep },
  ]);
  // Both switches are needed for an automatic start, this one on the project and `autoStart` on
  // the action; `manual` lacks the second.
  const auto = { autoStartDevTerminal: true };
  const two = project(
    "two",
    [
      { id: "auto", autoStart: true, ...sleep },
      { id: "manual", ...sleep },
    ],
    auto,
  );
  const three = project("three", [{ id: "auto", autoStart: true, ...sleep }], auto);

  manager.setActiveProject(one.id);
  manager.start(one.id);
  // While an agent works in a project, leaving it ends nothing, not even the action without
  // `stayRunning`.
  projectsWithAgent.add(one.id);
  manager.setActiveProject(three.id);
  // Project three is left again at once, before its automatic start has happened, so its action
  // must not run later either.
  manager.setActiveProject(two.id);
  expect(runs(one.id)).toEqual(["stays", "goes"]);
  await until(() => expect(runs(two.id)).toEqual(["auto"]));
  expect(runs(three.id)).toEqual([]);

  projectsWithAgent.clear();
  manager.setActiveProject(one.id);
  expect(runs(two.id)).toEqual([]);
  // With no active project the same rule holds: only `stays` outlives the switch.
  manager.setActiveProject(null);
  expect(runs(one.id)).toEqual(["stays"]);
});

test("an action that left the settings ends", async () => {
  const { id } = project("removed", [
    { id: "a", command: "sleep 60" },
    { id: "b", command: "sleep 60" },
  ]);
  const { pid } = manager.start(id, "a");
  setActions(id, [{ id: "b", command: "sleep 60" }]);
  // Changing the stored settings ends nothing by itself; this call compares and ends.
  manager.endRemovedActions(id);
  await until(() => expect(payloads("exit")).toHaveLength(1));
  expect(isAlive(pid!)).toBe(false);
  expect(manager.getState(id).terminals.map(({ commandId }) => commandId)).toEqual(["b"]);
});

test("a deleted project's actions end in silence, and the next project opens as usual", async () => {
  // The shell puts a loop in the background and prints its pid, so the test can see that a process
  // started by the action ends along with it.
  const endless = "(while :; do echo http://localhost:1/; sleep 0.01; done) & echo child $!; wait";
  const slow = "trap 'sleep 0.2; exit' TERM; echo up; while :; do sleep 0.05; done";
  const gone = project("gone", [
    { id: "a", command: endless },
    { id: "slow", command: slow },
  ]);
  const next = project("next", [{ id: "b", command: "sleep 60", autoStart: true }], { autoStartDevTerminal: true });
  manager.setActiveProject(gone.id);
  manager.start(gone.id);
  const child = await until(() => Number(action(gone.id, "a").outputTail.match(/child (\d+)/)![1]));
  await until(() => expect(action(gone.id, "slow").outputTail).toContain("up"));
  const { pid } = action(gone.id, "slow");

  // This one is still busy with its 0.2 second trap when the project is disposed of, so its exit
  // comes after the deletion.
  manager.stop(gone.id, "slow");
  manager.disposeProject(gone.id);
  store.repository.deleteProject(gone.id);
  // Events from before the deletion are allowed; from here on, one from the deleted project fails
  // the test.
  events.length = 0;
  manager.setActiveProject(next.id);
  await until(() => expect([child, pid!].map(isAlive)).toEqual([false, false]));
  await until(() => expect(runs(next.id)).toEqual(["b"]));
  expect(events.filter(({ projectId }) => projectId === gone.id)).toEqual([]);
});

test("a project deleted behind the manager's back does no harm to the core", async () => {
  // The address is printed after 0.2 seconds, when the project's record is already gone. The exit
  // is still reported, but the address isn't.
  const gone = project("gone", [{ id: "a", command: "sleep 0.2; echo http://localhost:1/" }]);
  const next = project("next", []);
  manager.setActiveProject(gone.id);
  manager.start(gone.id);
  store.repository.deleteProject(gone.id);
  expect(manager.setActiveProject(next.id)).toEqual({ ok: true });
  await until(() => expect(payloads("exit")).toEqual(["Exited a with code 0"]));
  expect(payloads("preview_url_detected")).toEqual([]);
  expect(() => manager.getState(gone.id)).toThrow("Project not found");
});

test("says what is wrong when an action can't start", async () => {
  const { id } = project("wrong", [{ id: "a", command: "sleep 60" }]);
  const empty = project("empty", []);
  // An unknown id starts the project's only action, while a project without actions throws.
  expect(manager.start(id, "unknown").terminals[0]?.running).toBe(true);
  expect(() => manager.start(empty.id, "x")).toThrow("Action not found: x");
  expect(() => manager.start("nowhere")).toThrow("Project not found");
  store.repository.updateProject({ id, path: "/nowhere/at/all" });
  expect(() => manager.start(id)).toThrow("The project folder /nowhere/at/all does not exist.");
});
