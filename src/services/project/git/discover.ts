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
    const listings = await Promise.all(level.map(listFolders));
    const next: string[] = [];
    for (const [i, folder] of level.entries()) {
      const names = listings[i]!;
      if (names.includes(".git")) found.push(folder);
      else if (depth < maxDepth) {
        for (const name of names) if (!name.startsWith(".")) next.push(join(folder, name));
      }
    }
    level = next;
  }
  const repositories: DiscoveredRepository[] = [];
  // A few at a time: each costs a login shell.
  for (let start = 0; start < found.length; start += 8) {
    repositories.push(...(await Promise.all(found.slice(start, start + 8).map(describe))));
  }
  return repositories.sort((a, b) => compare(a.name, b.name));
}

async function listFolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map((entry) => entry.name);
}

async function describe(path: string): Promise<DiscoveredRepository> {
  const origin = await runGit(path, ["remote", "get-url", "origin"], { read: true });
  return { name: basename(path), path, ...(origin.ok && origin.stdout && { remoteUrl: origin.stdout }) };
}
