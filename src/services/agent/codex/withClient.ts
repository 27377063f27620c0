import { resolveCodexBinaryPath } from "../../../utils/programs.ts";
import { CodexAppServerClient } from "./client.ts";
import type { CodexClient, CodexClientSetup } from "./types.ts";

/**
 * Lends a connected client to `use` and ends it whatever happens. The agent is gone when the answer is there, so that
 * another client may resume what this one worked on. `label` is the thread's id, or a name for work without one.
 */
export async function withCodexClient<T>(
  label: string,
  env: Record<string, string>,
  use: (client: CodexClient) => Promise<T>,
  decideApproval?: CodexClientSetup["decideApproval"],
): Promise<T> {
  const client = new CodexAppServerClient({
    executablePath: resolveCodexBinaryPath(),
    env,
    threadId: label,
    decideApproval,
  });
  try {
    await client.connect();
    return await use(client);
  } finally {
    client.close();
    await client.exited;
  }
}
