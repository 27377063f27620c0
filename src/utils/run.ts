import { type ChildProcess, spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { extname } from "node:path";
import { endProcessGroup, ownGroup, rememberProcessGroup } from "./processGroups.ts";
import { batchCommandLine } from "./quote.ts";
import { type Environment, findCommandInPath, withRuntimePath, withSearchPath } from "./searchPath.ts";

/** More of a program's output than this is not kept: an agent may well write a file of gigabytes and ask for its diff. */
const MOST_OUTPUT_CHARS = 16 * 1024 * 1024;
/** Something that a program leaves running, a git hook's server for one, may hold its output open for ever. */
const OUTPUT_AFTER_EXIT_MS = 1000;

export interface RunOptions {
  cwd?: string;
  /** The child's whole environment; by default the core's own with the usual program folders. */
  env?: Environment;
  /** Written to the child's standard input, which is then closed. */
  input?: string;
  /** Every piece of output as it arrives, both streams interleaved, and the message of a failed start. */
  onData?(text: string): void;
  /** Ends the program and everything it started after this time. */
  timeoutMs?: number;
  /** Ends the program and everything it started when the caller gives up. */
  signal?: AbortSignal;
}

export interface RunResult {
  /** The exit code; null when there is none: killed, or never started. */
  code: number | null;
  /** Output as it came, untrimmed. */
  stdout: string;
  stderr: string;
  /** Why the program could not be started or was ended early. */
  failure?: string;
}

export interface Launch {
  program: string;
  args: readonly string[];
  windowsVerbatimArguments?: boolean;
}

/**
 * What to hand to `spawn` so that a program starts everywhere without a shell. On Windows only batch files (npm and
 * its like) need the command interpreter. Throws when an argument can't be passed to one.
 */
export function launchOf(
  program: string,
  args: readonly string[],
  env: Environment = process.env,
  cwd?: string,
): Launch {
  if (process.platform !== "win32") return { program, args };
  const found = findCommandInPath(program, env);
  // Windows looks into the folder first: a project's own "git.exe" would stand in for one that isn't installed.
  if (!found && cwd && findCommandInPath(program, withSearchPath(env, [cwd]))) {
    throw new Error(`${program} was not found.`);
  }
  const path = found ?? program;
  if (!/^\.(cmd|bat)$/i.test(extname(path))) return { program: path, args };
  const interpreter = env.ComSpec || "cmd.exe";
  return { program: interpreter, args: batchCommandLine(path, args), windowsVerbatimArguments: true };
}

/** Runs a program to its end and collects what it writes. Never fails: whatever goes wrong is in the result. */
export function run(program: string, args: readonly string[] = [], options: RunOptions = {}): Promise<RunResult> {
  const { cwd, onData, timeoutMs, signal } = options;
  const env = options.env ?? withRuntimePath(process.env);
  const mayEndEarly = timeoutMs !== undefined || signal !== undefined;

  return new Promise((resolve) => {
    const output = { stdout: "", stderr: "" };
    let failure: string | undefined;
    let ended = false;
    const fail = (error: unknown) => {
      const message = error instanceof Error ? error.message : String(error);
      failure ??= cwd && !existsSync(cwd) ? `The folder ${cwd} does not exist.` : message;
      onData?.(failure);
      resolve({ code: null, ...output, failure });
    };

    if (signal?.aborted) return fail(new Error(`${program} was not started: canceled.`));
    let child: ChildProcess;
    try {
      const launch = launchOf(program, args, env, cwd);
      child = spawn(launch.program, launch.args, {
        cwd,
        env,
        stdio: [options.input === undefined ? "ignore" : "pipe", "pipe", "pipe"],
        windowsHide: true,
        windowsVerbatimArguments: launch.windowsVerbatimArguments,
        detached: mayEndEarly && ownGroup,
      });
    } catch (error) {
      return fail(error);
    }

    for (const name of ["stdout", "stderr"] as const) {
      child[name]?.setEncoding("utf8").on("data", (text: string) => {
        if (ended) return;
        if (output[name].length < MOST_OUTPUT_CHARS) output[name] += text;
        onData?.(text);
      });
    }
    // A program that ends without reading its input is no failure of the run.
    child.stdin?.on("error", () => {}).end(options.input);

    const forget = mayEndEarly && child.pid ? rememberProcessGroup(child.pid) : undefined;
    const endEarly = (reason: string) => {
      if (!child.pid) return;
      failure ??= reason;
      endProcessGroup(child.pid);
    };
    const timer =
      timeoutMs === undefined
        ? undefined
        : setTimeout(() => endEarly(`${program} did not end within ${timeoutMs / 1000} seconds.`), timeoutMs);
    const onAbort = () => endEarly(`${program} was canceled.`);
    signal?.addEventListener("abort", onAbort, { once: true });
    let farewell: NodeJS.Timeout | undefined;
    const letGo = () => {
      ended = true;
      clearTimeout(timer);
      clearTimeout(farewell);
      signal?.removeEventListener("abort", onAbort);
      forget?.();
    };
    const finish = (code: number | null) => {
      letGo();
      resolve({ code: failure ? null : code, ...output, ...(failure && { failure }) });
    };

    child.once("error", (error) => {
      letGo();
      fail(error);
    });
    child.once("close", finish);
    child.once("exit", (code) => {
      clearTimeout(timer);
      // By way of `setImmediate`, so that all it wrote is read first, however busy the core was.
      farewell = setTimeout(() => setImmediate(finish, code), OUTPUT_AFTER_EXIT_MS);
    });
  });
}

export interface CommandResult {
  /** The exit code; 1 when there is none. */
  code: number;
  stdout: string;
  stderr: string;
}

export interface StreamOptions {
  cwd?: string;
  env?: Environment;
  onData?(text: string): void;
  timeoutMs?: number;
}

/** Runs short programs to completion; every failure is folded into the result. */
export interface CommandRunner {
  run(program: string, args?: readonly string[], cwd?: string, timeoutMs?: number): Promise<CommandResult>;
  stream(program: string, args: readonly string[], options: StreamOptions): Promise<CommandResult>;
}

export function createCommandRunner(): CommandRunner {
  const toResult = ({ code, stdout, stderr, failure }: RunResult): CommandResult =>
    failure === undefined
      ? { code: code ?? 1, stdout: stdout.trim(), stderr: stderr.trim() }
      : { code: 1, stdout, stderr: failure };
  return {
    run: async (program, args = [], cwd, timeoutMs) => toResult(await run(program, args, { cwd, timeoutMs })),
    stream: async (program, args, options) => toResult(await run(program, args, options)),
  };
}
