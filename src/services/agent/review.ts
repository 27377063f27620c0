import { harnessHasCapability } from "../../shared/harness/lookups.ts";
import type { CodexReviewTarget } from "./codex/types.ts";
import { reportRunFailure, runCodexReview } from "./codexRuns.ts";
import type { AgentCore } from "./core.ts";
import { ensureForRun, threadFolder, wantedOptions } from "./prompts.ts";

/**
 * Lets the thread's agent review a commit, or the thread's work. True once the review is queued; false when the thread
 * can't. Rejects when an agent must be started and can't be.
 */
export async function startReview(core: AgentCore, threadId: string, target: CodexReviewTarget): Promise<boolean> {
  const thread = core.repository.getThread(threadId);
  const cwd = thread && threadFolder(core, thread);
  if (!thread || !cwd || !harnessHasCapability(thread.harnessId, "review")) return false;
  const drops = core.queue.drops(threadId);
  if (!core.queue.busy(threadId)) await core.runtimes.ensure(thread, cwd, wantedOptions(core, threadId));
  if (core.queue.drops(threadId) !== drops) return false;
  core.queue.add(threadId, async (signal) => {
    try {
      const runtime = await ensureForRun(core, threadId, cwd, wantedOptions(core, threadId));
      if (runtime.kind === "codex_app_server") await runCodexReview(core, runtime, target);
    } catch (error) {
      if (!signal.aborted) reportRunFailure(core, threadId, "review", error);
    }
  });
  return true;
}
