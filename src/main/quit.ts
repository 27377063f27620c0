import { setTimeout as sleep } from "node:timers/promises";

export interface Stage {
  /** What is being done, for the log. */
  name: string;
  limitMs: number;
  run(): unknown;
}

/** Runs the stages of quitting one after the other. Whatever fails or hangs is told, and doesn't hold up the rest. */
export async function quitInStages(
  stages: Stage[],
  warn: (message: string, error?: unknown) => void = console.warn,
): Promise<void> {
  for (const { name, limitMs, run } of stages) {
    const work = Promise.resolve().then(run);
    const inTime = await Promise.race([
      work.then(
        () => true,
        (error) => {
          warn(`Quitting: ${name} failed.`, error);
          return true;
        },
      ),
      sleep(limitMs, false, { ref: false }),
    ]);
    if (!inTime) warn(`Quitting: ${name} took too long and was left.`);
  }
}
