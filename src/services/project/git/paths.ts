import { stat } from "node:fs/promises";
import { join } from "node:path";
import { unquotePath } from "../../../shared/git.ts";
import { runGit } from "./run.ts";

/**
 * Paths of a `GitState` are as git prints them: quoted, and relative to the repository's top folder. This turns them
 * into what git takes in the project folder, which may be a sub-folder of the repository.
 */
export async function toGitPaths(cwd: string, paths: readonly string[]): Promise<string[]> {
  const names = paths.map((path) => unquotePath(path.trim()));
  if (names.length === 0 || (await isTopFolder(cwd))) return names;
  const top = await runGit(cwd, ["rev-parse", "--show-toplevel"], { read: true });
  return top.ok ? names.map((name) => `${top.stdout}/${name}`) : names;
}

export async function toGitPath(cwd: string, path: string): Promise<string> {
  const [gitPath] = await toGitPaths(cwd, [path]);
  return gitPath!;
}

async function isTopFolder(cwd: string): Promise<boolean> {
  return stat(join(cwd, ".git")).then(
    () => true,
    () => false,
  );
}
