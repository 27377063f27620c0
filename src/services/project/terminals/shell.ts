import { findCommandInPath } from "../../../utils/searchPath.ts";

const POSIX_SHELLS = ["/bin/bash", "/usr/bin/bash", "/bin/sh", "/usr/bin/sh", "/bin/zsh", "/usr/bin/zsh"];

/** How an action's command text is run: by the user's login shell, so that it finds what a terminal would find. */
export function shellOf(command: string): { file: string; args: string[] | string } | undefined {
  // A single text, or the quotes in the command would be escaped once more.
  if (process.platform === "win32") return { file: "cmd.exe", args: `/d /s /c "${command}"` };
  for (const shell of [process.env.SHELL ?? "", ...POSIX_SHELLS]) {
    const file = findCommandInPath(shell);
    if (file) return { file, args: ["-lc", command] };
  }
  return undefined;
}
