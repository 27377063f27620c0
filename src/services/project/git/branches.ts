import type { GitCommandResult } from "../../../shared/records/index.ts";
import { failed, gitCommand } from "./command.ts";

/**
 * Switches to a branch. One that exists only on a remote gets a local branch that tracks it. The name never counts as
 * a file: git would replace that file's uncommitted changes.
 */
export async function checkoutBranch(cwd: string, branch: string): Promise<GitCommandResult> {
  if (isOption(branch)) return refuse(branch);
  const attempts = [[branch], ["--track", branch], ["--track", `origin/${branch}`]];
  let first: GitCommandResult | undefined;
  for (const args of attempts) {
    const result = await gitCommand(cwd, ["checkout", ...args, "--"]);
    if (result.ok) return result;
    first ??= result;
  }
  return first!;
}

/** Creates a branch at the last commit and switches to it, unless `checkout` is false. */
export async function createBranch(cwd: string, branch: string, checkout = true): Promise<GitCommandResult> {
  if (isOption(branch)) return refuse(branch);
  return gitCommand(cwd, checkout ? ["checkout", "-b", branch] : ["branch", branch]);
}

const isOption = (branch: string) => branch.startsWith("-");
const refuse = (branch: string) => failed(`"${branch}" is not a valid branch name: it begins with a hyphen.`);
