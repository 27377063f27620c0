import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { codexThreadOptionsKey, normalizeCodexThreadOptions } from "../../shared/harness/options.ts";
import type { CodexThreadOptions, ComposerOptions, HarnessId, Thread } from "../../shared/records/index.ts";
import type { CodexClient } from "./codex/types.ts";
import type { AgentTurn } from "./codexRuns.ts";

interface Runtime {
  threadId: string;
  harnessId: HarnessId;
  cwd: string;
}

export interface CodexRuntime extends Runtime {
  kind: "codex_app_server";
  appServer: CodexClient;
  /** The agent's own id for the conversation. */
  providerThreadId: string;
  threadOptions: CodexThreadOptions;
  optionsKey: string;
  /** Asked for while a run was in flight; they apply before the next one. */
  nextOptions?: ComposerOptions;
  /** The latest turn. */
  turn?: AgentTurn;
}

export interface PtyRuntime extends Runtime {
  kind: "pty";
  resize(columns: number, rows: number): void;
  /** Writes a prompt to the program and counts it as at work until it falls silent. */
  prompt(text: string): void;
  /** Ends the program, with everything it started. Throws when it can't be ended. */
  end(): void;
  readonly exited: Promise<void>;
}

export type RunningSession = CodexRuntime | PtyRuntime;

export interface RuntimeStart {
  thread: Thread;
  cwd: string;
  options: ComposerOptions;
  /** Aborted when somebody stops the thread. */
  signal: AbortSignal;
  /** Call it in one go with the last look at `signal` and the store's record of the start. */
  register(session: RunningSession): void;
}

interface RuntimePorts {
  start(start: RuntimeStart): Promise<void>;
  /** Whether the thread's agent is busy, so that nobody may replace it. */
  isAtWork(threadId: string): boolean;
  /** A runtime was ended to make room for another. */
  onReplaced(threadId: string): void;
}

interface Starts {
  tail: Promise<void>;
  stop: AbortController;
}

/** Opening a thread starts its agent. Of those that were told nothing since, only the latest stay at hand. */
const MOST_UNUSED = 5;

/** How long a new agent waits for the one before it to leave their common session file. */
const LEAVING_MS = 3000;

/**
 * The live agents, at most one per thread. Starts of one thread follow one another, and stopping a thread stops them
 * too.
 */
export class Runtimes {
  readonly #sessions = new Map<string, RunningSession>();
  readonly #starts = new Map<string, Starts>();
  readonly #leaving = new Map<string, Promise<void>>();
  readonly #ports: RuntimePorts;

  constructor(ports: RuntimePorts) {
    this.#ports = ports;
  }

  /** The thread's runtime unless its agent has ended. */
  get(threadId: string): RunningSession | undefined {
    const session = this.#sessions.get(threadId);
    return session?.kind === "codex_app_server" && session.appServer.ended ? undefined : session;
  }

  getCodex(threadId: string): CodexRuntime | undefined {
    const session = this.get(threadId);
    return session?.kind === "codex_app_server" ? session : undefined;
  }

  /** The runtime as it was registered, also when its agent has ended since. */
  registered(threadId: string): RunningSession | undefined {
    return this.#sessions.get(threadId);
  }

