import { run } from "../../../utils/run.ts";
import type { Environment } from "../../../utils/searchPath.ts";

// A repository's own settings can have git start programs even when it only looks. The folder may come from a download,
// and an agent may have written them to get out of its sandbox: looking at a project must not run any of them.

/** Settings for every command that only looks. They win over the repository's. */
export const SETTINGS_FOR_LOOKING = {
  "core.fsmonitor": "false",
  "core.hooksPath": "/dev/null",
  // Else a folder among a project's files can pass for a repository and bring settings along.
  "safe.bareRepository": "explicit",
};

const NOT_INSIDE_SUBMODULES = "--ignore-submodules=dirty";
const FLAGS: Record<string, string[]> = {
  status: [NOT_INSIDE_SUBMODULES],
  diff: [NOT_INSIDE_SUBMODULES, "--no-ext-diff", "--no-textconv"],
};

/** Whether this command reads the contents of files, which git passes through filters. Options may stand before it. */
const readingCommand = (args: readonly string[]) => args.findIndex((arg) => Object.hasOwn(FLAGS, arg));

export function argumentsForLooking(args: readonly string[]): readonly string[] {
  const at = readingCommand(args);
  return at < 0 ? args : [...args.slice(0, at + 1), ...FLAGS[args[at]!]!, ...args.slice(at + 1)];
}

/** Settings that switch off the filters which the repository itself brings. Those of the user and the system stay. */
export async function withoutOwnFilters(
  cwd: string,
  args: readonly string[],
  env: Environment,
): Promise<Record<string, string>> {
  if (readingCommand(args) < 0) return {};
  const list = ["config", "--show-scope", "--name-only", "--get-regexp", "^filter\\."];
  const { stdout } = await run("git", list, { cwd, env });
  const own = stdout.matchAll(/^(?:local|worktree)\t(filter\..+)\.\w+$/gm);
  return Object.fromEntries(
    [...own].flatMap(([, filter]) => [
      [`${filter}.clean`, ""],
      [`${filter}.process`, ""],
      [`${filter}.required`, "false"],
    ]),
  );
}
