import { findCommandInPath } from "../../../utils/searchPath.ts";

const POSIX_SHELLS = ["/bin/bash", "/usr/bin/bash", "/bin/sh", "/usr/bin/sh", "/bin/zsh", "/usr/bin/zsh"];

interface ShellLaunch {
  file: string;
  args: string[] | string;
}

/** How an action's command text is run: by the user's login shell, so that it finds what a terminal would find. */
export function shellOf(command: string): ShellLaunch | undefined {
  // A single text, or the quotes in the command would be escaped once more.
  if (process.platform === "win32") return { file: "cmd.exe", args: `/d /s /c "${command}"` };
  for (const shell of [process.env.SHELL ?? "", ...POSIX_SHELLS]) {
    const file = findCommandInPath(shell);
    if (file) return { file, args: ["-lc", command] };
  }
  return undefined;
}

/**
 * The same, but beginning once the previous run and its children are gone, or after three seconds: a server that closes
 * in good order holds its port until then, and its successor would fail or move to another one.
 */
export function afterPreviousRun(previousPid: number, launch: ShellLaunch): ShellLaunch {
  if (typeof launch.args === "string") return launch;
  const wait = 'n=0; while [ $n -lt 60 ] && kill -s 0 -- "-$0" 2>/dev/null; do sleep 0.05; n=$((n+1)); done; exec "$@"';
  return { file: "/bin/sh", args: ["-c", wait, String(previousPid), launch.file, ...launch.args] };
}
