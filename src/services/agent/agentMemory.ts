// What an agent remembers of a conversation, read off the log.
import { readStoredActivity } from "../../shared/activity.ts";
import type { MessageEvent } from "../../shared/records/index.ts";
import type { MessageTurn } from "../store/messages.ts";

// Activity that stands for something in the agent's memory is known by these texts.
export const REVIEW_STARTED = "Starting code review...";
export const PROMPT_RETRIED = "Context compacted, retrying your prompt...";
export const COMPACTION_STARTED = "Context compaction started";
export const COMPACTION_FINISHED = "Context compaction finished";

interface Remembered {
  /** The newest entry of the log that this message tells of. */
  upTo: number;
  isSummary?: boolean;
}

/**
 * How many messages the agent must forget to remember nothing after an entry. It counts the messages to it, whatever it
 * calls them: prompts and steering input that reached it, a note for each review, a prompt again that was retried, and
 * the summary that a compaction leaves in place of all answers.
 */
export function countMessagesAfter(upToStreamSeq: number, log: MessageEvent[], turns: MessageTurn[]): number {
  const received = findReceived(turns);
  let memory: Remembered[] = [];
  let before: MessageEvent | undefined;
  for (const entry of log) {
    const activity = readStoredActivity(entry)?.payload;
    if (activity === COMPACTION_STARTED) continue;
    if (activity === COMPACTION_FINISHED || activity === PROMPT_RETRIED) {
      // An agent short of space sums up before it takes in the prompt that it was just given.
      const isNew = activity === COMPACTION_FINISHED && before !== undefined && received.has(before.id);
      const given = isNew ? memory.splice(-1) : [];
      const summary = { upTo: memory.at(-1)?.upTo ?? 0, isSummary: true };
      memory = [...memory.filter((message) => !message.isSummary), summary, ...given];
    }
    if (received.has(entry.id) || activity === REVIEW_STARTED || activity === PROMPT_RETRIED) {
      memory.push({ upTo: entry.streamSeq });
    }
    before = entry;
  }
  return memory.filter((message) => message.upTo > upToStreamSeq).length;
}

/** Prompts may be dropped before the agent sees them. Those from before turns were noted count as received. */
function findReceived(turns: MessageTurn[]): Set<string> {
  const firstNoted = turns.find((turn) => turn.turnId)?.streamSeq ?? Number.POSITIVE_INFINITY;
  return new Set(turns.filter((turn) => turn.turnId || turn.streamSeq < firstNoted).map((turn) => turn.messageId));
}
