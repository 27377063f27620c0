import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import type { DiscoveredRepository } from "../../../shared/records/index.ts";
import { runGit } from "./run.ts";

const { compare } = new Intl.Collator();

/**
 * The repositories below a folder (or the folder itself), by name. Hidden folders and links are not entered, nor is
 * anything inside a repository.
 */
export async function discoverRepositories(root: string, maxDepth = 4): Promise<DiscoveredRepository[]> {
  const found: string[] = [];
  let level = [root];
  for (let depth = 0; level.length > 0; depth++) {
    const next: string[] = [];
    await inBatches(level, 100, async (folder) => {
      const names = await listFolders(folder);
      if (names.includes(".git")) found.push(folder);
      else if (depth < maxDepth) {
        for (const name of names) if (!name.startsWith(".")) next.push(join(folder, name));
      }
    });
    level = next;
  }
  const repositories: DiscoveredRepository[] = [];
  await inBatches(found, 8, async (path) => void repositories.push(await describe(path)));
  return repositories.sort((a, b) => compare(a.name, b.name) || compare(a.path, b.path));
}

/** Some at a time: a home folder has a hundred thousand folders, and the core has other things to do. */
async function inBatches<T>(items: readonly T[], size: number, work: (item: T) => Promise<void>): Promise<void> {
  for (let start = 0; start < items.length; start += size) {
    await Promise.all(items.slice(start, start + size).map(work));
  }
}

async function listFolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

async function describe(path: string): Promise<DiscoveredRepository> {
  const origin = await runGit(path, ["remote", "get-url", "origin"], { read: true });
  return { name: basename(path), path, ...(origin.ok && origin.stdout && { remoteUrl: origin.stdout }) };
}
