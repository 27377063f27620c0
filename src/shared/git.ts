import { appendReferencedFiles } from "./mentions.ts";
import type { GitFileStatus, GitState } from "./records/index.ts";

/** Index letter and working-tree letter of an unmerged path. */
export const CONFLICT_STATUS_PAIRS: ReadonlySet<string> = new Set(["DD", "AU", "UD", "UA", "DU", "AA", "UU"]);

export const isConflictFile = (file: Pick<GitFileStatus, "indexStatus" | "workTreeStatus">): boolean =>
  CONFLICT_STATUS_PAIRS.has(file.indexStatus + file.workTreeStatus);

/** A commit's refusal; a push goes on after it. */
export const NOTHING_STAGED = "No staged changes to commit.";
export const NOT_A_REPOSITORY = "Project is not a git repository.";

const escapes: Record<string, string> = { a: "\x07", b: "\b", t: "\t", n: "\n", v: "\v", f: "\f", r: "\r" };

/** The real name of a path that git printed: names with blanks, quotes or letters beyond ASCII come in C-style quotes. */
export function unquotePath(path: string): string {
  if (!/^".*"$/s.test(path)) return path;
  // A number stands for a single byte of the UTF-8 name.
  const bytes = Array.from(path.slice(1, -1).matchAll(/\\([0-7]{3}|.)|[^\\]+/gs), ([text, code]) => {
    if (code?.length === 3) return [Number.parseInt(code, 8)];
    return Array.from(new TextEncoder().encode(code ? (escapes[code] ?? code) : text));
  });
  return new TextDecoder().decode(Uint8Array.from(bytes.flat()));
}

export type DiffLineKind = "meta" | "add" | "remove" | "hunk";

const fileHeaders = ["diff --git ", "index ", "new file mode", "deleted file mode"];

/** What a line of a unified diff is; nothing for context. Git's own headers count where whole trees are shown. */
export function diffLineKind(line: string, withFileHeaders = false): DiffLineKind | undefined {
  if (line.startsWith("+++ ") || line.startsWith("--- ")) return "meta";
  if (withFileHeaders && fileHeaders.some((header) => line.startsWith(header))) return "meta";
  if (line.startsWith("+")) return "add";
  if (line.startsWith("-")) return "remove";
  return line.startsWith("@@") ? "hunk" : undefined;
}

/** The branch as people name it: before the first commit git puts words around it. */
export const branchLabel = ({ branch = "(detached)" }: Pick<GitState, "branch">): string =>
  branch.replace(/^No commits yet on /, "");

/** One line about a repository: branch, upstream, distance and counts. */
export function formatGitStatus(state: GitState | null | undefined, projectName: string): string {
  if (!state?.insideRepo) return `${projectName} is not a git repository.`;
  const upstream = state.upstream ? ` -> ${state.upstream}` : "";
  const counts = `${state.stagedCount} staged, ${state.unstagedCount} unstaged, ${state.untrackedCount} untracked`;
  return `${state.branch ?? "(detached)"}${upstream} | Ahead ${state.ahead} Behind ${state.behind} | ${counts}`;
}

/** The first prompt of a thread that resolves merge conflicts. */
export function formatMergeConflictPrompt(paths: string[]): string {
  const lines = [
    "Help me resolve these git merge conflicts.",
    "Workflow requirements:",
    "- First summarize each conflict and propose a resolution plan.",
    "- Ask for confirmation before editing files.",
    "- After confirmation, apply edits and run minimal validation.",
    "- Do not run git add/commit/push unless explicitly requested.",
    "",
    `Conflicted files (${paths.length}):`,
    ...paths.map((path) => `- ${path}`),
  ];
  return appendReferencedFiles(lines.join("\n"), paths);
}
