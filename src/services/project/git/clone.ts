import { access } from "node:fs/promises";
import { join } from "node:path";
import { inferRepoName, toProjectDirName } from "../../../shared/projectNames.ts";
import type { GitCloneResult } from "../../../shared/records/index.ts";
import { gitCommand } from "./command.ts";

/**
 * Clones into a new folder of `parentDir`, named as asked or else like the repository; a number is added when that name
 * is taken. Throws when no folder can be named; git's failures come back in the result.
 */
export async function cloneRepository(url: string, parentDir: string, name?: string): Promise<GitCloneResult> {
  const source = url.trim();
  if (!source) throw new Error("Repository URL is required.");
  const folderName = name?.trim() ? toProjectDirName(name) : inferRepoName(source);
  if (!folderName) throw new Error("Project name could not be determined from repository URL.");
  const path = await pickAvailablePath(parentDir, folderName);
  return { path, ...(await gitCommand(parentDir, ["clone", "--", source, path])) };
}

async function pickAvailablePath(parentDir: string, name: string): Promise<string> {
  for (let number = 1; number <= 1000; number++) {
    const path = join(parentDir, number === 1 ? name : `${name}-${number}`);
    const taken = await access(path).then(
      () => true,
      () => false,
    );
    if (!taken) return path;
  }
  throw new Error("Unable to find an available directory name.");
}
