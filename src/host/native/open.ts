import { spawn } from "node:child_process";
import { extname } from "node:path";

/**
 * Hands something over to the system. Openers may stay as long as what they opened, so one that hasn't failed within a
 * second has done its work.
 */
function handOver(program: string, args: string[], exitCodeCounts = true): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: "ignore", detached: true });
    const timer = setTimeout(resolve, 1000);
    child.unref();
    child.once("error", (error) => {
      clearTimeout(timer);
      reject(new Error(`${program} could not be started: ${error.message}`));
    });
    child.once("exit", (code) => {
      clearTimeout(timer);
      if (code && exitCodeCounts) reject(new Error(`${program} failed with exit code ${code}.`));
      else resolve();
    });
  });
}

/** In the default browser. Refuses everything but http and https. */
export async function openUrl(text: string): Promise<void> {
  const url = URL.parse(text);
  if (!url || !/^https?:$/.test(url.protocol)) throw new Error(`Only web addresses can be opened, not "${text}".`);
  if (process.platform === "darwin") return handOver("open", [url.href]);
  if (process.platform === "win32") return handOver("rundll32", ["url.dll,FileProtocolHandler", url.href], false);
  return handOver("xdg-open", [url.href]);
}

/** In the system's file manager. */
export async function openFolder(path: string): Promise<void> {
  // A folder called "name.app" is a program there, and opening it would start it: such a folder is shown from outside.
  if (process.platform === "darwin") return handOver("open", extname(path) ? ["-R", path] : [path]);
  if (process.platform === "win32") return handOver("explorer.exe", [path], false);
  return handOver("xdg-open", [path]);
}
