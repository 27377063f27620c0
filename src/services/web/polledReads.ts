import { randomUUID } from "node:crypto";
import type { MessagePage, Thread } from "../../shared/records/index.ts";
import type { Repository } from "../store/repository.ts";

const KEPT_BYTES = 32 * 1024 * 1024;
const KEPT_PAGES = 100;

type Reads = Pick<Repository, "changeCount" | "listMessages" | "listThreads" | "nextStreamSequence">;
type PageRequest = Parameters<Repository["listMessages"]>[0];

/** What every browser asks for every few seconds: kept ready, since reading it anew each time would hold up the core. */
export class PolledReads {
  readonly #repository: Reads;
  /** The thread lists read since the store last changed. */
  #lists = new Map<string, Thread[]>();
  #listsAsOf = -1;
  /** Tells a log from one that had the same length in another run of the application. */
  readonly #run = randomUUID();
  /** Pages as JSON, in the order of their last use: they hold whole images. */
  readonly #pages = new Map<string, { version: string; text: Buffer }>();
  #pageBytes = 0;

  constructor(repository: Reads) {
    this.#repository = repository;
  }

  /** Not to be changed by the caller. */
  threads(projectId: string, includeArchived: boolean): readonly Thread[] {
    const changes = this.#repository.changeCount();
    if (changes !== this.#listsAsOf) this.#lists.clear();
    this.#listsAsOf = changes;
    const key = `${includeArchived} ${projectId}`;
    const threads = this.#lists.get(key) ?? this.#repository.listThreads({ projectId, includeArchived });
    this.#lists.set(key, threads);
    return threads;
  }

  /** Changes whenever a page of the thread may have changed: logs only grow. */
  pageVersion(threadId: string): string {
    return `${this.#run}-${this.#repository.nextStreamSequence(threadId)}`;
  }

  /** A page of a conversation as JSON. */
  page(request: PageRequest): Buffer {
    const key = JSON.stringify(Object.values(request));
    const version = this.pageVersion(request.threadId);
    const kept = this.#pages.get(key);
    const text = kept?.version === version ? kept.text : toJson(this.#repository.listMessages(request));
    this.#dropPage(key);
    this.#pages.set(key, { version, text });
    this.#pageBytes += text.length;
    for (const oldest of this.#pages.keys()) {
      if (this.#pageBytes <= KEPT_BYTES && this.#pages.size <= KEPT_PAGES) break;
      this.#dropPage(oldest);
    }
    return text;
  }

  #dropPage(key: string): void {
    this.#pageBytes -= this.#pages.get(key)?.text.length ?? 0;
    this.#pages.delete(key);
  }
}

const toJson = (page: MessagePage) => Buffer.from(JSON.stringify(page));
