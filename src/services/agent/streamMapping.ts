// What the Codex stream means to the conversation. Pure: who gets the results stands in `codexRuns.ts`.

import { classifyCommandIntent, unwrapShellCommand } from "../../shared/commands.ts";
import type { SessionEventData, SessionEventType } from "../../shared/records/index.ts";
import { cleanConversationText } from "../../shared/terminalText.ts";
import { cutText, lastPathSegment, pluralize } from "../../shared/text.ts";
import { COMPACTION_FINISHED, COMPACTION_STARTED } from "./agentMemory.ts";
import type { CodexStreamEvent, CodexStreamItem } from "./codex/types.ts";
import type { FileChange } from "./fileDiffs.ts";
import { classifyToolIntent, isUserInputRequestTool, readToolQuestions } from "./toolCalls.ts";

/**
 * The part of a session event that the mapping can settle by itself. It becomes the `event` kind
 * of `MappedEvent`, the one kind that brings its own `type`.
 */
interface EventDraft {
  type: SessionEventType;
  payload: string;
  data: SessionEventData;
}

/**
 * Readers branch on `kind`. The mapping functions return undefined instead of a member of this
 * union when an event has nothing to show.
 */
type MappedEvent =
  | ({ kind: "event" } & EventDraft)
  /** A finished answer, to be stored. */
  | { kind: "answer"; text: string; data: SessionEventData }
  /** Files that changed, whose diffs are still to be found. */
  | { kind: "file_change"; payload: string; data: SessionEventData; changes: FileChange[] };

/** Item id to the draft last pushed for it. One map per run. */
export type Drafts = Map<string, string>;

/**
 * The type is `progress` for every event made here, so `category`, `phase` and `status` in the
 * data are what tells them apart.
 */
const progress = (payload: string, data: SessionEventData): MappedEvent => ({
  kind: "event",
  type: "progress",
  payload,
  data,
});

/**
 * Feed it the events of one run in stream order with the same `drafts` map: whether a piece of an
 * answer counts as new depends on what the previous call left there. The map is touched for agent
 * messages and for nothing else.
 */
export function mapStreamEvent(event: CodexStreamEvent, drafts: Drafts): MappedEvent | undefined {
  // The base of the thread and turn events. The two user input cases build their data without it
  // and so carry no `eventType`.
  const data = { provider: "codex", eventType: event.type };
  switch (event.type) {
    case "thread.started":
      return progress("Thinking...", { ...data, category: "thread", threadId: event.thread_id });
    case "turn.started":
      return progress("Turn started", { ...data, category: "turn", turnId: event.turn_id });
    case "turn.completed": {
      // The phase singles out `interrupted`. A missing status gives `completed` for both phase and
      // status; another status is kept as it came, beside phase `completed`.
      const phase = event.status === "interrupted" ? "interrupted" : "completed";
      return progress("Turn completed", { ...data, category: "turn", phase, status: event.status || "completed" });
    }
    case "item.started":
    case "item.updated":
    case "item.completed":
      return mapItem(event.type, event.item, drafts);
    case "user_input.requested": {
      // The request id is what the answer must be sent with, and what a later withdrawal names.
      const { request_id: requestId, questions } = event;
      return progress("Waiting for your input", {
        provider: "codex",
        category: "user_input_request",
        phase: "awaiting_user_input",
        requestId,
        questions,
      });
    }
    case "user_input.withdrawn":
      // Same category and `requestId` as the question, now with phase `completed`, so the two can
      // be paired and the waiting ended.
      return progress("Question withdrawn", {
        provider: "codex",
        category: "user_input_request",
        phase: "completed",
        requestId: event.request_id,
      });
    // The run reports its failure itself, and the agent gets over the others.
    case "turn.failed":
    case "error":
      return undefined;
  }
}

