import { resolveCodexBinaryPath } from "../../../utils/programs.ts";
import { CodexAppServerClient } from "./client.ts";
import type { CodexClient } from "./types.ts";

interface Limits {
  /** Ends the agent, and the work with an error, after this time. */
  timeoutMs?: number;
  /** The same as soon as this is aborted. */
  signal?: AbortSignal;
}

/**
 * Lends a connected client to `use` and ends it whatever happens. The agent is gone when the answer is there, so that
 * another client may resume what this one worked on. It may do nothing that needs leave. `label` is the thread's id, or
 * a name for work without one.
 */
export async function withCodexClient<T>(
  label: string,
  env: Record<string, string>,
  use: (client: CodexClient) => Promise<T>,
  { timeoutMs, signal }: Limits = {},
): Promise<T> {
  signal?.throwIfAborted();
  const client = new CodexAppServerClient({ executablePath: resolveCodexBinaryPath(), env, threadId: label });
  const close = () => client.close();
  signal?.addEventListener("abort", close);
  let late = false;
  const endLate = () => {
    late = true;
    close();
  };
  const timer = timeoutMs === undefined ? undefined : setTimeout(endLate, timeoutMs);
  try {
    await client.connect();
    return await use(client);
  } catch (error) {
    throw late ? new Error(`Codex did not finish within ${(timeoutMs ?? 0) / 1000} seconds.`) : error;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", close);
    close();
    await client.exited;
  }
}
