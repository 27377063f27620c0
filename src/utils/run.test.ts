/*
 * Runs real child processes to check how output, exit codes, failures and time limits come back.
 * The last group starts a second Node process that plays the core, because what happens at its end
 * can't be watched from inside it.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { createCommandRunner, run } from "./run.ts";

const node = process.execPath;
const runner = createCommandRunner();

/**
 * Reads /proc, so it can find a living process on Linux only; a failed read counts as dead.
 */
const isAlive = (pid: number) => {
  try {
    // A killed process stays in the table until somebody collects it.
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return false;
  }
};

describe("command runner", () => {
  it.each([
    [
      "output without its margins",
      "console.log('  1.2.3 '); console.error(' hm ')",
      { code: 0, stdout: "1.2.3", stderr: "hm" },
    ],
    ["an exit code", "process.exit(7)", { code: 7, stdout: "", stderr: "" }],
    ["1 for a killed program", "process.kill(process.pid, 'SIGKILL')", { code: 1, stdout: "", stderr: "" }],
    [
      "characters that arrive in two pieces",
      "const b = Buffer.from('日本'); process.stdout.write(b.subarray(0, 4)); setTimeout(() => process.stdout.write(b.subarray(4)), 50)",
      { code: 0, stdout: "日本", stderr: "" },
    ],
  ])("gives %s", async (_, script, expected) => {
    // The two characters take three bytes each. The cut after byte 4 falls inside the second,
    // whose first byte has to be held back until the rest arrives.
    expect(await runner.run(node, ["-e", script])).toEqual(expected);
  });

  it("tells why a program could not start, to the caller and to the stream", async () => {
    const pieces: string[] = [];
    const missing = await runner.stream("no-such-program", [], { onData: (text) => pieces.push(text) });
    expect(missing).toEqual({ code: 1, stdout: "", stderr: "spawn no-such-program ENOENT" });
    // The stream hears the same message that the result carries, so a caller that only shows
    // pieces still shows the reason.
    expect(pieces).toEqual([missing.stderr]);
    const homeless = await runner.run(node, ["-v"], "/no/such/folder");
    // Starting in a missing folder also gives ENOENT for the program, which would blame the wrong
    // thing; run looks at the folder and says so.
    expect(homeless).toEqual({ code: 1, stdout: "", stderr: "The folder /no/such/folder does not exist." });
  });

  it("passes input and arguments through unchanged, without a shell", async () => {
    const args = ["$HOME", "a b", `"'`, "*", ""];
    // With -e there is no script path in argv, so the arguments begin at index 1.
    const script = "process.stdin.on('data', (d) => console.log(String(d) + JSON.stringify(process.argv.slice(1))))";
    const { stdout } = await run(node, ["-e", script, "--", ...args], { input: "in:" });
    expect(stdout.trim()).toBe(`in:${JSON.stringify(args)}`);
  });

  it.skipIf(process.platform === "win32")("ends a run that takes too long with all it started", async () => {
    // The shell prints the process id of its sleep and waits. Both share the group that a time
    // limit creates, so one signal reaches them.
    const script = "sleep 30 & echo $!; wait";
    const started = Date.now();
    const result = await run("sh", ["-c", script], { timeoutMs: 300 });
    expect(Date.now() - started).toBeLessThan(3000);
    expect(result).toMatchObject({ code: null, failure: "sh did not end within 0.3 seconds." });
    expect(isAlive(Number(result.stdout))).toBe(false);
  });

  it.skipIf(process.platform === "win32")("does not wait for what a program leaves running", async () => {
    const started = Date.now();
    const result = await run("sh", ["-c", "sleep 8 & echo $!; exit 3"]);
    // The sleep holds the output open, so "close" would come after 8 seconds; run gives up waiting
    // one second after the exit.
    expect(Date.now() - started).toBeLessThan(5000);
    expect(result.code).toBe(3);
    // Without a time limit or a signal nothing is remembered for cleaning up, so the test ends the
    // sleep itself. This throws if it no longer runs.
    process.kill(Number(result.stdout));
  });

  it("keeps no more of an endless output than the core can hold", async () => {
    const script = "const mib = 'x'.repeat(2 ** 20); for (let i = 0; i < 40; i++) process.stdout.write(mib)";
    const { code, stdout } = await run(node, ["-e", script]);
    // A piece is added whole while the text is below 16 MiB, so the end may overshoot a little,
    // hence the rounding. The rest is still read and dropped, or the program would block on a full
    // pipe and not exit with 0.
    expect([code, Math.round(stdout.length / 2 ** 20)]).toEqual([0, 16]);
  });
});

describe.skipIf(process.platform !== "linux")("children that must end with the core", () => {
  it.each([
    ["it ends", "process.exit(0)"],
    ["it fails", "throw new Error('on purpose')"],
    ["it is asked to end", "process.kill(process.pid, 'SIGTERM')"],
  ])("end when %s", async (_, end) => {
    // The shell leads its own group and prints its process id and that of its sleep. The end is
    // held back until input arrives, so that both can be seen alive first.
    const core = `
      import { spawn } from "node:child_process";
      import { rememberProcessGroup } from ${JSON.stringify(join(import.meta.dirname, "processGroups.ts"))};
      const child = spawn("sh", ["-c", "sleep 30 & echo $$ $!; wait"], { detached: true, stdio: ["ignore", "pipe", "ignore"] });
      rememberProcessGroup(child.pid);
      child.stdout.pipe(process.stdout);
      process.stdin.once("data", () => { ${end} });`;
    const started = spawn(node, ["--input-type=module", "-e", core], { stdio: ["pipe", "pipe", "ignore"] });
    const [output] = await once(started.stdout, "data");
    const pids = String(output).trim().split(" ").map(Number);
    expect(pids.map(isAlive)).toEqual([true, true]);
    started.stdin.write("now");
    await once(started, "exit");
    // Signaled processes may take a moment to vanish after the core has gone.
    await expect.poll(() => pids.map(isAlive)).toEqual([false, false]);
  });
});
