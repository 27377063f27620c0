import type { SessionEvent } from "../../shared/records/index.ts";
import type { Repository } from "../store/repository.ts";
import type { SessionEvents } from "./events.ts";
import type { FileDiffs } from "./fileDiffs.ts";
import type { Orchestration } from "./orchestration/orchestration.ts";
import type { PermissionEngine } from "./permissionEngine.ts";
import type { RunQueue } from "./runQueue.ts";
import type { RunStates } from "./runStates.ts";
import type { Runtimes } from "./runtimes.ts";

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
