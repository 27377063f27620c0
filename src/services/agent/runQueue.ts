import type { RunStates } from "./runStates.ts";

/**
 * `signal` is aborted when somebody stops the thread. A run ends in its own time; what goes wrong in it is its own to
 * report.
 */
export type Run = (signal: AbortSignal) => Promise<void>;

interface Lane {
  tail: Promise<void>;
  left: number;
  stop: AbortController;
}

/** Runs what a thread's agent has to do, one after the other; threads run side by side. */
export class RunQueue {
  readonly #lanes = new Map<string, Lane>();
  readonly #drops = new Map<string, number>();
  readonly #states: RunStates;
  readonly #onFailure: (error: unknown) => void;

  constructor(states: RunStates, onFailure: (error: unknown) => void) {
    this.#states = states;
    this.#onFailure = onFailure;
  }

  /** Whether a run of the thread is under way or waits. */
  busy(threadId: string): boolean {
    return this.#lanes.has(threadId);
  }

  /** Changes whenever the thread is stopped. Who prepares a run in several steps compares it before adding the run. */
  drops(threadId: string): number {
    return this.#drops.get(threadId) ?? 0;
  }

  /** `onDropped` is called in place of the run when the thread is stopped before the run's turn comes. */
  add(threadId: string, run: Run, onDropped?: () => void): void {
    const lane = this.#lanes.get(threadId) ?? { tail: Promise.resolve(), left: 0, stop: new AbortController() };
    this.#lanes.set(threadId, lane);
    const { signal } = lane.stop;
    const end = this.#states.begin(threadId);
    signal.addEventListener("abort", end, { once: true });
    lane.left++;
    lane.tail = lane.tail
      .then(() => (signal.aborted ? onDropped?.() : run(signal)))
      .catch(this.#onFailure)
      .then(() => {
        signal.removeEventListener("abort", end);
        if (--lane.left === 0 && this.#lanes.get(threadId) === lane) this.#lanes.delete(threadId);
        end();
      });
  }

  /** Aborts the run under way and drops those behind it. False when there was none. */
  drop(threadId: string): boolean {
    this.#drops.set(threadId, this.drops(threadId) + 1);
    const lane = this.#lanes.get(threadId);
    this.#lanes.delete(threadId);
    lane?.stop.abort();
    return lane !== undefined;
  }

  threadIds(): string[] {
    return [...this.#lanes.keys()];
  }

  /** Resolves when every run that is known now has ended. */
  async settled(): Promise<void> {
    await Promise.all([...this.#lanes.values()].map((lane) => lane.tail));
  }
}
