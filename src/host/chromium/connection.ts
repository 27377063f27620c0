import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.js";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
type Method = keyof Commands;
export type Params<M extends Method> = Commands[M]["paramsType"][0];
export type Result<M extends Method> = Commands[M]["returnType"];
export type EventName = keyof Events;
export type EventParams<E extends EventName> = Events[E][0];

/** Receives the events of one session; those of the browser itself come without a session. */
type EventListener = (method: EventName, params: never) => void;

interface Message {
  id?: number;
  method?: EventName;
  params?: never;
  result?: unknown;
  error?: { message: string };
  sessionId?: string;
}

interface Waiting {
  sessionId: string | undefined;
  resolve(result: never): void;
  reject(error: Error): void;
}

/** The browser's DevTools protocol over its pipe: JSON messages, each ended by a zero byte. */
export class Connection {
  readonly #output: Writable;
  readonly #waiting = new Map<number, Waiting>();
  readonly #sessions = new Map<string, EventListener>();
  #parts: Buffer[] = [];
  #lastId = 0;
  #closed = false;

  constructor(input: Readable, output: Writable) {
    this.#output = output;
    input.on("data", (chunk: Buffer) => this.#receive(chunk));
    input.on("close", () => this.close());
    // The browser going away shows as "close"; a failed write says nothing more.
    input.on("error", () => {});
    output.on("error", () => {});
  }

  /** Rejects with the browser's message, or when the connection is or gets closed. */
  send<M extends Method>(method: M, params?: Params<M>, sessionId?: string): Promise<Result<M>> {
    if (this.#closed) return Promise.reject(new Error("The browser has been closed."));
    const id = ++this.#lastId;
    return new Promise((resolve, reject) => {
      this.#waiting.set(id, { sessionId, resolve, reject });
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  listen(sessionId: string, listener: EventListener): void {
    this.#sessions.set(sessionId, listener);
  }

  /** The session has ended. The browser leaves its open commands without an answer. */
  end(sessionId: string): void {
    this.#sessions.delete(sessionId);
    for (const [id, waiting] of this.#waiting) {
      if (waiting.sessionId !== sessionId) continue;
      this.#waiting.delete(id);
      waiting.reject(new Error("The window has been closed."));
    }
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    this.#sessions.clear();
    for (const { reject } of this.#waiting.values()) reject(new Error("The browser has been closed."));
    this.#waiting.clear();
  }

  #receive(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const last = chunk.subarray(start, end);
      const text = this.#parts.length === 0 ? last.toString() : Buffer.concat([...this.#parts, last]).toString();
      this.#parts = [];
      start = end + 1;
      this.#dispatch(JSON.parse(text));
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start));
  }

  #dispatch(message: Message): void {
    if (message.id === undefined) {
      this.#sessions.get(message.sessionId ?? "")?.(message.method!, message.params!);
      return;
    }
    const waiting = this.#waiting.get(message.id);
    this.#waiting.delete(message.id);
    if (message.error) waiting?.reject(new Error(message.error.message));
    else waiting?.resolve(message.result as never);
  }
}

/** One page, frame or the browser itself, as the other end of the connection. */
export class Session {
  readonly #connection: Connection;
  readonly #id: string;

  /** The empty id means the browser itself. */
  constructor(connection: Connection, id: string, listener: EventListener) {
    this.#connection = connection;
    this.#id = id;
    connection.listen(id, listener);
  }

  send<M extends Method>(method: M, params?: Params<M>): Promise<Result<M>> {
    return this.#connection.send(method, params, this.#id || undefined);
  }

  /** For what may fail because the page is just going away, and then doesn't matter. */
  tell<M extends Method>(method: M, params?: Params<M>): void {
    this.send(method, params).catch(() => {});
  }
}
