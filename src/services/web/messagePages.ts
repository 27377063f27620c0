import { randomUUID } from "node:crypto";
import type { Repository } from "../store/repository.ts";

const KEPT_BYTES = 32 * 1024 * 1024;
const KEPT_PAGES = 100;

interface Page {
  threadId: string;
  beforeStreamSeq: number | undefined;
  userPromptCount: number | undefined;
}

/**
 * The pages of conversations as browsers get them. They hold whole images and every browser asks for them every few
 * seconds, so the latest ones are kept ready: written anew for each, they would hold up the core.
 */
export class MessagePages {
  readonly #repository: Pick<Repository, "listMessages" | "nextStreamSequence">;
  /** Tells a log from one that had the same length in another run of the application. */
  readonly #run = randomUUID();
  /** In the order of their last use. */
  readonly #kept = new Map<string, { version: string; text: Buffer }>();
  #bytes = 0;

  constructor(repository: Pick<Repository, "listMessages" | "nextStreamSequence">) {
    this.#repository = repository;
  }

  /** Changes whenever a page of the thread may have changed: logs only grow. */
  version(threadId: string): string {
    return `${this.#run}-${this.#repository.nextStreamSequence(threadId)}`;
  }

  /** The page as JSON. */
  read(page: Page): Buffer {
    const key = JSON.stringify(Object.values(page));
    const version = this.version(page.threadId);
    const kept = this.#kept.get(key);
    const text =
      kept?.version === version ? kept.text : Buffer.from(JSON.stringify(this.#repository.listMessages(page)));
    this.#drop(key);
    this.#kept.set(key, { version, text });
    this.#bytes += text.length;
    for (const oldest of this.#kept.keys()) {
      if (this.#bytes <= KEPT_BYTES && this.#kept.size <= KEPT_PAGES) break;
      this.#drop(oldest);
    }
    return text;
  }

  #drop(key: string): void {
    this.#bytes -= this.#kept.get(key)?.text.length ?? 0;
    this.#kept.delete(key);
  }
}
