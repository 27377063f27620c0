import { type ChildProcess, spawn } from "node:child_process";
import { asObject, asString, parseJson } from "../../../shared/loose.ts";
import { ownGroup } from "../../../utils/processGroups.ts";
import { lineSplitter } from "./lines.ts";

export type Params = Record<string, unknown>;

interface ConnectionSetup {
  executablePath?: string;
  env?: Record<string, string>;
  onNotification(method: string, params: Params): void;
  /** A request of the server; hand the answer to `answer` whenever it is there. */
  onRequest(id: string | number, method: string, params: Params): void;
  /** The connection is over, for this reason. Requests have failed already. */
  onEnd(error: Error): void;
}

type Answer = { result: unknown } | { error: { code: number; message: string } };

interface Waiting {
  resolve(result: unknown): void;
  reject(error: Error): void;
}

/** The agent repeats every event under an older name, which nobody reads: most of what it writes. */
const unread = Buffer.from('{"method":"codex/event/');

/** What the agent still writes is read for this long after it has ended; its own children may hold the pipe open. */
const lastWordsMs = 250;
/** An agent whose input has ended stops its commands and goes. One that doesn't is ended by force. */
const farewellMs = 1500;

/** The app-server child and the messages that go to and fro, one JSON object a line. */
export class Connection {
  readonly #setup: ConnectionSetup;
  readonly #waiting = new Map<unknown, Waiting>();
  readonly #exited = Promise.withResolvers<void>();
  #child?: ChildProcess;
  #nextId = 1;
  #end?: Error;

  constructor(setup: ConnectionSetup) {
    this.#setup = setup;
  }

  /** Why nothing can be sent any more. */
  get end(): Error | undefined {
    return this.#end;
  }

  get exited(): Promise<void> {
    return this.#child ? this.#exited.promise : Promise.resolve();
  }

  start(): void {
    const program = this.#setup.executablePath || "codex";
    // In a group of its own the agent survives a Ctrl+C in our terminal long enough to stop its commands.
    const child = spawn(program, ["app-server", "--listen", "stdio://"], {
      env: this.#setup.env,
      stdio: ["pipe", "pipe", "ignore"],
      windowsHide: true,
      detached: ownGroup,
    });
    this.#child = child;
    // Writing to an agent that has just ended is no fault: its end is reported below.
    child.stdin.on("error", () => {});
    child.stdout.on(
      "data",
      lineSplitter((line) => this.#read(line)),
    );
    child.on("error", (error) => {
      // That it can't be ended is no end.
      if (child.pid !== undefined) return;
      this.#exited.resolve();
      this.#finish(new Error(`Failed to start Codex app server: ${error.message}`));
    });
    child.once("exit", (code, signal) => {
      this.#exited.resolve();
      const how = signal ? `signal ${signal}` : `code ${code ?? 1}`;
      const finish = () => {
        clearTimeout(timer);
        child.stdout.destroy();
        this.#finish(new Error(`Codex app server exited (${how}).`));
      };
      const timer = setTimeout(finish, lastWordsMs);
      if (child.stdout.readableEnded) finish();
      else child.stdout.once("end", finish);
    });
  }

  close(): void {
    const child = this.#child;
    this.#finish(new Error("The connection to the Codex app server was closed."));
    if (!child || child.exitCode !== null || child.signalCode !== null) return;
    child.stdin?.end();
    const timer = setTimeout(() => child.kill("SIGKILL"), farewellMs);
    timer.unref();
    child.once("exit", () => clearTimeout(timer));
    child.unref();
  }

  /** `read` sees the result before the next line is handled. */
  request<T = void>(method: string, params?: Params, read: (result: Params) => T | Promise<T> = () => undefined as T) {
    return new Promise<T>((resolve, reject) => {
      if (this.#end) return reject(this.#end);
      const id = this.#nextId++;
      this.#waiting.set(id, {
        resolve: (result) => {
          try {
            resolve(read(asObject(result) ?? {}));
          } catch (error) {
            reject(error);
          }
        },
        reject,
      });
      this.#write({ id, method, params });
    });
  }

  notify(method: string): void {
    this.#write({ method });
  }

  answer(id: string | number, answer: Answer): void {
    this.#write({ id, ...answer });
  }

  #write(message: Params): void {
    if (!this.#end) this.#child?.stdin?.write(`${JSON.stringify(message)}\n`);
  }

  #read(line: Buffer): void {
    if (this.#end || line.subarray(0, unread.length).equals(unread)) return;
    const message = asObject(parseJson(line.toString()));
    if (!message) return;
    const { id, params } = message;
    const method = asString(message.method);
    const hasId = typeof id === "string" || typeof id === "number";
    if (hasId && method) this.#setup.onRequest(id, method, asObject(params) ?? {});
    else if (hasId && ("result" in message || "error" in message)) this.#settle(id, message);
    else if (method) this.#setup.onNotification(method, asObject(params) ?? {});
  }

  #settle(id: unknown, { result, error }: Params): void {
    const waiting = this.#waiting.get(id);
    this.#waiting.delete(id);
    const failure = asObject(error);
    if (!failure) waiting?.resolve(result);
    else {
      const code = typeof failure.code === "number" ? failure.code : "unknown";
      waiting?.reject(new Error(asString(failure.message) ?? `JSON-RPC request failed (${code})`));
    }
  }

  #finish(error: Error): void {
    if (this.#end) return;
    this.#end = error;
    const waiting = [...this.#waiting.values()];
    this.#waiting.clear();
    for (const { reject } of waiting) reject(error);
    this.#setup.onEnd(error);
  }
}
