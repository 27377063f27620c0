import type { SessionEvent } from "../../shared/records/index.ts";

/** What a window takes in with ease, several of them at once. */
const CHARACTERS_PER_MS = 2000;

interface Waiting {
  event: SessionEvent;
  timer: NodeJS.Timeout;
}

/**
 * Hands events on in their order. A text that grows goes out whole each time, which would swamp the windows when it is
 * long: it pauses by its length then, and what comes meanwhile takes the place of what waits.
 */
export class PacedPush {
  readonly #push: (event: SessionEvent) => void;
  /** Per thread. */
  readonly #waiting = new Map<string, Waiting>();
  readonly #pauseEnds = new Map<string, number>();

  constructor(push: (event: SessionEvent) => void) {
    this.#push = push;
  }

  push(event: SessionEvent): void {
    const { threadId, data } = event;
    const waiting = this.#waiting.get(threadId);
    if (waiting && isGrowing(event) && waiting.event.data?.itemId === data?.itemId) {
      waiting.event = event;
      return;
    }
    this.#release(threadId);
    const pause = isGrowing(event) ? (this.#pauseEnds.get(threadId) ?? 0) - performance.now() : 0;
    if (pause <= 0) this.#send(event);
    else this.#waiting.set(threadId, { event, timer: setTimeout(() => this.#release(threadId), pause) });
  }

  /** What waits for a thread is no longer wanted. */
  forget(threadId: string): void {
    clearTimeout(this.#waiting.get(threadId)?.timer);
    this.#waiting.delete(threadId);
    this.#pauseEnds.delete(threadId);
  }

  #release(threadId: string): void {
    const waiting = this.#waiting.get(threadId);
    if (!waiting) return;
    this.forget(threadId);
    this.#send(waiting.event);
  }

  #send(event: SessionEvent): void {
    const length = event.data?.text?.length ?? 0;
    if (isGrowing(event)) this.#pauseEnds.set(event.threadId, performance.now() + length / CHARACTERS_PER_MS);
    this.#push(event);
  }
}

function isGrowing({ data }: SessionEvent): boolean {
  const { category, eventType } = data ?? {};
  return category === "assistant_draft" || (category === "reasoning" && eventType !== "item.completed");
}
