import { existsSync, readdirSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import type { WebClientSource } from "./webClient.ts";

/** Where the built client may lie: in the distribution, or else in a package of a source tree, in its own `dist`. */
interface BuildFolders {
  distRoot: string;
  repoRoot: string;
}

const root = resolve(import.meta.dirname, "../../..");
const ours: BuildFolders = { distRoot: join(root, "dist"), repoRoot: root };

/** The folder of the built web client; null when there is none. */
export function resolveServiceClientRootPath({ distRoot, repoRoot } = ours): string | null {
  const packages = join(repoRoot, "apps", "desktop");
  const index =
    indexIn(distRoot, "http-client") ??
    findClientIndex(distRoot) ??
    indexIn(packages, "http-client", "dist") ??
    findClientIndex(packages, "dist");
  return index && dirname(index);
}

/** What the HTTP service hands to browsers, decided once at start-up. */
export function resolveHttpApiWebClient(): WebClientSource | undefined {
  const devServerUrl = process.env.TAMSEL_HTTP_CLIENT_DEV_SERVER_URL?.trim();
  if (devServerUrl) return { devServerUrl };
  const staticRoot = resolveServiceClientRootPath();
  return staticRoot ? { staticRoot } : undefined;
}

function indexIn(...folders: string[]): string | null {
  const path = join(...folders, "index.html");
  return existsSync(path) ? path : null;
}

/** The client may go by another name: the first folder with "client" in it that holds a page. */
function findClientIndex(folder: string, ...below: string[]): string | null {
  if (!existsSync(folder)) return null;
  const clients = readdirSync(folder, { withFileTypes: true }).filter(
    (entry) => entry.isDirectory() && entry.name.toLowerCase().includes("client"),
  );
  for (const { name } of clients) {
    const index = indexIn(folder, name, ...below);
    if (index) return index;
  }
  return null;
}
