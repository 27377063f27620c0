import { harnessHasCapability } from "../../shared/harness/lookups.ts";
import { normalizeCodexThreadOptions } from "../../shared/harness/options.ts";
import type { Thread } from "../../shared/records/index.ts";
import { countMessagesAfter } from "./agentMemory.ts";
import type { CodexClient } from "./codex/types.ts";
import { withCodexClient } from "./codex/withClient.ts";
import type { AgentCore } from "./core.ts";
import { buildThreadEnv } from "./env.ts";
import { isLostHistoryError } from "./errors.ts";

const timeoutMs = 2 * 60_000;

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
  const { harnessId } = source;
  const providerThreadId = repository.getProviderThreadId(source.id, harnessId);
  const project = repository.getProject(source.projectId);
  if (!harnessHasCapability(harnessId, "thread_fork") || !providerThreadId || !project) return;

  const options = normalizeCodexThreadOptions(project.path, repository.getSettings().codexDefaults);
  const env = buildThreadEnv(repository, copy.id, project.id, harnessId);
  const turns = repository.listMessageTurns(source.id);
  const forgotten = Number.isFinite(upToStreamSeq)
    ? countMessagesAfter(upToStreamSeq!, repository.listMessagesForFork({ threadId: source.id }), turns)
    : 0;
  const fork = async (client: CodexClient) => {
    const id = await client.forkThread(providerThreadId, options);
    if (forgotten > 0) await client.rollbackThread(id, forgotten);
    return id;
  };
  const forkedId = await withCodexClient(copy.id, env, fork, { timeoutMs }).catch((error) => {
    // Of a conversation in which it was never told anything an agent keeps no record.
    if (isLostHistoryError(error) && !turns.some((turn) => turn.turnId)) return undefined;
    throw error;
  });
  if (forkedId) repository.setProviderThreadId(copy.id, harnessId, forkedId);
}
