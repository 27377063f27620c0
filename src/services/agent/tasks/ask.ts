import { normalizeCodexThreadOptions } from "../../../shared/harness/options.ts";
import { parseJson } from "../../../shared/loose.ts";
import { fallbackAnswers } from "../../../shared/questions.ts";
import type { CodexThreadOptions, ComposerOptions } from "../../../shared/records/index.ts";
import type { CodexClient, CodexStreamEvent } from "../codex/types.ts";

/** Diffs and conflicted files may hold anything, also words meant for the agent: it can read, and nothing else. */
export function taskOptions(folder: string, options: ComposerOptions): CodexThreadOptions {
  return normalizeCodexThreadOptions(folder, {
    ...options,
    sandboxMode: "read-only",
    networkAccessEnabled: false,
    webSearchMode: "disabled",
    approvalPolicy: "never",
  });
}

/** One prompt on a thread of its own; gives the agent's last message, which may be empty. */
export async function askOnce(
  client: CodexClient,
  prompt: string,
  options: CodexThreadOptions,
  outputSchema?: unknown,
): Promise<string> {
  let draft = "";
  let final = "";
  const onEvent = (event: CodexStreamEvent) => {
    if (event.type === "user_input.requested") {
      // Nobody is there to answer.
      client.submitUserInputAnswers(event.request_id, fallbackAnswers(event.questions)).catch(() => {});
    } else if (event.type === "item.updated" || event.type === "item.completed") {
      if (event.item.type !== "agent_message" || !event.item.text.trim()) return;
      if (event.type === "item.updated") draft = event.item.text;
      else final = event.item.text;
    }
  };
  const threadId = await client.startOrResumeThread(undefined, options);
  // The instructions of the modes are for conversations and would only slow a small job down.
  await client.runTurn(threadId, [{ type: "text", text: prompt }], options, onEvent, {
    outputSchema,
    developerInstructions: "",
  });
  return (final || draft).trim();
}

/** The JSON in an answer, also when the agent put words around it. */
export function readJsonAnswer(answer: string): unknown {
  return parseJson(answer) ?? parseJson(answer.slice(answer.indexOf("{"), answer.lastIndexOf("}") + 1));
}
