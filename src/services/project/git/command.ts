import type { GitCommandResult } from "../../../shared/records/index.ts";
import { type GitRunOptions, runGit } from "./run.ts";

/** Runs one git command on behalf of the user, who gets to see what it printed. */
export async function gitCommand(
  cwd: string,
  args: readonly string[],
  options?: GitRunOptions,
): Promise<GitCommandResult> {
  const { ok, stdout, stderr } = await runGit(cwd, args, options);
  return { ok, stdout, stderr };
}

export const failed = (stderr: string, stdout = ""): GitCommandResult => ({ ok: false, stdout, stderr });

/** The answer of several commands: good when all were, with their texts below each other. */
export function joinResults(results: readonly GitCommandResult[]): GitCommandResult {
  const joined = (texts: string[]) => texts.filter(Boolean).join("\n");
  return {
    ok: results.every((result) => result.ok),
    stdout: joined(results.map((result) => result.stdout)),
    stderr: joined(results.map((result) => result.stderr)),
  };
}
