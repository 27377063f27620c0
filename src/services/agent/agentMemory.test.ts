/*
 * Checks countMessagesAfter against logs written as short lists of strings. `forgotten` turns such
 * a list into entries and turns, then asks how many messages come off when a fork keeps everything
 * up to `after`.
 */
import { expect, test } from "vitest";
import { formatStoredActivity } from "../../shared/activity.ts";
import type { MessageEvent } from "../../shared/records/index.ts";
import { COMPACTION_FINISHED, COMPACTION_STARTED, countMessagesAfter, PROMPT_RETRIED } from "./agentMemory.ts";

const compaction = [COMPACTION_STARTED, COMPACTION_FINISHED];

/** Single capitals are prompts, of which those in `unseen` never reached the agent. */
function forgotten(log: string[], after: string, unseen = ""): number {
  const entries = log.map((text, index): MessageEvent => {
    const isPrompt = text.length === 1;
    const content = isPrompt ? text : formatStoredActivity({ type: "progress", payload: text, ts: "" });
    // Positions start at 1, so `log.indexOf(after) + 1` below is the position of that very entry.
    return { id: text, threadId: "t", role: isPrompt ? "user" : "system", content, ts: "", streamSeq: index + 1 };
  });
  // A prompt without a turnId counts as never received once an earlier one has its turnId.
  const turns = entries
    .filter((entry) => entry.role === "user")
    .map(({ id, streamSeq }) => ({ messageId: id, streamSeq, ...(!unseen.includes(id) && { turnId: "turn" }) }));
  return countMessagesAfter(log.indexOf(after) + 1, entries, turns);
}

// In the last case B, the summary up to B, the retried prompt and C all lie after A, hence 4.
test.each<[string, string[], string, number]>([
  ["prompts", ["A", "said", "B", "C"], "A", 2],
  ["a summary that tells of forgotten prompts", ["A", "B", "said", ...compaction, "C"], "A", 3],
  ["no summary of what stays", ["A", "B", "said", ...compaction, "C"], "B", 1],
  ["only the latest summary", ["A", "B", "said", ...compaction, "C", "said", ...compaction, "D"], "A", 4],
  ["no summary made on the way to the next prompt", ["A", "said", "B", ...compaction, "C"], "A", 2],
  ["a prompt that was retried, twice", ["A", "B", PROMPT_RETRIED, "C"], "A", 4],
])("a fork forgets %s", (_, log, after, count) => {
  expect(forgotten(log, after)).toBe(count);
});

test("what the agent never saw needs no forgetting", () => {
  expect(forgotten(["A", "B", "C", "D"], "A", "C")).toBe(2);
});
