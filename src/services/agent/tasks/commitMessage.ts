/*
 * Asks Codex in a single read-only turn for a git subject line. The prompt is built from the file
 * names and the diff, `askOnce` runs it, and `readCommitSubject` reduces the reply to one bare
 * line, or null when nothing is left.
 */
import { cleanConversationText } from "../../../shared/terminalText.ts";
import type { Repository } from "../../store/repository.ts";
import { withCodexClient } from "../codex/withClient.ts";
import { buildGlobalEnv } from "../env.ts";
import { askOnce, taskOptions } from "./ask.ts";

const timeoutMs = 90_000;

/** A subject line for staged changes. Null when the agent has none to offer; rejects when it can't be reached. */
export async function suggestCommitMessage(
  repository: Pick<Repository, "getSettings">,
  folder: string,
  files: string[],
  diff: string,
): Promise<string | null> {
  // Names that are blank after trimming don't count; with none left, no client is opened.
  const names = files.map((file) => file.trim()).filter(Boolean);
  if (names.length === 0) return null;
  const options = taskOptions(folder, { ...repository.getSettings().codexDefaults, collaborationMode: "coding" });
  const prompt = [
    "Write a single git commit subject line for the staged changes.",
    "Rules:",
    "- Return exactly one line.",
    "- Use imperative mood.",
    "- Keep it under 72 characters if possible.",
    "- No trailing period, no quotes, no markdown.",
    "",
    "Staged files:",
    ...names.map((name) => `- ${name}`),
    "",
    "Staged diff (may be truncated):",
    diff.trim() || "(no diff text available)",
  ].join("\n");
  // The catch sits inside the callback: a failed turn becomes an empty answer and thus null, while
  // a client that can't be had still rejects.
  const answer = await withCodexClient(
    `commit-message-${Date.now()}`,
    buildGlobalEnv(repository),
    (client) => askOnce(client, prompt, options).catch(() => ""),
    { timeoutMs },
  );
  return readCommitSubject(answer);
}

export function readCommitSubject(answer: string): string | null {
  const line = cleanConversationText(answer)
    .split("\n")
    .map((text) => text.trim())
    .find(Boolean);
  // Quote marks go from both ends only, so `"Fix it."` becomes `Fix it.` and inner ones stay. A
  // line of nothing but quotes ends up empty, hence null.
  const subject = line?.replace(/^["'`]+|["'`]+$/g, "").trim();
  return subject?.slice(0, 120) || null;
}
