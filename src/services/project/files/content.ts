import { mkdir, readFile, stat, writeFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { ProjectFileContent } from "../../../shared/records/index.ts";
import { resolveProjectRelativePath } from "./paths.ts";
import { decodeText } from "./text.ts";
import { writeInTurn, writesToEnd } from "./writes.ts";

/** The largest file that the editor opens or saves. */
export const PROJECT_FILE_MAX_BYTES = 1024 * 1024;

/** Opens a text file for the editor. */
export async function readProjectFile(projectFolder: string, path: string): Promise<ProjectFileContent> {
  const { absolutePath, normalizedRelative } = resolveProjectRelativePath(projectFolder, path);
  await writesToEnd(absolutePath);
  const status = await stat(absolutePath);
  if (!status.isFile()) throw new Error("File path is not a file.");
  if (status.size > PROJECT_FILE_MAX_BYTES) throw new Error("File is too large to open in editor.");
  const content = decodeText(await readFile(absolutePath));
  if (content === undefined) throw new Error("Binary files are not supported.");
  return { path: normalizedRelative, content, mtimeMs: modifiedAt(status) };
}

/**
 * Replaces a file's whole content, or creates the file and the folders above it. Writes of one file never overlap.
 * With `createOnly` it fails and leaves everything as it is when something exists at the path.
 */
export async function writeProjectFile(
  projectFolder: string,
  path: string,
  content: string,
  options: { createOnly?: boolean } = {},
): Promise<{ ok: true; mtimeMs: number }> {
  if (Buffer.byteLength(content) > PROJECT_FILE_MAX_BYTES) throw new Error("File is too large to save.");
  const { absolutePath, normalizedRelative } = resolveProjectRelativePath(projectFolder, path);
  return writeInTurn(absolutePath, async () => {
    await mkdir(dirname(absolutePath), { recursive: true });
    try {
      await writeFile(absolutePath, content, { flag: options.createOnly ? "wx" : "w" });
    } catch (error) {
      const taken = options.createOnly && (error as NodeJS.ErrnoException).code === "EEXIST";
      throw taken ? new Error(`"${normalizedRelative}" already exists.`) : error;
    }
    return { ok: true, mtimeMs: modifiedAt(await stat(absolutePath)) };
  });
}

function modifiedAt({ mtimeMs }: { mtimeMs: number }): number {
  return Number.isFinite(mtimeMs) ? mtimeMs : Date.now();
}
