import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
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

/** Asks the core that holds the folder to show itself. False: nobody listens. */
function activate(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.end("activate"));
    socket.once("error", () => resolve(false));
    socket.once("close", (failed) => resolve(!failed));
    socket.resume();
  });
}

/** A database opened exclusively is the one file lock that Node.js has on every system. Null: somebody else has it. */
function tryLock(file: string): DatabaseSync | null {
  const lock = new DatabaseSync(file);
  try {
    lock.exec("PRAGMA locking_mode = EXCLUSIVE; BEGIN EXCLUSIVE");
    return lock;
  } catch {
    lock.close();
    return null;
  }
}

export interface DataDirLock {
  /** From now on another start waits until the folder is free. */
  stopListening(): void;
  release(): void;
}

/**
 * Makes this process the only core on a data folder, or answers null if there is one already: that one has been
 * activated then. The system gives the lock up when a process dies, however that happens.
 */
export async function lockDataDir(dataDir: string, onActivate: () => void): Promise<DataDirLock | null> {
  const address = addressFor(dataDir);
  const file = join(dataDir, "running.lock");
  let lock = tryLock(file);
  // Whoever has the lock and doesn't listen is just starting or just ending.
  for (let attempt = 0; !lock; attempt++) {
    if (await activate(address)) return null;
    if (attempt === 100)
      throw new Error(`Another process holds ${dataDir} and doesn't answer. End it and start again.`);
    await new Promise((resolve) => setTimeout(resolve, 100));
    lock = tryLock(file);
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
  return { stopListening: () => server.close(), release: () => lock.close() };
}
