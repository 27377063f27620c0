import type {
  ComposerOptions,
  OrchestrationChild,
  OrchestrationStatus,
  SessionEventData,
} from "../../../shared/records/index.ts";
import type { Repository } from "../../store/repository.ts";

/** What sub-threads need of the sessions that they run in. */
export interface OrchestrationPorts {
  repository: Repository;
  emit(threadId: string, payload: string, data: SessionEventData): void;
  /** The options of a thread's live Codex agent; nothing when there is none. */
  liveOptions(threadId: string): ComposerOptions | undefined;
  /** Starts the thread's agent when there is none. Without options a live one keeps its own. */
  sendInput(threadId: string, input: string, options?: ComposerOptions): Promise<boolean>;
  stop(threadId: string): boolean;
  inBackground(name: string, work: Promise<unknown>): void;
}

/** The state of a run is the first of these that one of its children has. */
const STATUS_ORDER: OrchestrationStatus[] = [
  "running",
  "queued",
  "failed",
  "stopped",
  "completed",
  "canceled",
  "proposed",
];

const ACTIVE: ReadonlySet<OrchestrationStatus> = new Set(["running", "queued", "proposed"]);

/** Whether a run or a child still has something before it. */
export const isActive = (status: OrchestrationStatus): boolean => ACTIVE.has(status);

export function rollUpStatus(repository: Repository, runId: string): OrchestrationStatus | undefined {
  const present = new Set(repository.listOrchestrationChildren(runId).map((child) => child.status));
  return STATUS_ORDER.find((status) => present.has(status));
}

/** Tells a run's parent thread how it goes. */
export function reportRun(
  { repository, emit }: OrchestrationPorts,
  runId: string,
  payload: string,
  category: string,
  data: SessionEventData = {},
): void {
  const run = repository.getOrchestrationRun(runId);
  if (run) emit(run.parentThreadId, payload, { category, runId, ...data });
}

export function reportChild(
  ports: OrchestrationPorts,
  { id, runId, childThreadId }: OrchestrationChild,
  payload: string,
  category: string,
): void {
  reportRun(ports, runId, payload, category, { childThreadId, childId: id });
}

/** Every change is a sign of life. An empty `lastError` clears it. */
export function updateChild(
  repository: Repository,
  { id }: OrchestrationChild,
  status?: OrchestrationStatus,
  lastError?: string,
): void {
  repository.updateOrchestrationChild({ id, status, lastError, lastCheckinAt: new Date().toISOString() });
}
