import { accessSync, constants, statSync } from "node:fs";
import { homedir } from "node:os";
import { delimiter, dirname, extname, isAbsolute, join } from "node:path";

export type Environment = Record<string, string | undefined>;

const isWindows = process.platform === "win32";

/** The folders of the search path as they stand there, trimmed, blanks dropped. */
export function splitSearchPath(env: Environment = process.env): string[] {
  return searchPathOf(env)
    .split(delimiter)
    .map((folder) => folder.trim())
    .filter(Boolean);
}

/** Windows ignores the case of variable names, a copied environment doesn't: `PATH` and `Path` are one name there. */
function searchPathOf(env: Environment): string {
  if (env.PATH || !isWindows) return env.PATH || env.Path || "";
  const name = Object.keys(env).find((key) => key.toUpperCase() === "PATH" && env[key]);
  return (name && env[name]) || "";
}

/** A copy of the environment with another search path. */
export function withSearchPath(env: Environment, folders: readonly string[]): Environment {
  const path = folders.join(delimiter);
  if (!isWindows) return { ...env, PATH: path };
  const others = Object.entries(env).filter(([name]) => name.toUpperCase() !== "PATH");
  return { ...Object.fromEntries(others), PATH: path, Path: path };
}

/** False too for what can't be examined, as the names under which the Windows store offers its programs. */
function isProgram(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/**
 * The full path of a program, or nothing. `moreFolders` are searched after the search path. On Windows a name without
 * an extension is tried with those of programs and batch files.
 */
export function findCommandInPath(
  command: string,
  env: Environment = process.env,
  moreFolders: readonly string[] = [],
): string | undefined {
  if (!command.trim()) return undefined;
  const names =
    isWindows && !extname(command) ? [".exe", ".com", ".cmd", ".bat"].map((end) => command + end) : [command];
  if (isAbsolute(command)) return names.find(isProgram);
  for (const folder of [...splitSearchPath(env), ...moreFolders]) {
    const found = names.map((name) => join(folder, name)).find(isProgram);
    if (found) return found;
  }
  return undefined;
}

function defaultFolders(env: Environment): string[] {
  const home = homedir();
  const own = dirname(process.execPath);
  switch (process.platform) {
    case "darwin":
      return [
        own,
        "/opt/homebrew/bin",
        "/usr/local/bin",
        "/usr/bin",
        "/bin",
        "/usr/sbin",
        "/sbin",
        join(home, ".volta", "bin"),
        join(home, "bin"),
      ];
    case "win32":
      return [
        own,
        join(env.ProgramFiles ?? "C:\\Program Files", "nodejs"),
        join(env["ProgramFiles(x86)"] ?? "C:\\Program Files (x86)", "nodejs"),
        join(home, "AppData", "Roaming", "npm"),
      ];
    default:
      return [
        own,
        "/home/linuxbrew/.linuxbrew/bin",
        "/home/linuxbrew/.linuxbrew/sbin",
        join(home, ".linuxbrew", "bin"),
        join(home, ".linuxbrew", "sbin"),
        "/usr/local/bin",
        "/usr/bin",
        "/bin",
        join(home, ".local", "bin"),
        join(home, "bin"),
      ];
  }
}

/** False for what exists and is no folder, or can't be read; a folder may still be created later. */
function mayBeFolder(path: string): boolean {
  try {
    return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? true;
  } catch {
    return false;
  }
}

/**
 * The environment with the system's usual program folders behind the user's own: a desktop session often knows fewer
 * of them than a login shell. Applying it twice changes nothing more.
 */
export function withRuntimePath(env: Environment): Environment {
  const folders = [...searchPathOf(env).split(delimiter), ...defaultFolders(env)]
    .map((folder) => folder.trim().replace(/^"+|"+$/g, ""))
    .filter((folder) => folder !== "");
  return withSearchPath(env, [...new Set(folders)].filter(mayBeFolder));
}

/**
 * What `npm start` adds for its script is not the user's: agents and project actions would find our packages before
 * their own, and version managers refuse to work beside `npm_config_prefix`.
 */
export function withoutNpmScript(env: Environment): Environment {
  if (!env.npm_lifecycle_event) return env;
  const ownBins: string[] = [];
  for (let folder = env.npm_package_json ? dirname(env.npm_package_json) : ""; folder; folder = dirname(folder)) {
    ownBins.push(join(folder, "node_modules", ".bin"));
    if (folder === dirname(folder)) break;
  }
  const added = /^npm_(package|lifecycle)_|^npm_config_(prefix|local_prefix|global_prefix|node_gyp|user_agent)$/;
  const names = new Set(["npm_command", "npm_execpath", "npm_node_execpath", "INIT_CWD", "NODE"]);
  const kept = Object.entries(env).filter(([name]) => !names.has(name) && !added.test(name));
  const folders = splitSearchPath(env).filter(
    (folder) => !ownBins.includes(folder) && !/@npmcli[\\/]run-script[\\/]lib[\\/]node-gyp-bin$/.test(folder),
  );
  return withSearchPath(Object.fromEntries(kept), folders);
}

/** Called once, before anything else is built: every later child inherits the result. */
export function applyRuntimePathToProcessEnv(): void {
  const wanted = withRuntimePath(withoutNpmScript(process.env));
  for (const name of Object.keys(process.env)) if (!(name in wanted)) delete process.env[name];
  for (const [name, value] of Object.entries(wanted)) if (process.env[name] !== value) process.env[name] = value;
}
