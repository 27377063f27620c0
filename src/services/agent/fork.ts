import { readStoredActivity } from "../../shared/activity.ts";
import { harnessHasCapability, resolveHarnessId } from "../../shared/harness/lookups.ts";
import { normalizeCodexThreadOptions } from "../../shared/harness/options.ts";
import type { MessageEvent, Thread } from "../../shared/records/index.ts";
import type { MessageTurn } from "../store/messages.ts";
import { withCodexClient } from "./codex/withClient.ts";
import { PROMPT_RETRIED, REVIEW_STARTED } from "./codexRuns.ts";
import type { AgentCore } from "./core.ts";
import { buildThreadEnv } from "./env.ts";

/**
 * Copies a conversation into a new thread, up to an entry or whole, and gives that thread an agent that remembers the
 * same. Null when there is no such thread; when the agent can't be forked the copy is removed again.
 */
export async function forkThread(core: AgentCore, threadId: string, upToStreamSeq?: number): Promise<Thread | null> {
  const { repository } = core;
  const source = repository.getThread(threadId);
  if (!source) return null;
  const { projectId, title, provider } = source;
  const copy = repository.createThread({ projectId, title: `${title} (fork)`, provider, parentThreadId: source.id });
  try {
    repository.copyMessagesForFork({ fromThreadId: source.id, toThreadId: copy.id, upToStreamSeq });
    await forkAgent(core, source, copy, upToStreamSeq);
    return copy;
  } catch (error) {
    repository.deleteThread(copy.id);
    throw error;
  }
}

async function forkAgent(core: AgentCore, source: Thread, copy: Thread, upToStreamSeq?: number): Promise<void> {
  const { repository } = core;
  const harnessId = resolveHarnessId(source);
  const providerThreadId = repository.getProviderThreadId(source.id, harnessId);
  const project = repository.getProject(source.projectId);
  if (!harnessHasCapability(harnessId, "thread_fork") || !providerThreadId || !project) return;

  const options = normalizeCodexThreadOptions(project.path, repository.getSettings().codexDefaults);
  const env = buildThreadEnv(repository, copy.id, project.id, harnessId);
  const forgotten = Number.isFinite(upToStreamSeq)
    ? countAgentMessages(
        repository.listMessagesForFork({ threadId: source.id }).filter((entry) => entry.streamSeq > upToStreamSeq!),
        repository.listMessageTurns(source.id),
      )
    : 0;
  const forkedId = await withCodexClient(copy.id, env, async (client) => {
    const id = await client.forkThread(providerThreadId, options);
    if (forgotten > 0) await client.rollbackThread(id, forgotten);
    return id;
  });
  repository.setProviderThreadId(copy.id, harnessId, forkedId);
}

/**
 * How many messages to the agent these entries stand for, which is what it counts when it rolls back, whatever it calls
 * them: prompts and steering input that reached it, a note for each review, and a prompt again that was retried.
 * Entries from before turns were noted count as received.
 */
export function countAgentMessages(entries: MessageEvent[], turns: MessageTurn[]): number {
  const firstNoted = turns.find((turn) => turn.turnId)?.streamSeq ?? Number.POSITIVE_INFINITY;
  const received = new Set(
    turns.filter((turn) => turn.turnId || turn.streamSeq < firstNoted).map((turn) => turn.messageId),
  );
  return entries.filter((entry) => {
    if (entry.role === "user") return received.has(entry.id);
    const activity = readStoredActivity(entry);
    return activity?.payload === REVIEW_STARTED || activity?.payload === PROMPT_RETRIED;
  }).length;
}
