import { setTimeout as sleep } from "node:timers/promises";

export interface Stage {
  /** What to say when it doesn't succeed. */
  failure: string;
  limitMs: number;
  run(): unknown;
}

/** Runs the stages of quitting one after the other. Whatever fails or hangs is told, and doesn't hold up the rest. */
export async function quitInStages(
  stages: Stage[],
  warn: (message: string, error: unknown) => void = console.warn,
): Promise<void> {
  for (const { failure, limitMs, run } of stages) {
    const tooLong = sleep(limitMs, null, { ref: false }).then(() => {
      throw new Error(`It took longer than ${limitMs / 1000} s.`);
    });
    await Promise.race([Promise.resolve().then(run), tooLong]).catch((error) => warn(failure, error));
  }
}
