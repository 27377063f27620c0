/*
 * Drives the session manager against a shell script on a real pseudo-terminal, so timing, signals
 * and output are the system's own. Each test starts its own world, whose gemini harness is
 * overridden to run the script, and a prompt typed as a line picks what the script does. Script
 * and manager run side by side, so the tests wait for output or events before they go on.
 */
import { spawnSync } from "node:child_process";
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { startSessions } from "../../../test/support/sessions.ts";

/**
 * Echo is off so that a typed prompt does not come back as output. `pause` goes raw before it
 * prints Busy, because a terminal in line mode holds only a few thousand characters of one line.
 */
const PROGRAM = `#!/bin/sh
stty -echo
echo "Ready: $*, $TERM, $(stty size)"
while read -r line; do
  case "$line" in
    quit) exit 3 ;;
    slow) echo one; sleep 0.4; echo two ;;
    child) sleep 30 & echo "child $!" ;;
    pause) stty raw; echo Busy; sleep 0.6; echo "Took $(head -c 100001 | wc -c)" ;;
    *) printf '\\033[31mYou said [%s]\\033[0m\\n' "$line" ;;
  esac
done
`;

const onUnix = test.skipIf(process.platform === "win32");

async function startTerminals() {
  const world = await startSessions(["Fine"]);
  const program = join(world.home.path, "gemini.sh");
  writeFileSync(program, PROGRAM);
  chmodSync(program, 0o755);
  world.repository.setSettings({ harnessSettings: { gemini: { binaryOverride: program } } });
  await world.restart(200);
  /** The terminal joins lines as it likes. */
  const printed = async (pattern: RegExp) => {
    // `pattern` must have no `g` flag: `test` would move its `lastIndex`, and `exec` would then
    // search from there.
    const event = await world.heard(({ type, payload }) => type === "stdout" && pattern.test(payload));
    return pattern.exec(event.payload)!;
  };
  return { ...world, printed, program, thread: world.newThread({ harnessId: "gemini" }) };
}

onUnix("a terminal program gets prompts, is idle after a silence, and is busy while it writes", async () => {
  const world = await startTerminals();
  const { manager, printed, heard, events, thread, idle, repository, program } = world;
  expect(await manager.sendInput(thread.id, " Hi  there ")).toBe(true);
  // `stty size` gives rows first, so 120 columns by 40 rows reads as 40 120.
  await printed(/^Ready: --model gemini-2.5-pro, xterm-256color, 40 120$/m);
  // The prompt is typed as given; the script's `read` strips the outer blanks and keeps the two
  // inside.
  await printed(/^You said \[Hi {2}there\]$/m);
  expect(manager.getRunState(thread.id)).toBe("running");
  await idle(thread.id);
  expect(events[0]?.payload).toBe(`Session started (${program}) on ${process.platform}`);
  expect(repository.listMessages({ threadId: thread.id }).events.at(-1)).toMatchObject({ role: "assistant" });

  await manager.sendInput(thread.id, "slow");
  await printed(/^two$/m);
  // `two` comes after 0.4 seconds of silence; text that follows a prompt begins the work anew,
  // even where the thread had turned idle.
  expect(manager.getRunState(thread.id)).toBe("running");
  expect(manager.resize(thread.id, 100, 30)).toBe(true);

  await manager.sendInput(thread.id, "quit");
  await heard("Process exited with code 3");
  expect(manager.getRunState(thread.id)).toBe("idle");
  expect(repository.getThread(thread.id)?.status).toBe("exited");
  expect(manager.resize(thread.id, 1, 1)).toBe(false);
});

onUnix("a long prompt waits for a program that is busy, and holds nothing else up", async () => {
  const { manager, printed, thread } = await startTerminals();
  await manager.sendInput(thread.id, "pause");
  await printed(/^Busy$/m);
  await manager.sendInput(thread.id, "x".repeat(100_000));
  const before = performance.now();
  await new Promise((resolve) => setTimeout(resolve, 20));
  // A write that blocked until the program reads again, after 0.6 seconds, would hold the 20 ms
  // timer back beyond this limit.
  expect(performance.now() - before).toBeLessThan(300);
  // The 100,000 characters and the newline that `prompt` appends.
  await printed(/^Took 100001$/m);
});

onUnix("a stopped program takes its children along, and its late end leaves the next one alone", async () => {
  const { manager, printed, heard, thread, repository, errors } = await startTerminals();
  await manager.sendInput(thread.id, "child");
  const pid = Number((await printed(/^child (\d+)$/m))[1]);
  const first = repository.getSession(thread.id)?.ptyPid;
  expect(manager.stop(thread.id)).toBe(true);
  expect(manager.getRunState(thread.id)).toBe("idle");
  expect(await manager.sendInput(thread.id, "Hello")).toBe(true);
  await heard("Process exited");
  await printed(/^You said \[Hello\]$/m);
  expect(repository.getThread(thread.id)?.status).toBe("running");
  expect(repository.getSession(thread.id)?.ptyPid).not.toBe(first);
  // The child sleeps for 30 seconds, so an end this early comes from the stop.
  await expect.poll(() => isAlive(pid)).toBe(false);

  manager.disposeThreads([thread.id]);
  repository.deleteThread(thread.id);
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(errors).toEqual([]);
});

onUnix("a thread that gets another harness gets another agent", async () => {
  const { manager, repository, ask, newThread, printed, log } = await startTerminals();
  const { id } = newThread();
  await ask(id, "Hi");
  repository.updateThread({ id, harnessId: "gemini" });
  await manager.sendInput(id, "Hello");
  await printed(/^You said \[Hello\]$/m);
  expect(log(id).slice(0, 3)).toEqual(["user: Hi", "assistant: Fine", expect.stringContaining("Session started")]);
  expect(await manager.compactThread(id)).toBe(false);
  expect(await manager.reviewThread(id)).toBe(false);
  expect(await manager.steerInput(id, "x")).toBe(false);
});

onUnix("a program that is missing is named", async () => {
  const { manager, repository, thread, printed, home } = await startTerminals();
  await manager.sendInput(thread.id, "Hello");
  await printed(/^You said \[Hello\]$/m);
  const missing = join(home.path, "nothing");
  repository.setSettings({ harnessSettings: { opencode: { binaryOverride: missing } } });
  repository.updateThread({ id: thread.id, harnessId: "opencode" });
  // While the thread is at work, `sendInput` would keep the old program or leave the start to the
  // queued run, whose failure is reported in the conversation instead of rejecting.
  await expect.poll(() => manager.getRunState(thread.id)).toBe("idle");
  await expect(manager.sendInput(thread.id, "Hello")).rejects.toThrow(
    `Failed to start opencode session with "${missing}". Check the configured binary override: ${missing} ${missing} was not found (code=ENOENT)`,
  );
});

/** A dead process may stay in the list until somebody takes note of it. */
function isAlive(pid: number): boolean {
  const { stdout } = spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" });
  // A zombie's state starts with Z, and a pid that is gone prints nothing; both count as dead.
  return /^[^Z\s]/.test(stdout);
}
