import { spawn, spawnSync } from "node:child_process";
import type { Readable } from "node:stream";

/** The shell waits for this process to end, however that happens, and takes the display with it. */
const xvfb = "Xvfb -displayfd 3 -screen 0 1920x1200x24 -nolisten tcp & exec 3>&-; read -r _; kill $!";

/**
 * Gives the tests a display to open windows on: the one that is there, else an Xvfb of their own, else none, and the
 * windows run headless. Ends with the process.
 */
export async function ensureDisplay(): Promise<void> {
  if (process.platform !== "linux" || process.env.DISPLAY || spawnSync("which", ["Xvfb"]).status !== 0) return;
  const server = spawn("sh", ["-c", xvfb], { stdio: ["pipe", "ignore", "ignore", "pipe"] });
  const answer = server.stdio[3] as Readable;
  // Xvfb finds a free number itself and tells it when it is ready.
  const number = await new Promise<string>((resolve, reject) => {
    answer.once("data", (text: Buffer) => resolve(text.toString().trim()));
    answer.once("end", () => reject(new Error("Xvfb ended at once.")));
  });
  process.env.DISPLAY = `:${number}`;
  server.unref();
  for (const pipe of [server.stdin, answer]) (pipe as unknown as { unref(): void }).unref();
}
