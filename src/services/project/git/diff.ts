import { NOT_A_REPOSITORY } from "../../../shared/git.ts";
import type { GitDiffResult } from "../../../shared/records/index.ts";
import { DIFF_MAX_CHARS, truncateDiff } from "./parse.ts";
import { toGitPath } from "./paths.ts";
import { type GitRunResult, runGit } from "./run.ts";
import { isInsideRepo } from "./state.ts";

/**
 * Staged and unstaged changes of tracked files against the last commit, cut when very long. `path` as in `GitState`;
 * the whole working tree without one.
 */
export async function getDiff(cwd: string, path?: string): Promise<GitDiffResult> {
  const failed = (stderr: string): GitDiffResult => ({ ok: false, diff: "", truncated: false, stderr });
  const [insideRepo, { ok, stdout, stderr }] = await Promise.all([isInsideRepo(cwd), runDiff(cwd, path)]);
  if (!insideRepo) return failed(NOT_A_REPOSITORY);
  return ok ? { ok, ...truncateDiff(stdout) } : failed(stderr || "Unable to get git diff.");
}

async function runDiff(cwd: string, path?: string): Promise<GitRunResult> {
  const args = ["diff", "HEAD", ...(path?.trim() ? ["--", await toGitPath(cwd, path)] : [])];
  // Warnings count as output too, hence the reserve.
  return runGit(cwd, args, { read: true, literalPaths: true, enoughOutput: 10 * DIFF_MAX_CHARS });
}
