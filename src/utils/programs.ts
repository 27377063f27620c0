import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { type Environment, splitSearchPath, withSearchPath } from "./searchPath.ts";

const isWindows = process.platform === "win32";

/** Per operating system and processor: the target triple and the package that carries the programs. */
export const PLATFORM_TARGETS: Record<string, { triple: string; packageName: string }> = {
  "darwin-arm64": { triple: "aarch64-apple-darwin", packageName: "@openai/codex-darwin-arm64" },
  "darwin-x64": { triple: "x86_64-apple-darwin", packageName: "@openai/codex-darwin-x64" },
  "linux-arm64": { triple: "aarch64-unknown-linux-musl", packageName: "@openai/codex-linux-arm64" },
  "linux-x64": { triple: "x86_64-unknown-linux-musl", packageName: "@openai/codex-linux-x64" },
  "win32-arm64": { triple: "aarch64-pc-windows-msvc", packageName: "@openai/codex-win32-arm64" },
  "win32-x64": { triple: "x86_64-pc-windows-msvc", packageName: "@openai/codex-win32-x64" },
};

export interface CodexPlatformTarget {
  triple: string;
  packageName: string;
  binaryName: string;
}

export function resolveCodexPlatformTarget(binaryName: string): CodexPlatformTarget | undefined {
  const target = PLATFORM_TARGETS[`${process.platform}-${process.arch}`];
  return target && { ...target, binaryName };
}

/** The application's own folder: a `codex-bin` folder and the installed packages are looked for from there. */
const applicationRoot = join(import.meta.dirname, "..", "..");

/** The folder of the running system's package, looked for beside the Codex package first, as package managers nest. */
function platformPackageRoot(packageName: string, root: string): string | undefined {
  const manifest = `${packageName}/package.json`;
  try {
    const ofApplication = createRequire(join(root, "package.json"));
    const ofCodex = createRequire(ofApplication.resolve("@openai/codex/package.json"));
    try {
      return dirname(ofCodex.resolve(manifest));
    } catch {
      return dirname(ofApplication.resolve(manifest));
    }
  } catch {
    return undefined;
  }
}

function existing(path: string | undefined): string | undefined {
  return path && existsSync(path) ? path : undefined;
}

/** The Codex program that ships with the application; nothing leaves callers with "codex" from the search path. */
export function resolveCodexBinaryPath(root = applicationRoot): string | undefined {
  const target = resolveCodexPlatformTarget(isWindows ? "codex.exe" : "codex");
  if (!target) return undefined;
  const packaged = existing(join(root, "codex-bin", target.triple, target.binaryName));
  if (packaged) return packaged;
  const packageRoot = platformPackageRoot(target.packageName, root);
  return existing(packageRoot && join(packageRoot, "vendor", target.triple, "codex", target.binaryName));
}

/** The ripgrep program that ships with the application. */
export function resolveBundledRipgrepBinaryPath(root = applicationRoot): string | undefined {
  const target = resolveCodexPlatformTarget(isWindows ? "rg.exe" : "rg");
  const packageRoot = target && platformPackageRoot(target.packageName, root);
  return existing(packageRoot && join(packageRoot, "vendor", target.triple, "path", target.binaryName));
}

/** Puts the shipped ripgrep at the head of an agent's search path, unless its folder is there already. */
export function withBundledRipgrepInPath(env: Environment, ripgrep = resolveBundledRipgrepBinaryPath()): Environment {
  if (!ripgrep) return env;
  const fold = (path: string) => (isWindows ? path.toLowerCase() : path);
  const folder = dirname(ripgrep);
  const folders = splitSearchPath(env);
  if (folders.some((present) => fold(present) === fold(folder))) return env;
  return withSearchPath(env, [folder, ...folders]);
}
