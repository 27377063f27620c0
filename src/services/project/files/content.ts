import type { ProjectFileContent } from "../../../shared/records/index.ts";
import { resolveProjectRelativePath } from "./paths.ts";
import { readText, writeText } from "./text.ts";

/** The largest file that the editor opens or saves. */
const MAX_BYTES = 1024 * 1024;

/** Opens a text file for the editor. */
export async function readProjectFile(projectFolder: string, path: string): Promise<ProjectFileContent> {
  const { absolutePath, normalizedRelative } = resolveProjectRelativePath(projectFolder, path);
  const file = await readText(absolutePath, {
    bytes: MAX_BYTES,
    noFile: "File path is not a file.",
    tooLarge: "File is too large to open in editor.",
  });
  return { path: normalizedRelative, ...file };
}

/**
 * Replaces a file's whole content, or creates the file and the folders above it. Writes of one file never overlap.
 * With `createOnly` it fails and leaves everything as it is when something exists at the path.
 */
export async function writeProjectFile(
  projectFolder: string,
  path: string,
  content: string,
  { createOnly }: { createOnly?: boolean } = {},
): Promise<{ ok: true; mtimeMs: number }> {
  if (Buffer.byteLength(content) > MAX_BYTES) throw new Error("File is too large to save.");
  const { absolutePath, normalizedRelative } = resolveProjectRelativePath(projectFolder, path);
  try {
    return { ok: true, mtimeMs: await writeText(absolutePath, content, createOnly ? "wx" : "w") };
  } catch (error) {
    const { code, syscall } = error as NodeJS.ErrnoException;
    throw code === "EEXIST" && syscall === "open" ? new Error(`"${normalizedRelative}" already exists.`) : error;
  }
}
