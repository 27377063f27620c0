// One run of a Codex agent: a prompt or a review, from the request to the last event of its turn.
import { isCodexAuthErrorText } from "../../shared/activity.ts";
import type { SessionEventData } from "../../shared/records/index.ts";
import { cleanConversationText } from "../../shared/terminalText.ts";
import { PROMPT_RETRIED, REVIEW_STARTED } from "./agentMemory.ts";
import type { CodexInputItem, CodexReviewTarget, CodexStreamEvent, CodexTurnCallback } from "./codex/types.ts";
import type { AgentCore } from "./core.ts";
import { describeRuntimeError, errorMessage, isContextOverflowError } from "./errors.ts";
import type { CodexRuntime } from "./runtimes.ts";
import { type Drafts, mapStreamEvent } from "./streamMapping.ts";

/** The turn that an agent works on. */
export interface AgentTurn {
  /** The agent's own id for it, once it has begun. */
  id?: string;
  /**
   * Turns false with the event that ends the turn, or at the latest when `followTurn` cleans up
   * after a start that failed without one.
   */
  pending: boolean;
  interrupt(): Promise<void>;
  /** Stores what was said and thought so far, where it has no end of its own. */
  keepUnfinished(): void;
}

const FROM_CODEX: SessionEventData = { provider: "codex" };

/** Runs a prompt; when the conversation has outgrown the model, compacts it and tries once more. */
export async function runCodexPrompt(
  core: AgentCore,
  runtime: CodexRuntime,
  input: CodexInputItem[],
  onTurn: (turnId: string) => void,
): Promise<void> {
  const { threadId, appServer, providerThreadId, threadOptions } = runtime;
  // Each attempt goes through `followTurn` anew, with its own `AgentTurn` and drafts, so `onTurn`
  // may be called a second time with another id.
  const attempt = async () => {
    core.events.progress(threadId, "Thinking...", { ...FROM_CODEX, phase: "running", category: "turn" });
    const start = (onEvent: CodexTurnCallback) => appServer.runTurn(providerThreadId, input, threadOptions, onEvent);
    await followTurn(core, runtime, start, onTurn);
  };
  try {
    await attempt();
  } catch (error) {
    if (!isContextOverflowError(error)) throw error;
    // Two waits: the first ends when the agent has taken the request, the second when the
    // compaction is done.
    const { finished } = await appServer.compactThread(providerThreadId);
    const end = await finished;
    // `finished` does not reject, so its error has to be thrown here; otherwise the retry would
    // run on a conversation that was not compacted.
    if (end.error) throw new Error(end.error);
    const data: SessionEventData = { ...FROM_CODEX, phase: "running", category: "context_compaction" };
    core.events.progress(threadId, PROMPT_RETRIED, data);
    // Outside the try, so a second overflow goes to the caller instead of starting another
    // compaction.
    await attempt();
  }
}

export async function runCodexReview(core: AgentCore, runtime: CodexRuntime, target: CodexReviewTarget): Promise<void> {
  const { threadId, appServer, providerThreadId } = runtime;
  core.events.progress(threadId, REVIEW_STARTED, { ...FROM_CODEX, phase: "running", category: "review" });
  await followTurn(core, runtime, (onEvent) => appServer.startReview(providerThreadId, target, "inline", onEvent));
}

/** The thread's status first, then the event: who hears it may look the thread up. */
export function reportRunFailure(core: AgentCore, threadId: string, kind: "prompt" | "review", error: unknown): void {
  core.repository.setThreadErrored(threadId);
  const data: SessionEventData = { ...FROM_CODEX, phase: "failed" };
  // Only a failed prompt is sorted into "auth" or "runtime_error"; a review's failure carries
  // neither category nor `authRequired`.
  if (kind === "prompt") {
    data.authRequired = isCodexAuthErrorText(errorMessage(error));
    data.category = data.authRequired ? "auth" : "runtime_error";
  }
  const subject = kind === "prompt" ? "Codex run" : "Codex review";
  core.events.emit(threadId, "stderr", `${subject} failed: ${describeRuntimeError(error)}`, data);
}

