/*
 * Has Codex resolve conflicted files in one read-only turn and returns their new contents, writing
 * nothing to disk itself. `resolveMergeConflicts` picks the files that carry conflict markers,
 * puts them into the prompt and asks for an answer in the shape of the schema.
 * `readMergeResolution` then keeps the entries that are well formed.
 */
import { asList, asObject, asString } from "../../../shared/loose.ts";
import type { Repository } from "../../store/repository.ts";
import { withCodexClient } from "../codex/withClient.ts";
import { buildGlobalEnv } from "../env.ts";
import { askOnce, readJsonAnswer, taskOptions } from "./ask.ts";

/** The agent writes every file out in full. */
const timeoutMs = 10 * 60_000;

/**
 * Given to the turn as its output schema. The reader below is more lenient: it does without a
 * summary and skips malformed files instead of refusing the whole answer.
 */
const MERGE_RESOLUTION_SCHEMA = {
  type: "object",
  additionalProperties: false,
  properties: {
    summary: { type: "string" },
    files: {
      type: "array",
      items: {
        type: "object",
        additionalProperties: false,
        properties: { path: { type: "string" }, content: { type: "string" } },
        required: ["path", "content"],
      },
    },
  },
  required: ["summary", "files"],
};

export interface MergeFile {
  /** Relative to the folder. */
  path: string;
  /**
   * With conflict markers on the way in, resolved in full on the way out.
   */
  content: string;
}

export interface MergeResolution {
  files: MergeFile[];
  /**
   * Left out, not empty, when the agent gave none.
   */
  summary?: string;
}

/**
 * Lets the agent resolve files with conflict markers. Null when there are none or no usable answer came; rejects when
 * the agent can't be reached. Whether every file is in the answer is for the caller to check.
 */
export async function resolveMergeConflicts(
  repository: Pick<Repository, "getSettings">,
  folder: string,
  given: MergeFile[],
): Promise<MergeResolution | null> {
  const files = given.flatMap(({ path, content }) => {
    const name = asString(path);
    // Both the opening and the closing marker must be there: a file with just `<<<<<<<` is passed
    // over.
    const conflicted = typeof content === "string" && content.includes("<<<<<<<") && content.includes(">>>>>>>");
    return name && conflicted ? [{ path: name, content }] : [];
  });
  if (files.length === 0) return null;
  const options = taskOptions(folder, { ...repository.getSettings().codexDefaults, collaborationMode: "coding" });
  const prompt = [
    "You are resolving git merge conflicts.",
    "For each provided file, remove all conflict markers and return a complete resolved file content.",
    "Rules:",
    "- Keep the output compileable and internally consistent.",
    "- Preserve intended behavior from both sides when possible.",
    "- Do not add extra commentary inside file contents.",
    "- Every input path must appear once in the output files array.",
    "",
    "Conflicted files:",
    ...files.flatMap(({ path, content }) => [`<file path="${path}">`, content, "</file>"]),
  ].join("\n");
  // A turn that fails gives an empty answer, which reads as null; the catch doesn't cover getting
  // the client.
  const answer = await withCodexClient(
    `merge-conflicts-${Date.now()}`,
    buildGlobalEnv(repository),
    (client) => askOnce(client, prompt, options, MERGE_RESOLUTION_SCHEMA).catch(() => ""),
    { timeoutMs },
  );
  return readMergeResolution(answer);
}

function readMergeResolution(answer: string): MergeResolution | null {
  const resolution = asObject(readJsonAnswer(answer));
  // Content is tested with `typeof` because `asString` trims: leading and trailing space must
  // survive, and an empty string is a valid resolved file. An entry without a path is dropped.
  const files = asList(resolution?.files).flatMap((entry) => {
    const file = asObject(entry);
    const path = asString(file?.path);
    return path && typeof file?.content === "string" ? [{ path, content: file.content }] : [];
  });
  const summary = asString(resolution?.summary);
  // A summary alone is no resolution, so without a usable file the result is null.
  return files.length > 0 ? { files, ...(summary && { summary }) } : null;
}