  threadIds(): string[] {
    return [...new Set([...this.#sessions.keys(), ...this.#starts.keys()])];
  }

  /**
   * The thread's runtime if it fits, else a new one in its place. A runtime at work stays as it is and takes the options
   * with its next run, unless it is that run which asks. Rejects when the thread is stopped meanwhile.
   */
  ensure(thread: Thread, cwd: string, options: ComposerOptions, asker: "run" | "other" = "other") {
    return this.alone(thread.id, (signal) => this.#ensureNow(thread, cwd, options, asker, signal));
  }

  /** Work during which no runtime of the thread may start. `signal` is aborted when the thread is stopped. */
  alone<Result>(threadId: string, work: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    const starts = this.#starts.get(threadId) ?? { tail: Promise.resolve(), stop: new AbortController() };
    const result = starts.tail.then(() => work(starts.stop.signal));
    const tail: Promise<void> = result
      .then(() => {})
      .catch(() => {})
      .then(() => {
        if (this.#starts.get(threadId)?.tail === tail) this.#starts.delete(threadId);
      });
    starts.tail = tail;
    this.#starts.set(threadId, starts);
    return result;
  }

  async #ensureNow(
    thread: Thread,
    cwd: string,
    options: ComposerOptions,
    asker: "run" | "other",
    signal: AbortSignal,
  ): Promise<RunningSession> {
    const stopped = () => new Error("The session was stopped while it was starting.");
    if (signal.aborted) throw stopped();
    // Agents come up anywhere, and fail at each command then.
    if (!existsSync(cwd)) throw new Error(`The folder ${cwd} does not exist. Bring it back, or add the project anew.`);
    const session = this.#sessions.get(thread.id);
    if (session) {
      const fitting = fits(session, thread, cwd, options);
      const stays = fitting || (asker === "other" && this.get(thread.id) && this.#ports.isAtWork(thread.id));
      if (session.kind === "codex_app_server") session.nextOptions = fitting ? undefined : options;
      if (stays) return session;
      this.remove(session);
      this.#ports.onReplaced(thread.id);
    }
    await this.#leaving.get(thread.id);
    if (signal.aborted) throw stopped();
    const register = (next: RunningSession) => {
      this.#sessions.set(thread.id, next);
      this.#endUnused();
    };
    await this.#ports.start({ thread, cwd, options, signal, register }).catch((error) => {
      throw signal.aborted ? stopped() : error;
    });
    const next = this.#sessions.get(thread.id);
    if (!next) throw stopped();
    return next;
  }

  /** Who looks through a hundred threads is not left with a hundred programs. What a thread needs starts it again. */
  #endUnused(): void {
    const unused = [...this.#sessions.values()].flatMap((session) => {
      const isUsed = session.kind === "pty" || session.turn || this.#ports.isAtWork(session.threadId);
      return isUsed || session.appServer.ended ? [] : session.appServer;
    });
    for (const appServer of unused.slice(0, -MOST_UNUSED)) appServer.close();
  }

  /** Ends a runtime and forgets it. */
  remove(session: RunningSession): void {
    if (session.kind === "pty") session.end();
    else session.appServer.close();
    this.#leave(session.threadId, session.kind === "pty" ? session.exited : session.appServer.exited);
    this.forget(session);
  }

  /** False when another runtime has taken its place. */
  forget(session: RunningSession): boolean {
    return this.#sessions.get(session.threadId) === session && this.#sessions.delete(session.threadId);
  }

  /** Lets the thread's next agent wait until this one is gone: two of them would write to one session file. */
  #leave(threadId: string, exited: Promise<void>): void {
    const timeout = new Promise<void>((resolve) => setTimeout(resolve, LEAVING_MS).unref());
    const all = Promise.all([exited, this.#leaving.get(threadId)]);
    const left = Promise.race([all, timeout]).then(() => {
      if (this.#leaving.get(threadId) === left) this.#leaving.delete(threadId);
    });
    this.#leaving.set(threadId, left);
  }

  /** Calls off every start of the thread that is under way. */
  cancelStarts(threadId: string): boolean {
    const starts = this.#starts.get(threadId);
    this.#starts.delete(threadId);
    if (!starts) return false;
    starts.stop.abort();
    this.#leave(threadId, starts.tail);
    return true;
  }

  /** Resolves when all agents that were told to end have ended. */
  async left(): Promise<void> {
    await Promise.all(this.#leaving.values());
  }
}

function fits(session: RunningSession, thread: Thread, cwd: string, options: ComposerOptions): boolean {
  if (session.harnessId !== thread.harnessId) return false;
  if (session.kind === "pty") return true;
  const key = codexThreadOptionsKey(normalizeCodexThreadOptions(cwd, options));
  return !session.appServer.ended && session.optionsKey === key;
}

export const hashEnvironment = (env: Record<string, string>): string =>
  createHash("sha1").update(JSON.stringify(env)).digest("hex");
