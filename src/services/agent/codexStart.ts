/*
 * Brings up a Codex app server for one thread and hands it over as that thread's runtime. The
 * steps run in order: connect, open the conversation, write the provider's thread id and the
 * session to the repository, then register. An abort or a failure on the way closes the server,
 * and the error goes on to the caller.
 */
import { codexThreadOptionsKey, normalizeCodexThreadOptions } from "../../shared/harness/options.ts";
import type { CodexThreadOptions } from "../../shared/records/index.ts";
import { resolveCodexBinaryPath } from "../../utils/programs.ts";
import { CodexAppServerClient } from "./codex/client.ts";
import type { CodexClient } from "./codex/types.ts";
import type { AgentCore } from "./core.ts";
import { buildThreadEnv } from "./env.ts";
import { isLostHistoryError } from "./errors.ts";
import { hashEnvironment, type RuntimeStart } from "./runtimes.ts";

/** Starts a Codex agent for a thread and lets it take up the conversation where it was left. */
export async function startCodexRuntime(core: AgentCore, start: RuntimeStart): Promise<void> {
  const { thread, cwd, options, signal, register } = start;
  const { repository, permissionEngine } = core;
  const env = buildThreadEnv(repository, thread.id, thread.projectId, "codex");
  const threadOptions = normalizeCodexThreadOptions(cwd, options);
  const appServer = new CodexAppServerClient({
    executablePath: resolveCodexBinaryPath(),
    env,
    threadId: thread.id,
    decideApproval: (request) => permissionEngine.allows(request, threadOptions.sandboxMode),
  });
  const close = () => appServer.close();
  // An abort closes the server at once, so a connect or resume in progress need not run its course
  // first.
  signal.addEventListener("abort", close);
  try {
    await appServer.connect();
    const providerThreadId = await openProviderThread(core, appServer, thread.id, threadOptions);
    // An abort may arrive just as the conversation opens. Without this check a closed server would
    // be stored and registered as a live runtime.
    signal.throwIfAborted();
    repository.setProviderThreadId(thread.id, "codex", providerThreadId);
    repository.startSession({ threadId: thread.id, ptyPid: -1, cwd, envHash: hashEnvironment(env) });
    register({
      kind: "codex_app_server",
      threadId: thread.id,
      harnessId: "codex",
      cwd,
      appServer,
      providerThreadId,
      threadOptions,
      optionsKey: codexThreadOptionsKey(threadOptions),
    });
  } catch (error) {
    close();
    // The next attempt may begin as soon as this one has ended.
    await appServer.exited;
    throw error;
  } finally {
    // Once registered, the server must outlive this signal.
    signal.removeEventListener("abort", close);
  }
}

/** An agent that has lost its record of the conversation goes on without it; our own log is untouched. */
async function openProviderThread(
  core: AgentCore,
  appServer: CodexClient,
  threadId: string,
  options: CodexThreadOptions,
): Promise<string> {
  const known = core.repository.getProviderThreadId(threadId, "codex") ?? undefined;
  try {
    return await appServer.startOrResumeThread(known, options);
  } catch (error) {
    // Without a known id the failed call was already a fresh start, so repeating it would change
    // nothing. Other errors keep the stored id for a later resume.
    if (!known || !isLostHistoryError(error)) throw error;
    // Cleared before the retry: if that fails too, the next attempt doesn't ask for the lost
    // conversation again.
    core.repository.clearProviderThreadId(threadId, "codex");
    return appServer.startOrResumeThread(undefined, options);
  }
}
