import { harnessHasCapability, resolveHarnessId } from "../../shared/harness/lookups.ts";
import { normalizeCodexThreadOptions } from "../../shared/harness/options.ts";
import type { Thread } from "../../shared/records/index.ts";
import { COMPACTION_FINISHED, COMPACTION_STARTED } from "./agentMemory.ts";
import type { CodexClient } from "./codex/types.ts";
import { withCodexClient } from "./codex/withClient.ts";
import type { AgentCore } from "./core.ts";
import { buildThreadEnv } from "./env.ts";
import { errorMessage } from "./errors.ts";
import { threadFolder, wantedOptions } from "./prompts.ts";

/**
 * Lets the agent sum up the conversation so far. True once the agent has begun, or will when its run has ended: it
 * would break off a turn in flight. Rejects when the agent refuses.
 */
export async function compactThread(core: AgentCore, threadId: string): Promise<boolean> {
  const thread = core.repository.getThread(threadId);
  if (!thread || !harnessHasCapability(resolveHarnessId(thread), "thread_compact")) return false;
  const providerThreadId = core.repository.getProviderThreadId(threadId, resolveHarnessId(thread));
  if (!providerThreadId) return false;

  // Whether the caller has been told that it works, so that a failure must be told in the conversation.
  let promised = core.queue.busy(threadId);
  const { promise: begun, resolve, reject } = Promise.withResolvers<void>();
  // One id for both reports: the conversation shows them as one line.
  const itemId = `compaction-${crypto.randomUUID()}`;
  const report = (payload: string, phase: "running" | "completed") =>
    core.events.progress(threadId, payload, { provider: "codex", category: "context_compaction", itemId, phase });
  core.queue.add(
    threadId,
    async (signal) => {
      const compact = async (client: CodexClient, id: string) => {
        const { finished } = await client.compactThread(id);
        report(COMPACTION_STARTED, "running");
        promised = true;
        resolve();
        const { error } = await finished;
        if (error) throw new Error(error);
        report(COMPACTION_FINISHED, "completed");
      };
      try {
        const runtime = core.runtimes.getCodex(threadId);
        if (runtime) await compact(runtime.appServer, runtime.providerThreadId);
        else
          await core.runtimes.alone(threadId, (stop) => withOwnClient(core, thread, providerThreadId, stop, compact));
      } catch (error) {
        if (!promised) reject(error);
        else if (!signal.aborted) report(`Context compaction failed: ${errorMessage(error)}`, "completed");
      }
    },
    resolve,
  );
  if (!promised) await begun;
  return true;
}

/** A thread without a live agent gets one for this alone. It must have resumed the conversation to compact it. */
async function withOwnClient(
  core: AgentCore,
  thread: Thread,
  providerThreadId: string,
  signal: AbortSignal,
  compact: (client: CodexClient, providerThreadId: string) => Promise<void>,
): Promise<void> {
  const env = buildThreadEnv(core.repository, thread.id, thread.projectId, "codex");
  const options = normalizeCodexThreadOptions(threadFolder(core, thread) ?? "", wantedOptions(core, thread.id));
  await withCodexClient(thread.id, env, async (client) => {
    const close = () => client.close();
    signal.addEventListener("abort", close);
    try {
      await compact(client, await client.startOrResumeThread(providerThreadId, options));
    } finally {
      signal.removeEventListener("abort", close);
    }
  });
}
