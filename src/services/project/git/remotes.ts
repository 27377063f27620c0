import { isConflictFile } from "../../../shared/git.ts";
import type { GitCommandResult } from "../../../shared/records/index.ts";
import { failed, gitCommand, joinResults } from "./command.ts";
import { getStatus } from "./state.ts";

/** Learns what all remotes have; changes no file and no branch of the user. */
export function fetch(cwd: string): Promise<GitCommandResult> {
  return gitCommand(cwd, ["fetch", "--all", "--prune"]);
}

/**
 * Puts the branch's commits on top of the upstream's. Uncommitted changes are kept; when they no longer fit, conflict
 * markers stand in the files and the pull has failed, whatever git says: committing now would publish the markers.
 */
export async function pull(cwd: string): Promise<GitCommandResult> {
  const pulled = await gitCommand(cwd, ["pull", "--rebase", "--autostash"]);
  if (!pulled.ok || !(await getStatus(cwd)).files.some(isConflictFile)) return pulled;
  return failed(pulled.stderr || "Your uncommitted changes conflict with the pulled ones.", pulled.stdout);
}

export function push(cwd: string): Promise<GitCommandResult> {
  return gitCommand(cwd, ["push"]);
}

/** Fetch, pull and push in turn. The first that fails ends it and is the answer. */
export async function sync(cwd: string): Promise<GitCommandResult> {
  const results: GitCommandResult[] = [];
  for (const step of [fetch, pull, push]) {
    const result = await step(cwd);
    if (!result.ok) return result;
    results.push(result);
  }
  return joinResults(results);
}