function mapItem(eventType: string, item: CodexStreamItem, drafts: Drafts): MappedEvent | undefined {
  const data: SessionEventData = { provider: "codex", itemType: item.type, itemId: item.id, eventType };
  switch (item.type) {
    case "agent_message":
      return mapAnswer(item, data, drafts);
    case "reasoning": {
      // Cleaning waits for the finished item; earlier stages pass the text on raw. When nothing is
      // left, the payload falls back to `Thinking...` while `text` in the data stays as empty as
      // it was.
      const text = eventType === "item.completed" ? cleanConversationText(item.text) : item.text;
      return progress(text || "Thinking...", { ...data, category: "reasoning", text });
    }
    case "command_execution": {
      // The shell wrapper comes off first, so that both the shown text and the intent below come
      // from the command proper. If nothing remains, `(command)` takes its place in both.
      const command = unwrapShellCommand(item.command) || "(command)";
      // Only the intent `read` moves the event to `file_read`. Any other stays a `command`, with
      // the exact intent kept in the data.
      const commandIntent = classifyCommandIntent(command);
      return progress(`${commandVerb(item.status)}: ${command}`, {
        ...data,
        category: commandIntent === "read" ? "file_read" : "command",
        status: item.status,
        command,
        commandIntent,
        ...describeOutput(item.aggregated_output),
        ...(item.exit_code !== undefined && { exitCode: item.exit_code }),
      });
    }
    case "file_change": {
      const { changes, status } = item;
      // `declined` fails with or without changes, but `failed` does so only with an empty list: a
      // failed patch that still names two files is worded as an update, and its `status` tells the
      // difference.
      const failed = status === "declined" || (status === "failed" && changes.length === 0);
      const updated =
        changes.length > 0 ? `Updated ${pluralize(changes.length, "file", "files")}` : "Applying file changes";
      const payload = failed ? "File patch failed" : updated;
      const details: SessionEventData = { ...data, category: "file_change", status, files: changes };
      // Diffs are asked for once the patch is completed and names at least one file. Every other
      // state is plain progress with the same details.
      return status === "completed" && changes.length > 0
        ? { kind: "file_change", payload, data: details, changes }
        : progress(payload, details);
    }
    case "mcp_tool_call":
      return mapToolCall(item, data);
    case "web_search":
      return progress(`Web search: ${item.query}`, { ...data, category: "web_search", query: item.query });
    case "image_view":
      return progress(`Viewed image: ${lastPathSegment(item.path) || "image"}`, {
        ...data,
        category: "file_read",
        ...(item.path && { path: item.path }),
      });
    case "todo_list": {
      // Two finished steps out of five read `Plan updated (2/5)`; an empty list reads `(0/0)`.
      const done = item.items.filter((todo) => todo.completed).length;
      return progress(`Plan updated (${done}/${item.items.length})`, { ...data, category: "plan", todos: item.items });
    }
    case "contextCompaction": {
      // Started and updated items share the opening text, and completion alone switches to the
      // closing one.
      const payload = eventType === "item.completed" ? COMPACTION_FINISHED : COMPACTION_STARTED;
      return progress(payload, { ...data, category: "context_compaction" });
    }
    // The prompt was stored when it was sent, and who started a review was told so.
    case "userMessage":
    case "enteredReviewMode":
    case "exitedReviewMode":
      return undefined;
    default:
      // An item type without a case here still shows up under its own name instead of vanishing.
      return progress(`Item update: ${item.type}`, { ...data, category: "item" });
  }
}

/**
 * Called for every piece of an answer with the whole text so far, which must not be read through each time: a draft
 * only grows, so its length tells whether it is new.
 */
function mapAnswer(
  item: Extract<CodexStreamItem, { type: "agent_message" }>,
  data: SessionEventData,
  drafts: Drafts,
): MappedEvent | undefined {
  // The finished text takes the place of the draft, so the entry goes first, even if the answer
  // turns out blank and gives no event. Cleaning the whole text is affordable here because it
  // happens once per answer.
  if (data.eventType === "item.completed") {
    drafts.delete(item.id);
    const text = cleanConversationText(item.text).trim();
    return text ? { kind: "answer", text, data: { ...data, category: "assistant_message", final: true } } : undefined;
  }
  const before = drafts.get(item.id);
  // A blank first piece is not stored, so the next piece still counts as the first. After that the
  // length decides: with `Hi` stored, another `Hi` gives nothing and `Hi there` gives an event.
  if (before === undefined ? item.text.trim() === "" : item.text.length === before.length) return undefined;
  drafts.set(item.id, item.text);
  // `mapItem` makes this object anew for each call, so it can be filled in place without changing
  // an earlier event.
  data.category = "assistant_draft";
  data.text = item.text;
  return progress("Drafting response...", data);
}

/**
 * A declined command counts as failed, and a status not named here reads as still running.
 */
function commandVerb(status: string): string {
  if (status === "completed") return "Command completed";
  return status === "failed" || status === "declined" ? "Command failed" : "Running command";
}

function describeOutput(output: string): Pick<SessionEventData, "outputPreview" | "outputTail"> {
  // Blank lines are dropped before the last eight are taken, so they use up no room in the tail.
  // Of ten lines with text, the tail starts at the third and the preview is the tenth.
  const lines = output
    .trim()
    .split("\n")
    .map((line) => line.replaceAll("\r", ""))
    .filter((line) => line.trim() !== "");
  // Without output there are no keys at all, so the spread in `mapItem` adds nothing.
  if (lines.length === 0) return {};
  return { outputPreview: lines.at(-1)!.trim(), outputTail: cutText(lines.slice(-8).join("\n"), 1400) };
}

function mapToolCall(item: Extract<CodexStreamItem, { type: "mcp_tool_call" }>, data: SessionEventData): MappedEvent {
  const { server, tool, status } = item;
  const details: SessionEventData = {
    ...data,
    status,
    ...(server && { server }),
    ...(tool && { tool, command: tool }),
  };
  // Questions to the user leave early with a category of their own; the guess from the tool's name
  // below is for all other tools.
  if (isUserInputRequestTool(tool)) {
    const questions = readToolQuestions(item);
    // A failed call ends the waiting too, so its phase is also `completed`.
    const answered = status === "completed" || status === "failed";
    const count = questions.length > 0 ? ` (${pluralize(questions.length, "question", "questions")})` : "";
    return progress(answered ? "User input received" : `Waiting for your input${count}`, {
      ...details,
      category: "user_input_request",
      phase: answered ? "completed" : "awaiting_user_input",
      ...(questions.length > 0 && { questions }),
      allowCustomOption: true,
    });
  }
  // The intent picks the category: a completed `search_docs` contains `search`, so it is a `read`,
  // lands in `file_read` and shows as `Tool completed: search_docs`. Writing tools get the
  // category `file_change` but remain plain progress, without a search for diffs.
  const intent = classifyToolIntent(tool);
  const verb = status === "completed" ? "Tool completed" : "Tool call";
  return progress(tool ? `${verb}: ${tool}` : verb, {
    ...details,
    category: { read: "file_read", write: "file_change", other: "tool_call" }[intent],
    commandIntent: intent,
  });
}
