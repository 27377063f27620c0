import type { ThreadRunState } from "../../shared/records/index.ts";

interface Work {
  pieces: number;
  /** Questions of the agent that wait for the user. */
  questions: Set<string>;
}

/**
 * Whether the agent of a thread is at work. Whoever has work for a thread says when it begins and ends; a thread is
 * idle when no piece of work is left.
 */
export class RunStates {
  readonly #threads = new Map<string, Work>();
  readonly #onChange: (threadId: string, state: ThreadRunState) => void;

  constructor(onChange: (threadId: string, state: ThreadRunState) => void) {
    this.#onChange = onChange;
  }

  get(threadId: string): ThreadRunState {
    const work = this.#threads.get(threadId);
    if (!work) return "idle";
    return work.questions.size > 0 ? "awaiting_input" : "running";
  }

  /** Call the answer when the work is done; calling it again does nothing. */
  begin(threadId: string): () => void {
    this.#change(threadId, () => {
      const work = this.#threads.get(threadId);
      if (work) work.pieces++;
      else this.#threads.set(threadId, { pieces: 1, questions: new Set() });
    });
    let done = false;
    return () => {
      if (done) return;
      done = true;
      this.#change(threadId, () => {
        const work = this.#threads.get(threadId)!;
        if (--work.pieces === 0) this.#threads.delete(threadId);
      });
    };
  }

  /** The agent waits for an answer. Without work in progress nobody does. */
  ask(threadId: string, question: string): void {
    this.#change(threadId, () => this.#threads.get(threadId)?.questions.add(question));
  }

  /** Without a question: none of them waits any more. */
  answered(threadId: string, question?: string): void {
    this.#change(threadId, () => {
      const questions = this.#threads.get(threadId)?.questions;
      if (question === undefined) questions?.clear();
      else questions?.delete(question);
    });
  }

  #change(threadId: string, change: () => void): void {
    const before = this.get(threadId);
    change();
    const after = this.get(threadId);
    if (after !== before) this.#onChange(threadId, after);
  }
}
