import { join } from "node:path";
import { isPathInside, normalizePath } from "./paths.ts";
import { readText, writeText } from "./text.ts";

const MAX_BYTES = 256 * 1024;
const TOO_LARGE = "Skill document is too large.";

/**
 * Answers the absolute path of a skill document, or refuses it: a markdown file in the agent's skill folders or in one
 * of the given projects (those not archived). By the text of the path alone.
 */
function resolveSkillDocumentPath(path: string, projectFolders: readonly string[]): string {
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
  const { content } = await readText(resolveSkillDocumentPath(path, projectFolders), {
    bytes: MAX_BYTES,
    noFile: "Skill document path is not a file.",
    tooLarge: TOO_LARGE,
  });
  return { content };
}

/** Creates the document with the folders above it, or replaces its whole content. */
export async function writeSkillDocument(
  path: string,
  content: string,
  projectFolders: readonly string[],
): Promise<{ ok: true }> {
  const absolutePath = resolveSkillDocumentPath(path, projectFolders);
  if (Buffer.byteLength(content) > MAX_BYTES) throw new Error(TOO_LARGE);
  await writeText(absolutePath, content);
  return { ok: true };
}
