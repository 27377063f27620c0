/*
 * Drives the actions controller of a whole app against a faked core. The fake answers from one
 * shared state, `core`, which `set` replaces. Starting and stopping through the bridge call `set`
 * themselves; a test that calls it directly plays an action ending on its own, and the app learns
 * of that only with the next load.
 */
import { beforeEach, expect, test } from "vitest";
import type { ProjectTerminalState } from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { createApp } from "../createApp.ts";
import { createFakeBridge, type FakeBridge, memoryStorage } from "../testing/fakeBridge.ts";
import { readWindowMode } from "../windowMode.ts";

let core: ProjectTerminalState;
let bridge: FakeBridge;
let app: App;
let clock: number;

/** One action of the core that runs, fails or has never run. */
function set(running: boolean, lastExitCode?: number) {
  // Each state gets a time of its own, because a dismissal is remembered by the time of the
  // result. Were the clock to stand still, a new failure would pass for the dismissed one.
  clock += 1000;
  const updatedAt = new Date(clock).toISOString();
  const common = { running, updatedAt, command: "npm test", outputTail: "output", lastExitCode };
  const terminal = { ...common, commandId: "tests", name: "Tests", autoStart: false, stayRunning: false };
  core = { ...common, projectId: "p", commandId: "tests", terminals: [terminal] };
  return core;
}

beforeEach(async () => {
  clock = 0;
  set(false);
  bridge = createFakeBridge({
    projectTerminal: {
      // A copy, so that the app's stores share no objects with the fake core.
      getState: () => structuredClone(core),
      start: () => structuredClone(set(true)),
      stop() {
        set(false, 143);
        return { ok: true };
      },
    },
  });
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage: memoryStorage() });
});

const shown = () => app.stores.projects.of("p").terminals!.terminals[0]!;
const sent = () => bridge.requests.map(({ channel }) => channel.split(":")[1]);

test("a failure that was dismissed stays away through every reload, until the action has run again", async () => {
  set(false, 1);
  await app.load.terminals("p");
  expect(shown().lastExitCode).toBe(1);
  // A double click.
  app.actions.dismissResult("p", "tests");
  // The second call finds no exit code any more and must leave the remembered time alone.
  app.actions.dismissResult("p", "tests");
  await app.load.terminals("p");
  expect(shown().lastExitCode).toBeUndefined();
  expect(app.stores.projects.of("p").terminals!.lastExitCode).toBeUndefined();

  await app.actions.start("p", "tests");
  expect(shown().running).toBe(true);
  // The same exit code at a later time: the dismissed result is from 2000 ms, this one from 4000.
  set(false, 1);
  await app.load.terminals("p");
  expect(shown().lastExitCode).toBe(1);
});

test("a double click starts an action once, and a stopped one shows how it stands", async () => {
  await Promise.all([app.actions.start("p", "tests"), app.actions.start("p", "tests")]);
  expect(sent()).toEqual(["start"]);
  await app.actions.stop("p", "tests");
  // The answer to a stop carries no state, hence the `getState` after it.
  expect(sent()).toEqual(["start", "stop", "getState"]);
  expect(shown()).toMatchObject({ running: false, lastExitCode: 143 });
});

test("a blank id names no action: it must neither start nor stop all of them", async () => {
  await app.actions.start("p", " ");
  await app.actions.stop("p", "");
  expect(sent()).toEqual([]);
  expect(app.stores.log.get().lines).toEqual([
    "Terminal start failed: missing command id.",
    "Terminal stop failed: missing command id.",
  ]);
});
