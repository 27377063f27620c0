// What git prints, as records. No processes here.
import type {
  GitBranch,
  GitCommitSummary,
  GitFileStatus,
  GitHistoryCommit,
  GitState,
} from "../../../shared/records/index.ts";

const linesOf = (output: string) => output.split("\n").filter((line) => line !== "");
const trimmedLinesOf = (output: string) =>
  output
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

const { compare } = new Intl.Collator();

export type GitStatus = Pick<GitState, "branch" | "upstream" | "ahead" | "behind" | "files">;

/** Reads `git status --porcelain -b`. */
export function parseStatus(output: string): GitStatus {
  const lines = linesOf(output);
  const branchLine = lines[0]?.startsWith("##") ? lines.shift()! : "";
  const files = lines.map(parseStatusFileLine).filter((file) => file !== undefined);
  return { ...parseStatusBranchLine(branchLine), files };
}

function parseStatusBranchLine(line: string): Omit<GitStatus, "files"> {
  const [local = "", remote] = line.replace(/^##\s*/, "").split("...");
  const branch = local.trim();
  const [, upstream = "", distance = ""] = remote?.match(/^(.*?)(?:\s+\[([^\]]*)\])?$/) ?? [];
  return {
    ...(branch && branch !== "HEAD (no branch)" && { branch }),
    ...(upstream.trim() && { upstream: upstream.trim() }),
    ahead: Number(distance.match(/ahead (\d+)/)?.[1] ?? 0),
    behind: Number(distance.match(/behind (\d+)/)?.[1] ?? 0),
  };
}

/** The old name of a rename, quoted or without blanks, and the arrow. Git quotes every name that has an arrow in it. */
const RENAMED_FROM = /^(?:"(?:[^"\\]|\\.)*"|[^ ]+) -> /;

function parseStatusFileLine(line: string): GitFileStatus | undefined {
  if (line.length < 4) return undefined;
  const [indexStatus, workTreeStatus] = [line.charAt(0), line.charAt(1)];
  const renamed = /[RC]/.test(indexStatus + workTreeStatus);
  const path = (renamed ? line.slice(3).replace(RENAMED_FROM, "") : line.slice(3)).trim();
  if (!path) return undefined;
  const untracked = indexStatus === "?" && workTreeStatus === "?";
  return {
    path,
    indexStatus,
    workTreeStatus,
    staged: !untracked && indexStatus !== " ",
    unstaged: !untracked && workTreeStatus !== " ",
    untracked,
  };
}

/** Format of `git branch` that `parseBranches` reads. */
export const LOCAL_BRANCH_FORMAT = "%(refname:short)|%(upstream:short)|%(HEAD)";

const ORIGIN = "origin/";

/** Joins the local branches with those of the remote "origin"; a local branch and its namesake there are one entry. */
export function parseBranches(localOutput: string, remoteOutput: string): GitBranch[] {
  const local = new Map<string, { upstream: string; isCurrent: boolean }>();
  for (const line of trimmedLinesOf(localOutput)) {
    const [name = "", upstream = "", head] = line.split("|").map((field) => field.trim());
    if (name) local.set(name, { upstream, isCurrent: head === "*" });
  }
  const onOrigin = new Set(
    trimmedLinesOf(remoteOutput)
      .filter((name) => name.startsWith(ORIGIN) && !name.endsWith("/HEAD"))
      .map((name) => name.slice(ORIGIN.length)),
  );
  return [...new Set([...local.keys(), ...onOrigin])].sort(compare).map((name) => {
    const { upstream = "", isCurrent = false } = local.get(name) ?? {};
    return {
      name,
      ...(upstream && { upstream }),
      isCurrent,
      isLocal: local.has(name),
      isOnOrigin: onOrigin.has(name) || upstream.startsWith(ORIGIN),
    };
  });
}

/** Reads the line counts of `git diff --shortstat`. */
export function parseShortStat(output: string): { addedLines: number; removedLines: number } {
  return {
    addedLines: Number(output.match(/\s(\d+) insertions?\(\+\)/)?.[1] ?? 0),
    removedLines: Number(output.match(/\s(\d+) deletions?\(-\)/)?.[1] ?? 0),
  };
}

/** Reads `git log --oneline`. A commit without a subject is left out. */
export function parseOnelineCommits(output: string): GitCommitSummary[] {
  return trimmedLinesOf(output).flatMap((line) => {
    const [, hash, summary] = line.match(/^(\S+) (.+)$/) ?? [];
    return hash && summary ? [{ hash, summary: summary.trim() }] : [];
  });
}

/** Format of `git log` that `parseHistoryCommits` reads. */
export const HISTORY_FORMAT = "%h%x09%ad%x09%d%x09%s";

export function parseHistoryCommits(output: string): GitHistoryCommit[] {
  return trimmedLinesOf(output).flatMap((line) => {
    const [hash = "", date = "", decorations = "", ...subject] = line.split("\t");
    const refs = decorations.trim().replace(/^\((.*)\)$/, "$1");
    const summary = subject.join("\t").trim();
    return hash && summary ? [{ hash: hash.trim(), date: date.trim(), ...(refs && { refs }), summary }] : [];
  });
}

/** The longest diff that a page is sent. */
export const DIFF_MAX_CHARS = 120_000;

export function truncateDiff(diff: string): { diff: string; truncated: boolean } {
  if (diff.length <= DIFF_MAX_CHARS) return { diff, truncated: false };
  return { diff: `${diff.slice(0, DIFF_MAX_CHARS)}\n\n... diff truncated ...`, truncated: true };
}
