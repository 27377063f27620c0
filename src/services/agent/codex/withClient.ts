import { resolveCodexBinaryPath } from "../../../utils/programs.ts";
import { CodexAppServerClient } from "./client.ts";
import type { CodexClient, CodexClientSetup } from "./types.ts";

export interface ClientLimits {
  /** Everything is refused without it. */
  decideApproval?: CodexClientSetup["decideApproval"];
  /** Ends the agent, and the work with an error, after this time. */
  timeoutMs?: number;
}

/**
 * Lends a connected client to `use` and ends it whatever happens. The agent is gone when the answer is there, so that
 * another client may resume what this one worked on. `label` is the thread's id, or a name for work without one.
 */
export async function withCodexClient<T>(
  label: string,
  env: Record<string, string>,
  use: (client: CodexClient) => Promise<T>,
  { decideApproval, timeoutMs }: ClientLimits = {},
): Promise<T> {
  const client = new CodexAppServerClient({
    executablePath: resolveCodexBinaryPath(),
    env,
    threadId: label,
    decideApproval,
  });
  let late = false;
  const endLate = () => {
    late = true;
    client.close();
  };
  const timer = timeoutMs === undefined ? undefined : setTimeout(endLate, timeoutMs);
  try {
    await client.connect();
    return await use(client);
  } catch (error) {
    throw late ? new Error(`Codex did not finish within ${(timeoutMs ?? 0) / 1000} seconds.`) : error;
  } finally {
    clearTimeout(timer);
    client.close();
    await client.exited;
  }
}
