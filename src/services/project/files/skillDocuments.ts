import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isPathInside, normalizePath } from "./paths.ts";
import { decodeText } from "./text.ts";
import { writeInTurn, writesToEnd } from "./writes.ts";

export const SKILL_DOC_MAX_BYTES = 256 * 1024;

/**
 * Answers the absolute path of a skill document, or refuses it: a markdown file in the agent's skill folders or in one
 * of the given projects (those not archived). By the text of the path alone.
 */
export function resolveSkillDocumentPath(path: string, projectFolders: readonly string[]): string {
  const wanted = path.trim();
  if (!wanted) throw new Error("Skill document path is required.");
  const absolutePath = normalizePath(wanted);
  if (!absolutePath.toLowerCase().endsWith(".md")) {
    throw new Error("Only markdown skill documents are supported.");
  }
  const roots = [...skillFolders(), ...projectFolders].map(normalizePath);
  if (!roots.some((root) => isPathInside(root, absolutePath))) {
    throw new Error("Skill document path is outside allowed roots.");
  }
  return absolutePath;
}

function skillFolders(): string[] {
  const codexHome = process.env.CODEX_HOME?.trim();
  const home = process.env.USERPROFILE?.trim() || process.env.HOME?.trim();
  return [...(codexHome ? [join(codexHome, "skills")] : []), ...(home ? [join(home, ".codex", "skills")] : [])];
}

export async function readSkillDocument(path: string, projectFolders: readonly string[]): Promise<{ content: string }> {
  const absolutePath = resolveSkillDocumentPath(path, projectFolders);
  await writesToEnd(absolutePath);
  const status = await stat(absolutePath);
  if (!status.isFile()) throw new Error("Skill document path is not a file.");
  if (status.size > SKILL_DOC_MAX_BYTES) throw new Error("Skill document is too large.");
  const content = decodeText(await readFile(absolutePath));
  if (content === undefined) throw new Error("Binary files are not supported.");
  return { content };
}

/** Creates the document with the folders above it, or replaces its whole content. */
export async function writeSkillDocument(
  path: string,
  content: string,
  projectFolders: readonly string[],
): Promise<{ ok: true }> {
  const absolutePath = resolveSkillDocumentPath(path, projectFolders);
  if (Buffer.byteLength(content) > SKILL_DOC_MAX_BYTES) throw new Error("Skill document is too large.");
  await writeInTurn(absolutePath, async () => {
    await mkdir(dirname(absolutePath), { recursive: true });
    await writeFile(absolutePath, content);
  });
  return { ok: true };
}
