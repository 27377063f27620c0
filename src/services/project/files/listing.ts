import { type Dirent, stat } from "node:fs";
import { opendir, readdir, stat as statOf } from "node:fs/promises";
import { join } from "node:path";
import type { ProjectDirectoryEntry, ProjectFileEntry } from "../../../shared/records/index.ts";
import { resolveProjectRelativePath } from "./paths.ts";

const FILE_INDEX_DEFAULT_LIMIT = 3000;
const FILE_INDEX_MAX_LIMIT = 8000;

/** Folders that hold no sources: at any depth, the index never enters them and listings leave them out. */
const FILE_INDEX_IGNORED_DIRS: ReadonlySet<string> = new Set([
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
  let timing = Promise.resolve();
  while (folders.length > 0 && files.length < most) {
    const folder = folders.pop() as string;
    const entries = await listEntries(join(projectFolder, folder));
    const found = entries
      .filter((entry) => entry.isFile())
      .slice(0, most - files.length)
      .map((entry): ProjectFileEntry => ({ path: folder + entry.name, updatedAtMs: 0 }));
    files.push(...found);
    for (const entry of entries) {
      if (entry.isDirectory() && !FILE_INDEX_IGNORED_DIRS.has(entry.name)) folders.push(`${folder}${entry.name}/`);
    }
    // The walk goes on while the times are read, some hundred at once so that the core can do other things in between.
    for (let start = 0; start < found.length; start += 500) {
      await timing;
      timing = readTimes(projectFolder, found.slice(start, start + 500));
    }
  }
  await timing;
  return files.sort((a, b) => b.updatedAtMs - a.updatedAtMs || compare(a.path, b.path));
}

/**
 * Sorted by name. A folder that can't be listed counts as empty, and one with more files than any index is cut: listing
 * a hundred thousand at once would hold up the core.
 */
async function listEntries(folder: string): Promise<Dirent[]> {
  const entries: Dirent[] = [];
  let files = 0;
  try {
    for await (const entry of await opendir(folder, { bufferSize: 512 })) {
      entries.push(entry);
      if (entry.isFile() && ++files === FILE_INDEX_MAX_LIMIT) break;
    }
  } catch {
    // What was read so far still counts.
  }
  return entries.sort((a, b) => (a.name < b.name ? -1 : 1));
}

/** Fills in the times that can be read. With callbacks: thousands of promises would cost more than the calls. */
function readTimes(projectFolder: string, files: ProjectFileEntry[]): Promise<void> {
  let left = files.length;
  return new Promise((resolve) => {
    for (const file of files) {
      stat(`${projectFolder}/${file.path}`, (error, status) => {
        if (!error && Number.isFinite(status.mtimeMs)) file.updatedAtMs = status.mtimeMs;
        if (--left === 0) resolve();
      });
    }
  });
}

/** One folder for the file tree, folders first; a blank path is the project folder. */
export async function listProjectDirectory(projectFolder: string, path = ""): Promise<ProjectDirectoryEntry[]> {
  const folder = path.trim() ? resolveProjectRelativePath(projectFolder, path) : undefined;
  const absolutePath = folder?.absolutePath ?? projectFolder;
  if (!(await statOf(absolutePath)).isDirectory()) throw new Error("Path is not a directory.");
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
