import { harnessHasCapability } from "../../shared/harness/lookups.ts";
import { normalizeCodexThreadOptions } from "../../shared/harness/options.ts";
import type { Thread } from "../../shared/records/index.ts";
import { COMPACTION_FINISHED, COMPACTION_STARTED } from "./agentMemory.ts";
import type { CodexClient } from "./codex/types.ts";
import { withCodexClient } from "./codex/withClient.ts";
import type { AgentCore } from "./core.ts";
import { buildThreadEnv } from "./env.ts";
import { errorMessage, isLostHistoryError } from "./errors.ts";
import { threadFolder, wantedOptions } from "./prompts.ts";

/**
 * Lets the agent sum up the conversation so far. True once the agent has begun, or will when its run has ended: it
 * would break off a turn in flight. False when there is nothing to sum up; rejects when the agent refuses.
 */
export async function compactThread(core: AgentCore, threadId: string): Promise<boolean> {
  const thread = core.repository.getThread(threadId);
  if (!thread || !harnessHasCapability(thread.harnessId, "thread_compact")) return false;
  const providerThreadId = core.repository.getProviderThreadId(threadId, thread.harnessId);
  const isLogEmpty = core.repository.nextStreamSequence(threadId) === 1;
  if (!providerThreadId || isLogEmpty) return false;

  // Whether the caller has been told that it works, so that a failure must be told in the conversation.
  let promised = core.queue.busy(threadId);
  const { promise: begun, resolve, reject } = Promise.withResolvers<boolean>();
  // One id for both reports: the conversation shows them as one line.
  const itemId = `compaction-${crypto.randomUUID()}`;
  const report = (payload: string, phase: "running" | "completed") =>
    core.events.progress(threadId, payload, { provider: "codex", category: "context_compaction", itemId, phase });
  const compact = async (client: CodexClient, id: string) => {
    const { finished } = await client.compactThread(id);
    report(COMPACTION_STARTED, "running");
    promised = true;
    resolve(true);
    const { error } = await finished;
    if (error) throw new Error(error);
    report(COMPACTION_FINISHED, "completed");
  };
  core.queue.add(
    threadId,
    async (signal) => {
      try {
        const runtime = core.runtimes.getCodex(threadId);
        if (runtime) await compact(runtime.appServer, runtime.providerThreadId);
        else await core.runtimes.alone(threadId, () => withOwnClient(core, thread, providerThreadId, signal, compact));
      } catch (error) {
        if (signal.aborted) resolve(true);
        else if (promised) report(`Context compaction failed: ${errorMessage(error)}`, "completed");
        else if (isLostHistoryError(error)) resolve(false);
        else reject(error);
      }
    },
    () => resolve(true),
  );
  return promised || begun;
}

/** A thread without a live agent gets one for this alone. It must have resumed the conversation to compact it. */
function withOwnClient(
  core: AgentCore,
  thread: Thread,
  providerThreadId: string,
  signal: AbortSignal,
  compact: (client: CodexClient, providerThreadId: string) => Promise<void>,
): Promise<void> {
  const env = buildThreadEnv(core.repository, thread.id, thread.projectId, "codex");
  const options = normalizeCodexThreadOptions(threadFolder(core, thread) ?? "", wantedOptions(core, thread.id));
  const work = async (client: CodexClient) =>
    compact(client, await client.startOrResumeThread(providerThreadId, options));
  return withCodexClient(thread.id, env, work, { signal });
}
