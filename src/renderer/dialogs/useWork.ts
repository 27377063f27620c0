import { useCallback, useState } from "react";
import { useApp } from "../app.ts";
import { Refusal } from "../controllers/refusal.ts";

/** What a dialog has under way, and why the last attempt failed. */
export interface Work {
  busy: boolean;
  isRunning(name: string): boolean;
  error: string | null;
  /** Answers what went wrong; nothing when all went well. A failure also becomes a line of the log. */
  run(name: string, prefix: string, work: () => Promise<unknown>): Promise<Error | undefined>;
}

export function useWork(): Work {
  const { log } = useApp();
  const [running, setRunning] = useState<readonly string[]>([]);
  const [error, setError] = useState<string | null>(null);

  const run = useCallback<Work["run"]>(
    async (name, prefix, work) => {
      setRunning((names) => [...names, name]);
      setError(null);
      try {
        await work();
        return undefined;
      } catch (reason) {
        const failure = reason instanceof Error ? reason : new Error(String(reason));
        const line = failure instanceof Refusal ? failure.message : `${prefix}${failure}`;
        log(line);
        setError(line.replace("failed: Error: ", "failed: "));
        return failure;
      } finally {
        setRunning((names) => names.toSpliced(names.indexOf(name), 1));
      }
    },
    [log],
  );
  return { busy: running.length > 0, isRunning: (name) => running.includes(name), error, run };
}
