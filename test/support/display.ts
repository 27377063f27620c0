import { type ChildProcess, spawn, spawnSync } from "node:child_process";

let display: ChildProcess | null = null;

/**
 * Gives the tests a display to open windows on: the one that is there, else an Xvfb of their own, else none, and the
 * windows run headless. Ends with the process.
 */
export async function ensureDisplay(): Promise<void> {
  if (process.platform !== "linux" || process.env.DISPLAY || spawnSync("which", ["Xvfb"]).status !== 0) return;
  // Xvfb finds a free number itself and writes it to the descriptor when it is ready.
  const server = spawn("Xvfb", ["-displayfd", "3", "-screen", "0", "1920x1200x24", "-nolisten", "tcp"], {
    stdio: ["ignore", "ignore", "ignore", "pipe"],
  });
  display = server;
  process.once("exit", () => display?.kill());
  const number = await new Promise<string>((resolve, reject) => {
    server.once("error", reject);
    server.once("exit", () => reject(new Error("Xvfb ended at once.")));
    server.stdio[3]!.once("data", (text: Buffer) => resolve(text.toString().trim()));
  });
  process.env.DISPLAY = `:${number}`;
  server.unref();
  (server.stdio[3] as unknown as { unref(): void }).unref();
}
