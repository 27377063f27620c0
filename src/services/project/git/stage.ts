import type { GitCommandResult } from "../../../shared/records/index.ts";
import { gitCommand, joinResults } from "./command.ts";
import { toGitPath } from "./paths.ts";

// Every `path` here is one of a `GitState`. Without one the operation takes everything.

export async function stage(cwd: string, path?: string): Promise<GitCommandResult> {
  const args = path?.trim() ? ["add", "--", await toGitPath(cwd, path)] : ["add", "-A"];
  return gitCommand(cwd, args, { literalPaths: true });
}

export async function unstage(cwd: string, path?: string): Promise<GitCommandResult> {
  const args = path?.trim() ? ["reset", "HEAD", "--", await toGitPath(cwd, path)] : ["reset"];
  return gitCommand(cwd, args, { literalPaths: true });
}

/**
 * Throws away unstaged changes and untracked files, for good; staged changes and ignored files stay. For an untracked
 * path the answer is not ok, as there is nothing to restore, yet the file is gone.
 */
export async function discard(cwd: string, path?: string): Promise<GitCommandResult> {
  const target = path?.trim() ? ["--", await toGitPath(cwd, path)] : [];
  const options = { literalPaths: true };
  const restored = await gitCommand(cwd, ["restore", "--worktree", ...(target.length ? target : ["--", "."])], options);
  const cleaned = await gitCommand(cwd, ["clean", "-fd", ...target], options);
  return joinResults([restored, cleaned]);
}
