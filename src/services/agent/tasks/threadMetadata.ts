/*
 * Gives a chat thread a short title and description by asking Codex once about the first prompt.
 * `generateThreadMetadata` first makes sure that there is text, a thread that runs on Codex and a
 * project, then sends the prompt with a schema. The reply is parsed loosely, searched for the two
 * strings and cut to length, and the result has both or is null.
 */
import { overlayOptions } from "../../../shared/harness/options.ts";
import { asRecord, asString, parseJson } from "../../../shared/loose.ts";
import type { ComposerOptions, ThreadMetadataSuggestion } from "../../../shared/records/index.ts";
import type { Repository } from "../../store/repository.ts";
import { withCodexClient } from "../codex/withClient.ts";
import { buildThreadEnv } from "../env.ts";
import { getHarnessDefinition } from "../harness/definitions.ts";
import { askOnce, readJsonAnswer, taskOptions } from "./ask.ts";

const timeoutMs = 90_000;

const THREAD_METADATA_SCHEMA = {
  type: "object",
  additionalProperties: false,
  properties: { title: { type: "string" }, description: { type: "string" } },
  required: ["title", "description"],
};

/** Names a new thread after its first prompt. Rejects when the agent fails, null when there is nothing to name it by. */
export async function generateThreadMetadata(
  repository: Repository,
  threadId: string,
  input: string,
  given?: ComposerOptions,
): Promise<ThreadMetadataSuggestion | null> {
  const userPrompt = input.trim();
  // A blank prompt skips the lookup and leaves through the same null as an unknown thread.
  const thread = userPrompt ? repository.getThread(threadId) : null;
  if (!thread || getHarnessDefinition(thread.harnessId)?.runtimeKind !== "codex_app_server") return null;
  const project = repository.getProject(thread.projectId);
  if (!project) return null;

  const defaults = overlayOptions(repository.getSettings().codexDefaults, given);
  // `given` is laid over the settings first and `taskOptions` puts its own limits on top, so
  // neither can ask for more than reading.
  const options = taskOptions(project.path, { ...defaults, collaborationMode: "plan" });
  const prompt = [
    "Generate metadata for a new chat thread based on this first user prompt.",
    "Return concise plain-English strings.",
    "Title: 2-4 words, very short and specific.",
    "Description: 2-6 words summarizing intent.",
    "Avoid filler words and avoid repeating the exact user text.",
    "",
    "User prompt:",
    userPrompt,
  ].join("\n");
  const env = buildThreadEnv(repository, threadId, project.id, "codex");
  // No catch here: a failed turn rejects, in contrast to an answer without a usable title, which
  // gives null.
  const answer = await withCodexClient(
    threadId,
    env,
    (client) => askOnce(client, prompt, options, THREAD_METADATA_SCHEMA),
    { timeoutMs },
  );
  return readThreadMetadataSuggestion(readJsonAnswer(answer));
}

export function readThreadMetadataSuggestion(value: unknown): ThreadMetadataSuggestion | null {
  const found = extractMetadataObject(value);
  // A missing string is shortened as an empty one, and the check below also catches text that is
  // empty once its quotes are gone.
  const title = shorten(found?.title ?? "", 4, 36);
  const description = shorten(found?.description ?? "", 6, 56);
  return title && description ? { title, description } : null;
}

/** Looks for a title with a description anywhere in an answer, nearest first; agents like to wrap what they give. */
function extractMetadataObject(value: unknown): ThreadMetadataSuggestion | null {
  const queue = [value];
  const seen = new Set<unknown>();
  // The loop also visits what is pushed while it runs, which makes the search go level by level.
  // `seen` keeps an object from being searched twice.
  for (const entry of queue) {
    const record = asRecord(entry);
    if (!record || seen.has(record)) continue;
    seen.add(record);
    const title = asString(record.title);
    // `summary` is taken when there is no usable `description`.
    const description = asString(record.description) ?? asString(record.summary);
    if (title && description) return { title, description };
    for (const member of Object.values(record)) {
      const text = asString(member);
      // Objects may come as JSON text: in `{ result: '{"title":"A b","summary":"C d"}' }` the
      // outer object has no title, so the text is parsed, queued and found next.
      if (text?.startsWith("{") && text.endsWith("}")) queue.push(parseJson(text));
      else if (Array.isArray(member)) queue.push(...member);
      else queue.push(member);
    }
  }
  return null;
}

function shorten(text: string, words: number, characters: number): string {
  // Runs of whitespace become one space first, so that splitting counts real words.
  const bare = text.replace(/\s+/g, " ").replace(/^["'`]+|["'`]+$/g, "");
  // Words are limited before characters, and the last trim removes a space that the character cut
  // may leave at the end.
  return bare.trim().split(" ").slice(0, words).join(" ").slice(0, characters).trim();
}
