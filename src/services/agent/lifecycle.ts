import { setTimeout as sleep } from "node:timers/promises";
import type { ComposerOptions, Thread, ThreadSession } from "../../shared/records/index.ts";
import type { AgentCore } from "./core.ts";
import { wantedOptions } from "./prompts.ts";

/** How long quitting waits for agents to end. */
const QUIT_MS = 3000;

/** Other options than the live agent's replace it when it is idle, else they wait for its next run. */
export async function startThread(
  core: AgentCore,
  thread: Thread,
  projectPath: string,
  options: ComposerOptions = {},
): Promise<ThreadSession> {
  await core.runtimes.ensure(thread, projectPath, wantedOptions(core, thread.id, options));
  const session = core.repository.getSession(thread.id);
  if (!session) throw new Error("Thread not found");
  return session;
}

/** Ends whatever the thread's agent does, also when it is only starting. False when there is nothing to end. */
export function stopThread(core: AgentCore, threadId: string): boolean {
  const { states } = core;
  // Windows hear that the thread is idle once they know why.
  const settle = states.get(threadId) === "idle" ? undefined : states.begin(threadId);
  try {
    return endThread(core, threadId);
  } finally {
    settle?.();
  }
}

function endThread(core: AgentCore, threadId: string): boolean {
  const { repository, permissionEngine, events, runtimes } = core;
  const runtime = runtimes.registered(threadId);
  try {
    if (!endAgent(core, threadId)) return false;
  } catch (error) {
    core.logError("A session could not be stopped", error);
    repository.setThreadErrored(threadId);
    events.emit(threadId, "stderr", "Failed to stop session", { phase: "failed" });
    return false;
  }
  repository.stopSession(threadId);
  permissionEngine.clearThreadApprovals(threadId);
  if (runtime?.kind === "codex_app_server") runtime.turn?.keepUnfinished();
  if (runtime?.kind === "pty") events.emit(threadId, "status", "Session stopped", { phase: "stopped" });
  else events.emit(threadId, "status", "Codex app server session stopped", { provider: "codex", phase: "stopped" });
  return true;
}

/** False when there is nothing to end; throws when a program can't be ended. */
function endAgent({ queue, runtimes }: AgentCore, threadId: string): boolean {
  // The runs first: the end of their agent is no failure then.
  const dropped = queue.drop(threadId);
  const canceled = runtimes.cancelStarts(threadId);
  const runtime = runtimes.registered(threadId);
  if (runtime) runtimes.remove(runtime);
  return dropped || canceled || runtime !== undefined;
}

/** Nobody will read a word about it. */
function endAgentQuietly(core: AgentCore, threadId: string): void {
  try {
    endAgent(core, threadId);
  } catch (error) {
    core.logError("A session could not be stopped", error);
  }
}

/** The threads are about to be deleted, and with them whatever was split off from them. */
export function disposeThreads(core: AgentCore, given: string[]): void {
  const threadIds = new Set(given.flatMap((threadId) => core.repository.listThreadFamily(threadId)));
  core.orchestration.forget(threadIds);
  core.events.forget(threadIds);
  for (const threadId of threadIds) {
    endAgentQuietly(core, threadId);
    core.permissionEngine.clearThreadApprovals(threadId);
  }
}

export async function shutdown(core: AgentCore): Promise<void> {
  core.closing = true;
  core.orchestration.close();
  const runs = core.queue.settled();
  for (const threadId of [...core.runtimes.threadIds(), ...core.queue.threadIds()]) endAgentQuietly(core, threadId);
  const ended = Promise.all([runs, core.runtimes.left(), ...core.background]);
  await Promise.race([ended, sleep(QUIT_MS, undefined, { ref: false })]);
  await core.repository.flushPendingFileWrites();
}
