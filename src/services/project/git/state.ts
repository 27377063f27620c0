import type { GitSnapshot, GitState } from "../../../shared/records/index.ts";
import { DEFAULT_COMMIT_LIMIT, getIncomingCommits, getOutgoingCommits } from "./commits.ts";
import { type GitStatus, LOCAL_BRANCH_FORMAT, parseBranches, parseShortStat, parseStatus } from "./parse.ts";
import { runGit } from "./run.ts";

/** Whether the folder lies in a git working tree; false too when git can't tell. */
export async function isInsideRepo(cwd: string): Promise<boolean> {
  const { ok, stdout } = await runGit(cwd, ["rev-parse", "--is-inside-work-tree"], { read: true });
  return ok && stdout === "true";
}

/** Branch and changed files of a repository; empty when git's status fails. */
export async function getStatus(cwd: string): Promise<GitStatus> {
  const { ok, stdout } = await runGit(cwd, ["status", "--porcelain", "-b"], { read: true });
  return parseStatus(ok ? stdout : "");
}

/**
 * The state of a project folder, read afresh. What git fails to tell stays empty or zero. The test for a repository runs
 * beside the reads that depend on it: it nearly always holds.
 */
export async function getState(cwd: string): Promise<GitState> {
  const outputOf = async (...args: string[]) => {
    const { ok, stdout } = await runGit(cwd, args, { read: true });
    return ok ? stdout : "";
  };
  const [insideRepo, { files, ...branch }, localBranches, remoteBranches, shortStat] = await Promise.all([
    isInsideRepo(cwd),
    getStatus(cwd),
    outputOf("branch", `--format=${LOCAL_BRANCH_FORMAT}`),
    outputOf("branch", "--remotes", "--format=%(refname:short)"),
    outputOf("diff", "--shortstat", "HEAD"),
  ]);
  if (!insideRepo) return stateOutsideRepo();
  return {
    insideRepo,
    ...branch,
    clean: files.length === 0,
    ...parseShortStat(shortStat),
    stagedCount: files.filter((file) => file.staged).length,
    unstagedCount: files.filter((file) => file.unstaged).length,
    untrackedCount: files.filter((file) => file.untracked).length,
    files,
    branches: parseBranches(localBranches, remoteBranches),
  };
}

/** The state with the commits to push and to pull, at most `limit` of each. */
export async function getSnapshot(cwd: string, limit = DEFAULT_COMMIT_LIMIT): Promise<GitSnapshot> {
  const [state, outgoingCommits, incomingCommits] = await Promise.all([
    getState(cwd),
    getOutgoingCommits(cwd, limit),
    getIncomingCommits(cwd, limit),
  ]);
  return { state, outgoingCommits, incomingCommits };
}

function stateOutsideRepo(): GitState {
  return {
    insideRepo: false,
    ahead: 0,
    behind: 0,
    clean: true,
    addedLines: 0,
    removedLines: 0,
    stagedCount: 0,
    unstagedCount: 0,
    untrackedCount: 0,
    files: [],
    branches: [],
  };
}
