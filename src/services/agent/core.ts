import type { SessionEvent } from "../../shared/records/index.ts";
import type { Repository } from "../store/repository.ts";
import { startCodexRuntime } from "./codexStart.ts";
import { SessionEvents } from "./events.ts";
import { FileDiffs } from "./fileDiffs.ts";
import { getHarnessDefinition } from "./harness/definitions.ts";
import { stopThread } from "./lifecycle.ts";
import { Orchestration } from "./orchestration/orchestration.ts";
import type { PermissionEngine } from "./permissionEngine.ts";
import { sendInput } from "./prompts.ts";
import { startPtyRuntime } from "./ptySession.ts";
import { RunQueue } from "./runQueue.ts";
import { RunStates } from "./runStates.ts";
import { Runtimes } from "./runtimes.ts";

/** Long enough for a program that thinks, short enough for a user who waits. */
const QUIET_MS = 5000;

/** What `SessionManager` is built from. */
export interface SessionManagerSetup {
  repository: Repository;
  permissionEngine: PermissionEngine;
  /** Pushes an event to every open window. Must not throw. */
  emit(event: SessionEvent): void;
  /** For failures that nobody waits for. */
  logError?(message: string, error: unknown): void;
  /** How long the program of a terminal harness must be silent to count as idle. */
  quietMs?: number;
}

/** What the operations on threads share. `SessionManager` makes one. */
export interface AgentCore {
  repository: Repository;
  permissionEngine: PermissionEngine;
  events: SessionEvents;
  states: RunStates;
  queue: RunQueue;
  runtimes: Runtimes;
  diffs: FileDiffs;
  orchestration: Orchestration;
  quietMs: number;
  logError(message: string, error: unknown): void;
  /** For work that nobody waits for: its failure is logged, and quitting gives it a moment to end. */
  inBackground(name: string, work: Promise<unknown>): void;
  background: Set<Promise<unknown>>;
  /** The application quits: rows keep their last statuses. */
  closing: boolean;
}

export function createAgentCore(setup: SessionManagerSetup): AgentCore {
  const { repository, permissionEngine, emit, logError = console.error, quietMs = QUIET_MS } = setup;
  const events = new SessionEvents(repository, emit);
  const states = new RunStates((threadId, state) => events.announceRunState(threadId, state));
  const queue = new RunQueue(states, (error) => logError("A run ended unexpectedly", error));
  const background = new Set<Promise<unknown>>();

  const inBackground = (name: string, work: Promise<unknown>) => {
    const settled = work
      .catch((error) => logError(`${name}: unfinished work`, error))
      .finally(() => background.delete(settled));
    background.add(settled);
  };

  const runtimes = new Runtimes({
    async start(start) {
      if (core.closing) throw new Error("The application is closing.");
      const isCodex = getHarnessDefinition(start.thread.harnessId)?.runtimeKind === "codex_app_server";
      await (isCodex ? startCodexRuntime : startPtyRuntime)(core, start);
    },
    isAtWork: (threadId) => states.get(threadId) !== "idle",
    onReplaced(threadId) {
      repository.stopSession(threadId);
      permissionEngine.clearThreadApprovals(threadId);
    },
  });

  const orchestration = new Orchestration({
    repository,
    emit: (threadId, payload, data) => events.progress(threadId, payload, data),
    liveOptions: (threadId) => runtimes.getCodex(threadId)?.threadOptions,
    sendInput: (threadId, input, options) => sendInput(core, { threadId, input }, options),
    stop: (threadId) => stopThread(core, threadId),
    inBackground,
  });
  events.onEvent = (event) => orchestration.onSessionEvent(event);

  const core: AgentCore = {
    repository,
    permissionEngine,
    events,
    states,
    queue,
    runtimes,
    diffs: new FileDiffs(),
    orchestration,
    quietMs,
    logError,
    inBackground,
    background,
    closing: false,
  };
  return core;
}
