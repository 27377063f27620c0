import { createHash } from "node:crypto";
import { mkdirSync, rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";

/** Where the core that holds the folder listens for a second start. Socket paths have a short limit. */
function addressFor(dataDir: string): string {
  const name = createHash("sha256").update(dataDir).digest("hex").slice(0, 16);
  if (process.platform === "win32") return `\\\\.\\pipe\\desktop-${name}`;
  const inside = join(dataDir, "activate.sock");
  return inside.length < 100 ? inside : join(tmpdir(), `desktop-${name}.sock`);
}

/** Asks the core that holds the folder to show itself. It may be just starting, and not listen yet. */
async function activate(address: string): Promise<void> {
  for (let attempt = 0; attempt < 20; attempt++) {
    const reached = await new Promise<boolean>((resolve) => {
      const socket = connect(address, () => socket.end("activate"));
      socket.once("error", () => resolve(false));
      socket.once("close", (failed) => resolve(!failed));
      socket.resume();
    });
    if (reached) return;
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
}

/**
 * Makes this process the only core on a data folder and answers how to give it up, or null if there is one already:
 * that one has been activated then. The system gives the lock up when a process dies, however that happens.
 */
export async function lockDataDir(dataDir: string, onActivate: () => void): Promise<(() => void) | null> {
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const address = addressFor(dataDir);
  // A database opened exclusively is the one file lock that Node.js has on every system.
  const lock = new DatabaseSync(join(dataDir, "running.lock"));
  try {
    lock.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
  } catch {
    lock.close();
    await activate(address);
    return null;
  }
  if (process.platform !== "win32") rmSync(address, { force: true });
  const server = createServer((socket) => {
    socket.once("data", () => onActivate());
    socket.on("error", () => {});
    socket.end();
  });
  await new Promise<void>((resolve, reject) => {
    server.once("error", reject);
    server.listen(address, resolve);
  });
  server.unref();
  return () => {
    server.close();
    lock.close();
  };
}
