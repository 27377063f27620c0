import { setTimeout as sleep } from "node:timers/promises";
import { joinCommandLine } from "./quote.ts";
import { run } from "./run.ts";
import { type Environment, withRuntimePath } from "./searchPath.ts";

const MARK = "\u0001login environment\u0001";
const PRINT = `process.stdout.write(${JSON.stringify(MARK)} + JSON.stringify(process.env) + ${JSON.stringify(MARK)})`;
const PATIENCE_MS = 10_000;
/** What a shell sets for itself. */
const OWN = new Set(["_", "PWD", "OLDPWD", "SHLVL"]);

let known: { key: string; changes: Promise<Environment> } | undefined;

/**
 * The core's environment as a login shell of the user would have it: a program started with it finds what the user's
 * terminal finds (credential helpers, keys, version managers). The profile is read once; it can take a second.
 */
export async function loginEnvironment(): Promise<Environment> {
  const inherited = withRuntimePath(process.env);
  if (process.platform === "win32") return inherited;
  const shell = process.env.SHELL?.trim() || "/bin/bash";
  const key = `${shell}\n${process.env.HOME}`;
  if (known?.key !== key) known = { key, changes: readChanges(shell, inherited) };
  return withRuntimePath({ ...inherited, ...(await known.changes) });
}

/**
 * The variables that the profile sets or changes; none when it can't be read. A profile that takes too long is left to
 * finish by itself: ended early, it may leave locks behind that hold up every shell of the user.
 */
async function readChanges(shell: string, inherited: Environment): Promise<Environment> {
  const reading = run(shell, ["-lc", joinCommandLine(process.execPath, ["-e", PRINT])], { env: inherited });
  const result = await Promise.race([reading, sleep(PATIENCE_MS, undefined, { ref: false })]);
  const text = result?.stdout.split(MARK)[1];
  if (!text) return {};
  const entries = Object.entries(JSON.parse(text) as Record<string, string>);
  return Object.fromEntries(entries.filter(([name, value]) => !OWN.has(name) && inherited[name] !== value));
}
