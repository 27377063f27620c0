import type { Dirent } from "node:fs";
import { opendir, readdir, stat } from "node:fs/promises";
import { join } from "node:path";
import type { ProjectDirectoryEntry, ProjectFileEntry } from "../../../shared/records/index.ts";
import { resolveProjectRelativePath } from "./paths.ts";

export const FILE_INDEX_DEFAULT_LIMIT = 3000;
export const FILE_INDEX_MAX_LIMIT = 8000;

/** Folders that hold no sources: at any depth, the index never enters them and listings leave them out. */
export const FILE_INDEX_IGNORED_DIRS: ReadonlySet<string> = new Set([
  ".git",
  "node_modules",
  "dist",
  "build",
  "out",
  "coverage",
  ".next",
  ".turbo",
  ".cache",
]);

const { compare } = new Intl.Collator();

/**
 * The project's files for mentions and quick open, newest first. The walk ends at the limit, so a larger project
 * answers with the files met first, not with its newest. Links are neither indexed nor followed.
 */
export async function listProjectFiles(projectFolder: string, limit?: number): Promise<ProjectFileEntry[]> {
  const most = Number.isFinite(limit)
    ? Math.min(Math.max(Math.floor(limit as number), 1), FILE_INDEX_MAX_LIMIT)
    : FILE_INDEX_DEFAULT_LIMIT;
  const files: ProjectFileEntry[] = [];
  const folders = [""];
  while (folders.length > 0 && files.length < most) {
    const folder = folders.pop() as string;
    const entries = await listEntries(join(projectFolder, folder));
    const paths = entries.filter((entry) => entry.isFile()).map((entry) => folder + entry.name);
    files.push(...(await withTimes(projectFolder, paths.slice(0, most - files.length))));
    for (const entry of entries) {
      if (entry.isDirectory() && !FILE_INDEX_IGNORED_DIRS.has(entry.name)) folders.push(`${folder}${entry.name}/`);
    }
  }
  return files.sort((a, b) => b.updatedAtMs - a.updatedAtMs || compare(a.path, b.path));
}

/** More files in one folder than this are never needed; reading on would hold up the core for nothing. */
const ENOUGH_FILES = 2 * FILE_INDEX_MAX_LIMIT;

/** Sorted by name. A folder that can't be listed counts as empty. */
async function listEntries(folder: string): Promise<Dirent[]> {
  const entries: Dirent[] = [];
  let files = 0;
  try {
    for await (const entry of await opendir(folder, { bufferSize: 512 })) {
      entries.push(entry);
      if (entry.isFile() && ++files === ENOUGH_FILES) break;
    }
  } catch {
    // What was read so far still counts.
  }
  return entries.sort((a, b) => (a.name < b.name ? -1 : 1));
}

async function withTimes(projectFolder: string, paths: string[]): Promise<ProjectFileEntry[]> {
  const files: ProjectFileEntry[] = [];
  // A few hundred at a time, so that the core can do other things in between.
  for (let start = 0; start < paths.length; start += 500) {
    const some = paths.slice(start, start + 500).map(async (path) => {
      const updatedAtMs = await stat(join(projectFolder, path)).then(
        ({ mtimeMs }) => (Number.isFinite(mtimeMs) ? mtimeMs : 0),
        () => 0,
      );
      return { path, updatedAtMs };
    });
    files.push(...(await Promise.all(some)));
  }
  return files;
}

/** One folder for the file tree, folders first; a blank path is the project folder. */
export async function listProjectDirectory(projectFolder: string, path = ""): Promise<ProjectDirectoryEntry[]> {
  const folder = path.trim() ? resolveProjectRelativePath(projectFolder, path) : undefined;
  const absolutePath = folder?.absolutePath ?? projectFolder;
  if (!(await stat(absolutePath)).isDirectory()) throw new Error("Path is not a directory.");
  const entries = await readdir(absolutePath, { withFileTypes: true });
  return entries
    .filter((entry) => entry.isFile() || (entry.isDirectory() && !FILE_INDEX_IGNORED_DIRS.has(entry.name)))
    .map(
      (entry): ProjectDirectoryEntry => ({
        name: entry.name,
        path: folder ? `${folder.normalizedRelative}/${entry.name}` : entry.name,
        kind: entry.isDirectory() ? "folder" : "file",
      }),
    )
    .sort((a, b) => (a.kind === b.kind ? compare(a.name, b.name) : a.kind === "folder" ? -1 : 1));
}
