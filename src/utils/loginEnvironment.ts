import { joinCommandLine } from "./quote.ts";
import { run } from "./run.ts";
import { type Environment, withRuntimePath } from "./searchPath.ts";

const MARK = "\u0001login environment\u0001";
const PRINT = `process.stdout.write(${JSON.stringify(MARK)} + JSON.stringify(process.env) + ${JSON.stringify(MARK)})`;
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

/** The variables that the profile sets or changes; none when it can't be read. */
async function readChanges(shell: string, inherited: Environment): Promise<Environment> {
  const { stdout } = await run(shell, ["-lc", joinCommandLine(process.execPath, ["-e", PRINT])], {
    env: inherited,
    timeoutMs: 10_000,
  });
  const text = stdout.split(MARK)[1];
  if (!text) return {};
  const entries = Object.entries(JSON.parse(text) as Record<string, string>);
  return Object.fromEntries(entries.filter(([name, value]) => !OWN.has(name) && inherited[name] !== value));
}
