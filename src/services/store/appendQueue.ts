import { appendFile, mkdir } from "node:fs/promises";
import { dirname } from "node:path";

export interface AppendQueue {
  append(path: string, text: string): void;
  /** Done when everything queued before the call is written or has failed. */
  flush(): Promise<void>;
}

async function write(path: string, text: string): Promise<void> {
  const add = () => appendFile(path, text, { mode: 0o600 });
  await add().catch(async (error: NodeJS.ErrnoException) => {
    if (error.code !== "ENOENT") throw error;
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await add();
  });
}

/**
 * Appends to files in the order of the calls, without blocking. Texts that arrive while a file is being written go out
 * together in its next write. A failed write is dropped: these files are a record beside the database.
 */
export function createAppendQueue(): AppendQueue {
  const waiting = new Map<string, string[]>();
  const last = new Map<string, Promise<void>>();

  return {
    append(path, text) {
      const batch = waiting.get(path);
      if (batch) {
        batch.push(text);
        return;
      }
      const texts = [text];
      waiting.set(path, texts);
      const writing = (last.get(path) ?? Promise.resolve()).then(async () => {
        waiting.delete(path);
        await write(path, texts.join("")).catch(() => {});
        if (last.get(path) === writing) last.delete(path);
      });
      last.set(path, writing);
    },
    async flush() {
      await Promise.all(last.values());
    },
  };
}
