import { mkdirSync } from "node:fs";
import { join } from "node:path";

/** The per-user data folder. It holds tokens and environment variables, so what is made in it is for its user alone. */
export interface AppPaths {
  userData: string;
  dbPath: string;
  /** One folder per thread. */
  threadsDir: string;
}

export interface ThreadDataPaths {
  threadDir: string;
  eventsPath: string;
  ptyLogPath: string;
}

/** Creates the data folder when it is missing. */
export function createAppPaths(userData: string): AppPaths {
  const threadsDir = join(userData, "threads");
  mkdirSync(threadsDir, { recursive: true, mode: 0o700 });
  return { userData, dbPath: join(userData, "tamsel.db"), threadsDir };
}

export function threadDataPaths(threadsDir: string, threadId: string): ThreadDataPaths {
  const threadDir = join(threadsDir, threadId);
  return { threadDir, eventsPath: join(threadDir, "events.jsonl"), ptyLogPath: join(threadDir, "pty.log") };
}

/** The same for a caller that wants to put files there: creates the thread's folder. */
export function getThreadDataPath(threadsDir: string, threadId: string): ThreadDataPaths {
  const paths = threadDataPaths(threadsDir, threadId);
  mkdirSync(paths.threadDir, { recursive: true, mode: 0o700 });
  return paths;
}
