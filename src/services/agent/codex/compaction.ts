import { asObject, asString } from "../../../shared/loose.ts";
import type { Params } from "./connection.ts";
import { turnIdOf } from "./turn.ts";
import type { CompactionEnd } from "./types.ts";

/** The agent names the turn that compacts at once; one that stays silent has nothing more to say. */
const announcementMs = 2000;

/** The agent answers the request at once and then compacts in a turn of its own, which this follows to its end. */
export class Compaction {
  readonly threadId: string;
  readonly #finished = Promise.withResolvers<CompactionEnd>();
  readonly #earlierTurn?: string;
  #turnId?: string;
  #timer?: NodeJS.Timeout;

  constructor(threadId: string, earlierTurn: string | undefined) {
    this.threadId = threadId;
    this.#earlierTurn = earlierTurn;
  }

  get turnId(): string | undefined {
    return this.#turnId;
  }

  get finished(): Promise<CompactionEnd> {
    return this.#finished.promise;
  }

  requested(): void {
    if (!this.#turnId) this.#timer = setTimeout(() => this.end({}), announcementMs);
  }

  end(how: CompactionEnd): void {
    clearTimeout(this.#timer);
    this.#finished.resolve(how);
  }

  handle(method: string, params: Params): void {
    if (!/^(turn|item)\/|^error$/.test(method)) return;
    const turnId = turnIdOf(params);
    if (turnId && turnId === this.#earlierTurn) return;
    clearTimeout(this.#timer);
    this.#turnId ??= turnId;
    const turn = asObject(params.turn);
    const error = asString(asObject(params.error ?? turn?.error)?.message);
    if (method === "turn/completed") {
      this.end(turn?.status === "failed" ? { error: error ?? "Codex could not compact the context." } : {});
    } else if (method === "error" && params.willRetry !== true) {
      this.end({ error: error ?? "Codex could not compact the context." });
    }
  }
}
