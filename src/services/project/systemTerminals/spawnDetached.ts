import { spawn } from "node:child_process";
import { newWindowCommandLine } from "../../../utils/quote.ts";

/** Starts a program that lives on without the core. False when it can't be started; never fails. */
export function spawnDetached(program: string, args: readonly string[], cwd: string): Promise<boolean> {
  // Windows gives a detached shell neither a window nor a keyboard; its command interpreter does. By its whole path, or
  // a "cmd.exe" in the folder would be started.
  const interpreter = process.env.ComSpec || "cmd.exe";
  const [file, fileArgs] =
    process.platform === "win32" ? [interpreter, newWindowCommandLine(program, args)] : [program, args];
  return new Promise((resolve) => {
    try {
      const child = spawn(file, fileArgs, { cwd, detached: true, stdio: "ignore", windowsVerbatimArguments: true });
      child.once("error", () => resolve(false));
      child.once("spawn", () => resolve(true));
      child.unref();
    } catch {
      resolve(false);
    }
  });
}
