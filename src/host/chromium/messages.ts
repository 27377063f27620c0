import type { Incoming } from "../wire.ts";
import type { Session } from "./connection.ts";

/** So many pushes wait for a page that isn't there. */
const maxWaiting = 1000;
/** A batch ends with the message that reaches this length: the browser gives up on those beyond measure. */
const batchLength = 4_000_000;

/** Answers a request of the page; what it throws or rejects with reaches the page as an error. */
export type Answer = (channel: string, payload: unknown) => unknown;

/**
 * The road between the core and the document in a window's top frame. Answers and pushes share one queue, so the page
 * gets them in the order in which they came about. One batch is under way at a time: what comes up meanwhile goes
 * together in the next, which keeps a busy page from drowning in messages.
 */
export class Messages {
  readonly #session: Session;
  readonly #binding: string;
  readonly #answer: Answer;
  /** The document that may talk to the core, by its script context. */
  #context: { id: number; uniqueId: string } | null = null;
  #queue: string[] = [];
  #busy = false;

  constructor(session: Session, binding: string, answer: Answer) {
    this.#session = session;
    this.#binding = binding;
    this.#answer = answer;
  }

  /** A new document is there. Answers to the one before are worthless now; pushes still count. */
  connect(context: { id: number; uniqueId: string }): void {
    this.#context = context;
    this.#busy = false;
    this.#send();
  }

  /** The document is gone. */
  disconnect(): void {
    this.#context = null;
    this.#queue = this.#queue.filter((message) => message.startsWith('["'));
  }

  push(channel: string, payload: unknown): void {
    this.#enqueue([channel, payload ?? null]);
  }

  /** Handles a call from any script context of the window. False: it came from elsewhere and was ignored. */
  receive(contextId: number, text: string): boolean {
    const context = this.#context;
    if (context?.id !== contextId) return false;
    const [id, channel, payload] = JSON.parse(text) as [number, string, unknown];
    const reply = (ok: boolean, value: unknown) => {
      if (this.#context === context) this.#enqueue(value === undefined ? [id, ok] : [id, ok, value]);
    };
    new Promise((resolve) => resolve(this.#answer(channel, payload)))
      .then((value) => reply(true, value))
      .catch((error) => reply(false, error instanceof Error ? error.message : String(error)));
    return true;
  }

  #enqueue(message: Incoming): void {
    // A page that comes after so much asks for the state itself.
    if (!this.#context && this.#queue.length >= maxWaiting) this.#queue.shift();
    this.#queue.push(JSON.stringify(message));
    if (this.#queue.length === 1 && !this.#busy) queueMicrotask(() => this.#send());
  }

  #send(): void {
    const context = this.#context;
    if (!context || this.#busy || this.#queue.length === 0) return;
    let count = 0;
    for (let length = 0; count < this.#queue.length && length < batchLength; count++)
      length += this.#queue[count]!.length;
    const batch = this.#queue.splice(0, count);
    // As text: pages parse it twice as fast as the same data in a script.
    const expression = `${this.#binding}(${JSON.stringify(`[${batch.join(",")}]`)})`;
    this.#busy = true;
    const next = () => {
      if (this.#context !== context) return;
      this.#busy = false;
      this.#send();
    };
    // The number of a context can come back after a change of process; its unique name can't.
    this.#session.send("Runtime.evaluate", { expression, uniqueContextId: context.uniqueId }).then(next, next);
  }
}
