import { existsSync } from "node:fs";
import { createRequire } from "node:module";
import { dirname, join } from "node:path";
import { type Environment, splitSearchPath, withSearchPath } from "./searchPath.ts";

const isWindows = process.platform === "win32";

/** Per operating system and processor: the target triple and the package that carries the programs. */
const PLATFORM_TARGETS: Record<string, { triple: string; packageName: string }> = {
  "darwin-arm64": { triple: "aarch64-apple-darwin", packageName: "@openai/codex-darwin-arm64" },
  "darwin-x64": { triple: "x86_64-apple-darwin", packageName: "@openai/codex-darwin-x64" },
  "linux-arm64": { triple: "aarch64-unknown-linux-musl", packageName: "@openai/codex-linux-arm64" },
  "linux-x64": { triple: "x86_64-unknown-linux-musl", packageName: "@openai/codex-linux-x64" },
  "win32-arm64": { triple: "aarch64-pc-windows-msvc", packageName: "@openai/codex-win32-arm64" },
  "win32-x64": { triple: "x86_64-pc-windows-msvc", packageName: "@openai/codex-win32-x64" },
};
const target = PLATFORM_TARGETS[`${process.platform}-${process.arch}`];
const fileName = (program: string) => (isWindows ? `${program}.exe` : program);

/** The application's own folder: a `codex-bin` folder and the installed packages are looked for from there. */
const applicationRoot = join(import.meta.dirname, "..", "..");

/** The programs in the running system's package, which package managers may nest below the Codex package. */
function packagedPrograms(root: string): string | undefined {
  if (!target) return undefined;
  const manifest = `${target.packageName}/package.json`;
  const ofApplication = createRequire(join(root, "package.json"));
  const resolveFrom = (require: NodeJS.Require) => join(dirname(require.resolve(manifest)), "vendor", target.triple);
  try {
    const ofCodex = createRequire(ofApplication.resolve("@openai/codex/package.json"));
    try {
      return resolveFrom(ofCodex);
    } catch {
      return resolveFrom(ofApplication);
    }
  } catch {
    return undefined;
  }
}

const existing = (path: string | undefined) => (path && existsSync(path) ? path : undefined);

/** The Codex program that ships with the application; nothing leaves callers with "codex" from the search path. */
export function resolveCodexBinaryPath(root = applicationRoot): string | undefined {
  const name = fileName("codex");
  const unpacked = existing(target && join(root, "codex-bin", target.triple, name));
  if (unpacked) return unpacked;
  const programs = packagedPrograms(root);
  return existing(programs && join(programs, "codex", name));
}

/** The ripgrep program that ships with the application. */
export function resolveBundledRipgrepBinaryPath(root = applicationRoot): string | undefined {
  const programs = packagedPrograms(root);
  return existing(programs && join(programs, "path", fileName("rg")));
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
