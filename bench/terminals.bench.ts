// An action that floods its terminal must neither hold up the core nor make it grow.
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import { spawn } from "@lydell/node-pty";
import { SystemTerminals } from "../src/services/project/systemTerminals/systemTerminals.ts";
import { ProjectTerminalManager } from "../src/services/project/terminals/projectTerminalManager.ts";
import { temporaryRepository } from "../src/services/store/testing.ts";
import type { Report } from "./run.ts";

const megabytes = (bytes: number) => bytes / 1024 / 1024;
/**
 * `yes` repeats the line without end and `head` cuts it off at the wanted size, so the command
 * ends by itself. 50e6 is written into it as 50000000.
 */
const flood = (bytes: number) => `yes 'GET http://localhost:3000/some/page answered 200 in 12 ms' | head -c ${bytes}`;

/** The longest time in which the core answered nothing while `work` ran. */
async function longestPause(work: () => Promise<unknown>): Promise<number> {
  // Samples the event loop every millisecond. The histogram counts in nanoseconds, so a `max` of
  // 34,000,000 comes back as 34 ms.
  const delay = monitorEventLoopDelay({ resolution: 1 });
  delay.enable();
  await work();
  delay.disable();
  return delay.max / 1e6;
}

export default async function measure(report: Report): Promise<void> {
  const store = temporaryRepository();
  const path = join(store.userData, "project");
  mkdirSync(path);
  const { id: projectId } = store.repository.createProject({ name: "Flood", path });
  // Holds the resolver of the run in progress; `emit` calls it when the exit event arrives. There
  // is only one such place, so runs must follow one another.
  let exited = () => {};
  let pushes = 0;
  const manager = new ProjectTerminalManager({
    repository: store.repository,
    emit: ({ type }) => {
      pushes++;
      if (type === "exit") exited();
    },
  });
  // Stores the command under the same id each time, then starts it. `exited` is set before
  // `start`, so that even an exit reported at once settles the promise.
  const run = (command: string) => {
    const devCommands = [{ id: "flood", name: "Flood", command }];
    store.repository.setProjectSettings({ projectId, devCommands });
    return new Promise<void>((resolve) => {
      exited = resolve;
      manager.start(projectId, "flood");
    });
  };

  try {
    const bare = performance.now();
    // The same flood without the manager: its output is received and dropped, which leaves the
    // cost of the shell and the pseudo-terminal.
    await new Promise<void>((resolve) => {
      const terminal = spawn("/bin/bash", ["-lc", flood(50e6)], { cwd: path });
      terminal.onData(() => {});
      terminal.onExit(() => resolve());
    });
    const bareMs = performance.now() - bare;

    // A small flood first, so that memory taken once at the start doesn't count as growth.
    // `pushes` goes back to zero for the same reason.
    await run(flood(5e6));
    const before = process.memoryUsage().rss;
    pushes = 0;
    const begin = performance.now();
    const pause = await longestPause(() => run(flood(50e6)));
    const tookMs = performance.now() - begin;
    // Resident memory of this process alone, without the shell. It can be negative when memory was
    // given back meanwhile, and that passes the limit.
    const grown = megabytes(process.memoryUsage().rss - before);

    report({
      name: "50 MB from an action: longest pause of the core",
      value: pause,
      unit: "ms",
      limit: "50 ms",
      ok: pause <= 50,
    });
    report({ name: "memory grown meanwhile", value: grown, unit: "MB", limit: "25 MB", ok: grown <= 25 });
    report({
      name: "time for the 50 MB",
      value: tookMs,
      unit: "ms",
      comparedWith: "for the bare pseudo-terminal",
      baseline: bareMs,
    });
    // Like the time above, this has no `ok` and can't fail the run.
    report({ name: "events sent to the windows", value: pushes, unit: "events" });

    const terminals = new SystemTerminals({ repository: store.repository });
    const listBegin = performance.now();
    const listPause = await longestPause(() => terminals.list());
    const listMs = performance.now() - listBegin;
    report({ name: "looking for the system's terminals", value: listMs, unit: "ms" });
    report({
      name: "longest pause of the core meanwhile",
      value: listPause,
      unit: "ms",
      limit: "50 ms",
      ok: listPause <= 50,
    });
  } finally {
    // The manager works with the repository, so it shuts down before the store is removed.
    await manager.shutdown();
    await store.remove();
  }
}
