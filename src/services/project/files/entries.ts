import { lstat, mkdir, rename, rm } from "node:fs/promises";
import { dirname } from "node:path";
import { resolveProjectRelativePath } from "./paths.ts";
import { writesToEnd } from "./writes.ts";

/** Creates a folder with every missing one above it; one that exists already is no failure. */
export async function createProjectFolder(projectFolder: string, path: string): Promise<{ ok: true }> {
  await mkdir(resolveProjectRelativePath(projectFolder, path).absolutePath, { recursive: true });
  return { ok: true };
}

/** Removes a file, or a folder with everything in it, for good. */
export async function deleteProjectPath(projectFolder: string, path: string): Promise<{ ok: true }> {
  const { absolutePath } = resolveProjectRelativePath(projectFolder, path);
  await writesToEnd(absolutePath);
  await rm(absolutePath, { recursive: true });
  return { ok: true };
}

/** Moves a file or folder, creating the folders above its new place. It never replaces what already stands there. */
export async function renameProjectPath(projectFolder: string, from: string, to: string): Promise<{ ok: true }> {
  const source = resolveProjectRelativePath(projectFolder, from);
  const target = resolveProjectRelativePath(projectFolder, to);
  await writesToEnd(source.absolutePath);
  const moved = await lstat(source.absolutePath, { bigint: true });
  const present = await lstat(target.absolutePath, { bigint: true }).catch(() => undefined);
  if (present) {
    // On a disk that ignores case, the entry under its name in other letters is still the entry itself.
    const sameEntry = moved.dev === present.dev && moved.ino === present.ino;
    if (!sameEntry || foldName(source.absolutePath) !== foldName(target.absolutePath)) {
      throw new Error(`"${target.normalizedRelative}" already exists.`);
    }
  }
  await mkdir(dirname(target.absolutePath), { recursive: true });
  await rename(source.absolutePath, target.absolutePath);
  return { ok: true };
}

function foldName(path: string): string {
  return path.normalize().toLowerCase();
}
