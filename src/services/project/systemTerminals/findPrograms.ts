import { isAbsolute } from "node:path";
import { loginEnvironment } from "../../../utils/loginEnvironment.ts";
import { run } from "../../../utils/run.ts";
import { findCommandInPath } from "../../../utils/searchPath.ts";

const PROBE_MS = 5_000;

/** Where terminals are installed besides the search path, a Flatpak sandbox's view of its host included. */
const MORE_FOLDERS = "/usr/bin:/usr/local/bin:/bin:/app/bin:/var/run/host/usr/bin:/var/run/host/bin";

const LOOK_UP = `PATH="$1:$PATH:${MORE_FOLDERS}"; shift
for name do path=$(command -v "$name") && printf '\\n%s\\t%s\\n' "$name" "$path"; done; exit 0`;

/**
 * The full paths of those programs that are installed, looked up by one child process, so that the core goes on
 * working. The login shell's folders count too: a desktop session often knows fewer than the user's terminal.
 */
export async function findPrograms(names: readonly string[]): Promise<Map<string, string>> {
  if (process.platform === "win32") return findOnWindows(names);
  const { stdout } = await run("sh", ["-c", LOOK_UP, "sh", process.env.PATH ?? "", ...names], {
    env: await loginEnvironment(),
    timeoutMs: PROBE_MS,
  });
  const lines = stdout.split("\n").map((line) => line.split("\t") as [string, string]);
  return new Map(lines.filter(([name, path]) => names.includes(name) && path?.startsWith("/")));
}

async function findOnWindows(names: readonly string[]): Promise<Map<string, string>> {
  const paths = await Promise.all(
    names.map(async (name) => {
      if (isAbsolute(name)) return findCommandInPath(name);
      const { code, stdout } = await run("where", [name], { timeoutMs: PROBE_MS });
      return code === 0 ? stdout.split(/\r?\n/)[0]?.trim() : undefined;
    }),
  );
  return new Map(names.flatMap((name, index) => (paths[index] ? [[name, paths[index]]] : [])));
}

/** Whether macOS knows an application of this name. */
export async function macAppExists(name: string): Promise<boolean> {
  return (await run("open", ["-Ra", name], { timeoutMs: PROBE_MS })).code === 0;
}

/** Those programs that the host of a Flatpak sandbox has. */
export async function findOnFlatpakHost(names: readonly string[]): Promise<Set<string>> {
  const found = await Promise.all(
    names.map(async (name) => {
      const { code } = await run("flatpak-spawn", ["--host", "which", name], { timeoutMs: PROBE_MS });
      return code === 0 ? [name] : [];
    }),
  );
  return new Set(found.flat());
}
