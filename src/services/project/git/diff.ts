import { NOT_A_REPOSITORY } from "../../../shared/git.ts";
import type { GitDiffResult } from "../../../shared/records/index.ts";
import { DIFF_MAX_CHARS, truncateDiff } from "./parse.ts";
import { toGitPath } from "./paths.ts";
import { type GitRunResult, runGit } from "./run.ts";
import { isInsideRepo } from "./state.ts";

/**
 * Staged and unstaged changes against the last commit, cut when very long. `path` as in `GitState`; all tracked files of
 * the working tree without one. A new file, tracked or not, has been added whole.
 */
export async function getDiff(cwd: string, path?: string): Promise<GitDiffResult> {
  const failed = (stderr: string): GitDiffResult => ({ ok: false, diff: "", truncated: false, stderr });
  const [insideRepo, { ok, stdout, stderr }] = await Promise.all([isInsideRepo(cwd), runDiff(cwd, path)]);
  if (!insideRepo) return failed(NOT_A_REPOSITORY);
  return ok ? { ok, ...truncateDiff(stdout) } : failed(stderr || "Unable to get git diff.");
}

async function runDiff(cwd: string, path?: string): Promise<GitRunResult> {
  const file = path?.trim() && (await toGitPath(cwd, path));
  const options = { read: true, literalPaths: true };
  // Warnings count as output too, hence the reserve.
  const diff = (...args: string[]) => runGit(cwd, ["diff", ...args], { ...options, enoughOutput: 10 * DIFF_MAX_CHARS });
  const changes = await diff("HEAD", ...(file ? ["--", file] : []));
  if (changes.ok && (changes.stdout || !file)) return changes;
  // Before the first commit there is no HEAD, and only what is staged has something to be compared with.
  if (!file) return diff("--cached");
  const { stdout: status } = await runGit(cwd, ["status", "--porcelain", "--", file], options);
  if (!/^(\?\?|A)/.test(status)) return changes;
  // Differences end this one with 1; folders, which can't be compared, with more.
  const whole = await diff("--no-index", "--", "/dev/null", file);
  return whole.code <= 1 ? { ...whole, ok: true } : { ...changes, ok: true, stdout: "" };
}