async function followTurn(
  core: AgentCore,
  runtime: CodexRuntime,
  start: (onEvent: CodexTurnCallback) => Promise<unknown>,
  onTurn?: (turnId: string) => void,
): Promise<void> {
  const { threadId, appServer } = runtime;
  const drafts: Drafts = new Map();
  // Stays false when the turn fails, is interrupted or never reports its end. In these cases
  // `keepUnfinished` stores the drafts as answers.
  let completed = false;
  const turn: AgentTurn = {
    pending: true,
    interrupt: () => appServer.interruptTurn(),
    keepUnfinished() {
      core.events.flushReasoning(threadId);
      if (!completed) storeUnfinishedAnswer(core, threadId, drafts);
      // Emptied so that a repeated call, such as the one in the finally below, does not store the
      // same drafts twice.
      drafts.clear();
    },
  };
  // Set before the start, so the turn can be found while its id is still unknown. It is not taken
  // away afterwards: `pending` tells whether it still runs.
  runtime.turn = turn;
  const onEvent = (event: CodexStreamEvent) => {
    if (event.type === "turn.started") {
      turn.id = event.turn_id;
      onTurn?.(event.turn_id);
    }
    if (event.type === "turn.completed") completed = event.status !== "interrupted";
    // Both flags change before the event is passed on, so whoever hears of the end already finds
    // the turn no longer pending.
    if (event.type === "turn.completed" || event.type === "turn.failed") turn.pending = false;
    handleStreamEvent(core, runtime, turn, event, drafts);
  };
  try {
    await start((event) => {
      // The callback must not throw into the client that reads the agent's words. A failing event
      // is logged and the following ones are still handled.
      try {
        onEvent(event);
      } catch (error) {
        core.logError("An event of the agent could not be handled", error);
      }
    });
  } finally {
    // Runs after success and failure alike. A start that rejects before any closing event would
    // otherwise leave the turn pending; its error still reaches the caller after this cleanup.
    turn.pending = false;
    core.states.answered(threadId);
    turn.keepUnfinished();
  }
}

function handleStreamEvent(
  core: AgentCore,
  runtime: CodexRuntime,
  turn: AgentTurn,
  event: CodexStreamEvent,
  drafts: Drafts,
): void {
  const { threadId } = runtime;
  const mapped = mapStreamEvent(event, drafts);
  if (!mapped) return;
  switch (mapped.kind) {
    case "event":
      core.events.emit(threadId, mapped.type, mapped.payload, mapped.data);
      if (mapped.data.category === "user_input_request") followQuestion(core, threadId, mapped.data);
      break;
    case "answer":
      core.events.storeAnswer(threadId, mapped.text, mapped.data);
      // Not awaited, as events are handled synchronously; the answer is stored before the
      // sub-threads get to work on it.
      core.inBackground("Sub-threads", core.orchestration.onAnswer(threadId, mapped.text, turn));
      break;
    case "file_change": {
      const { payload, data, changes } = mapped;
      const enriched = core.diffs.enrich(runtime.cwd, changes);
      // The progress event waits for the enriched files, so it may appear after events that the
      // agent reported later.
      core.inBackground(
        "File changes",
        enriched.then((files) => core.events.progress(threadId, payload, { ...data, files })),
      );
    }
  }
}

/**
 * Any phase but "awaiting_user_input" closes the question, whether it was answered or withdrawn.
 * Both phases must yield the same id here, or the question stays open.
 */
function followQuestion(core: AgentCore, threadId: string, { phase, requestId, itemId }: SessionEventData): void {
  const question = requestId ?? itemId ?? "";
  if (phase === "awaiting_user_input") core.states.ask(threadId, question);
  else core.states.answered(threadId, question);
}

/** What the user saw of an answer that was cut off stays in the conversation. */
function storeUnfinishedAnswer(core: AgentCore, threadId: string, drafts: Drafts): void {
  // Each draft left over becomes an answer of its own under its item id; those with nothing but
  // blanks after cleaning are skipped.
  for (const [itemId, draft] of drafts) {
    const text = cleanConversationText(draft).trim();
    if (!text) continue;
    core.events.storeAnswer(threadId, text, {
      ...FROM_CODEX,
      category: "assistant_message",
      itemType: "agent_message",
      itemId,
      final: true,
    });
  }
}
