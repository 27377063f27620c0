import { readFile } from "node:fs/promises";
import { resolve } from "node:path";
import { isConflictFile, NOT_A_REPOSITORY, unquotePath } from "../../../shared/git.ts";
import type { GitCommandResult } from "../../../shared/records/index.ts";
import { decodeText, writeText } from "../files/text.ts";
import { failed, gitCommand } from "./command.ts";
import { toGitPaths } from "./paths.ts";
import { getStatus, isInsideRepo } from "./state.ts";

export interface ConflictedFile {
  /** Its real name, relative to the repository's top folder. */
  path: string;
  content: string;
}

/** Resolves the conflicts of all given files; nothing when it can't. */
export type ResolveMergeConflicts = (conflicts: {
  cwd: string;
  files: ConflictedFile[];
}) => Promise<{ files: ConflictedFile[]; summary?: string } | null | undefined>;

/** Bytes of all conflicted files together that one agent task can take. */
const MERGE_RESOLVE_MAX_BYTES = 1_500_000;

/**
 * Has the agent resolve all conflicted files, writes them and stages them. Nothing is written unless every file can be
 * read as text and no answer still has conflict markers. Fails with the error of `resolveConflicts`.
 */
export async function resolveConflictsAi(
  cwd: string,
  resolveConflicts?: ResolveMergeConflicts,
): Promise<GitCommandResult> {
  if (!(await isInsideRepo(cwd))) return failed(NOT_A_REPOSITORY);
  if (!resolveConflicts) return failed("AI merge conflict resolver is not configured.");
  const conflicts = await conflictedPaths(cwd);
  if (conflicts.length === 0) return failed("No merge conflicts detected.");
  const paths = conflicts.map(unquotePath);
  const gitPaths = await toGitPaths(cwd, conflicts);
  const diskPaths = gitPaths.map((path) => resolve(cwd, path));

  const files: ConflictedFile[] = [];
  let bytes = 0;
  for (const [i, path] of paths.entries()) {
    let content: Buffer;
    try {
      content = await readFile(diskPaths[i]!);
    } catch (error) {
      return failed(`Failed to read conflicted file ${path}: ${error}`);
    }
    const text = decodeText(content);
    if (text === undefined) {
      return failed(`Conflicted file ${path} appears to be binary and cannot be AI-resolved.`);
    }
    bytes += content.length;
    if (bytes > MERGE_RESOLVE_MAX_BYTES) {
      return failed("Conflicted files are too large for a single AI resolution pass.");
    }
    files.push({ path, content: text });
  }

  const answer = await resolveConflicts({ cwd, files });
  if (!answer?.files.length) return failed("AI merge conflict resolver did not return any file updates.");
  const resolved = new Map(answer.files.map((file) => [file.path, file.content]));
  const unfinished = paths.find((path) => hasConflictMarkers(resolved.get(path) ?? ""));
  if (unfinished) return failed(`AI merge conflict resolver left conflict markers in ${unfinished}.`);
  for (const [i, path] of paths.entries()) {
    const content = resolved.get(path);
    if (content === undefined) return failed(`AI merge conflict resolver did not return content for ${path}.`);
    await writeText(diskPaths[i]!, content);
  }

  const staged = await gitCommand(cwd, ["add", "--", ...gitPaths], { literalPaths: true });
  if (!staged.ok) return failed(staged.stderr || "Failed to stage AI-resolved conflict files.", staged.stdout);
  const remaining = await conflictedPaths(cwd);
  if (remaining.length > 0) {
    const done = `Resolved ${paths.length - remaining.length}/${paths.length} conflicted file(s).`;
    return failed(`Remaining conflicts: ${remaining.join(", ")}`, done);
  }
  const summary = answer.summary?.trim() || `AI resolved and staged ${paths.length} conflicted file(s).`;
  return { ok: true, stdout: summary, stderr: "" };
}

async function conflictedPaths(cwd: string): Promise<string[]> {
  return (await getStatus(cwd)).files.filter(isConflictFile).map((file) => file.path);
}

/** The lines that git puts around the two sides; a line of equals signs alone may be a heading. */
function hasConflictMarkers(content: string): boolean {
  return /^(<{7}|>{7})( |\r?$)/m.test(content);
}
