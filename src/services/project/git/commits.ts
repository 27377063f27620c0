import type { GitCommitSummary, GitHistoryCommit } from "../../../shared/records/index.ts";
import { HISTORY_FORMAT, parseHistoryCommits, parseOnelineCommits } from "./parse.ts";
import { runGit } from "./run.ts";

export const DEFAULT_COMMIT_LIMIT = 30;

// Without an upstream, as outside a repository, git refuses "@{u}" and the lists are empty.

/** Commits that the upstream lacks, newest first. */
export function getOutgoingCommits(cwd: string, limit = DEFAULT_COMMIT_LIMIT): Promise<GitCommitSummary[]> {
  return listCommits(cwd, "@{u}..HEAD", limit);
}

/** Commits of the upstream that the branch lacks, newest first. */
export function getIncomingCommits(cwd: string, limit = DEFAULT_COMMIT_LIMIT): Promise<GitCommitSummary[]> {
  return listCommits(cwd, "HEAD..@{u}", limit);
}

async function listCommits(cwd: string, range: string, limit: number): Promise<GitCommitSummary[]> {
  const { ok, stdout } = await runGit(cwd, ["log", "--oneline", range, "-n", String(limit)], { read: true });
  return ok ? parseOnelineCommits(stdout) : [];
}

/** The history that branch and upstream have in common, from their merge base back. */
export async function getSharedHistory(cwd: string, limit = 120): Promise<GitHistoryCommit[]> {
  const base = await runGit(cwd, ["merge-base", "HEAD", "@{u}"], { read: true });
  if (!base.ok || !base.stdout) return [];
  const args = ["log", "--date=short", `--pretty=format:${HISTORY_FORMAT}`, base.stdout, "-n", String(limit)];
  const { ok, stdout } = await runGit(cwd, args, { read: true });
  return ok ? parseHistoryCommits(stdout) : [];
}
