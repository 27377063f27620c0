import { isAbsolute, relative, resolve, sep } from "node:path";

/** The absolute path without "." and ".." segments; a relative one starts at the core's working folder. */
export function normalizePath(path: string): string {
  return resolve(path);
}

/**
 * Whether the candidate is the root or lies below it, by the text of two absolute paths: links are not followed.
 * A name directly below the root that begins with two dots counts as outside.
 */
export function isPathInside(root: string, candidate: string): boolean {
  const path = relative(root, candidate);
  return !path.startsWith("..") && !isAbsolute(path);
}

export interface ProjectPath {
  absolutePath: string;
  /** With "/" between the names, on every system. */
  normalizedRelative: string;
}

/**
 * The guard in front of every file operation of a project: answers where the path leads, or refuses it when that is
 * the project folder itself or outside. It reads the text only, so a link inside the project may lead out of it.
 */
export function resolveProjectRelativePath(projectFolder: string, path: string): ProjectPath {
  const wanted = path.replaceAll("\\", "/").trim();
  if (!wanted) throw new Error("File path is required.");
  if (isAbsolute(wanted)) throw new Error("File path must be project-relative.");
  const absolutePath = resolve(projectFolder, wanted);
  const normalizedRelative = toForwardSlashes(relative(projectFolder, absolutePath));
  if (isAbsolute(normalizedRelative) || normalizedRelative.split("/")[0] === "..") {
    throw new Error("File path is outside project root.");
  }
  if (!normalizedRelative) throw new Error("Invalid file path.");
  return { absolutePath, normalizedRelative };
}

function toForwardSlashes(path: string): string {
  return path.split(sep).join("/");
}
