import { spawn } from "node:child_process";
import { launchOf } from "../../../utils/run.ts";

/** Starts a program that lives on without the core. False when it can't be started; never fails. */
export function spawnDetached(program: string, args: readonly string[], cwd: string): Promise<boolean> {
  return new Promise((resolve) => {
    try {
      const launch = launchOf(program, args);
      const child = spawn(launch.program, launch.args, {
        cwd,
        detached: true,
        stdio: "ignore",
        windowsVerbatimArguments: launch.windowsVerbatimArguments,
      });
      child.once("error", () => resolve(false));
      child.once("spawn", () => resolve(true));
      child.unref();
    } catch {
      resolve(false);
    }
  });
}
