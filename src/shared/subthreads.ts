// The blocks in which an agent proposes sub-threads and sends them feedback, and the prompt that tells the parent how
// they ended. That prompt is stored as a message and read back to draw the results card, so writer and reader share
// their lines here.
import { asList, asObject, asString, parseJson } from "./loose.ts";
import type { SubthreadFeedback, SubthreadProposal, SubthreadTask } from "./records/index.ts";
import { cleanConversationText } from "./terminalText.ts";
import { toOneLine } from "./text.ts";

export const SUBTHREAD_PROPOSAL_TAG = "subthread_proposal_v1";
export const SUBTHREAD_FEEDBACK_TAG = "subthread_feedback_v1";
export const ORCHESTRATION_MAX_TASKS = 8;

/** The inner text of the first block with this tag. */
function firstBlock(text: string, tag: string): string | undefined {
  const opening = new RegExp(`<${tag}>`, "i").exec(text);
  if (!opening) return undefined;
  const rest = text.slice(opening.index + opening[0].length);
  const end = rest.search(new RegExp(`</${tag}>`, "i"));
  return end < 0 ? undefined : rest.slice(0, end).trim();
}

function readTask(value: unknown): SubthreadTask | undefined {
  const record = asObject(value);
  const key = asString(record?.key);
  const title = asString(record?.title);
  const prompt = asString(record?.prompt);
  if (!key || !title || !prompt) return undefined;
  const expectedOutput = asString(record?.expectedOutput);
  return { key, title, prompt, ...(expectedOutput ? { expectedOutput } : {}) };
}

/** Reads a block for display: faulty tasks are left out, any number of them will do. */
export function parseSubthreadProposalJson(json: string): SubthreadProposal | undefined {
  const record = asObject(parseJson(json));
  const reason = asString(record?.reason);
  const parentGoal = asString(record?.parentGoal);
  const tasks = asList(record?.tasks)
    .map(readTask)
    .filter((task) => task !== undefined);
  return reason && parentGoal && tasks.length > 0 ? { reason, parentGoal, tasks } : undefined;
}

/** Reads the proposal that a message makes, to act on it: one fault and there is none. Keys come in lower case. */
export function parseSubthreadProposal(message: string): SubthreadProposal | undefined {
  const json = firstBlock(message, SUBTHREAD_PROPOSAL_TAG);
  const proposal = json ? parseSubthreadProposalJson(json) : undefined;
  if (!json || !proposal) return undefined;
  const offered = asList(asObject(parseJson(json))?.tasks).length;
  const tasks = proposal.tasks.map((task) => ({ ...task, key: task.key.toLowerCase() }));
  const sound =
    tasks.length === offered &&
    offered <= ORCHESTRATION_MAX_TASKS &&
    new Set(tasks.map((task) => task.key)).size === offered;
  return sound ? { ...proposal, tasks } : undefined;
}

export function parseSubthreadFeedback(message: string): SubthreadFeedback[] {
  const json = firstBlock(message, SUBTHREAD_FEEDBACK_TAG);
  return asList(asObject(parseJson(json ?? ""))?.updates).flatMap((entry) => {
    const record = asObject(entry);
    const childThreadId = asString(record?.childThreadId);
    const feedback = asString(record?.feedback);
    return childThreadId && feedback ? [{ childThreadId, feedback }] : [];
  });
}

export interface SubthreadOutcome {
  title: string;
  status: string;
  childThreadId?: string;
  summary: string;
  error?: string;
}

export interface OrchestrationCompletion {
  status: string;
  goal: string;
  outcomes: SubthreadOutcome[];
  nextStep: string;
  canSpawnFollowUp: boolean;
  feedbackTag: string;
  feedbackTemplate: string;
  feedbackScopeNote: string;
}

const FINISHED = "Sub-thread orchestration has finished. Continue the parent task now.";
const STATUS = "Run status:";
const GOAL = "Goal:";
const OUTCOMES = "Sub-thread outcomes:";
const NEXT_STEP = "Please synthesize these outcomes and continue with the next concrete implementation steps.";
const FOLLOW_UP = "If the remaining work is still large, you may propose and spawn a new sub-thread orchestration run.";
const FEEDBACK = `If a child needs additional direction, emit <${SUBTHREAD_FEEDBACK_TAG}> JSON with this shape:`;
const TEMPLATE = `<${SUBTHREAD_FEEDBACK_TAG}>{"updates":[{"childThreadId":"<child-id>","feedback":"<what to do next>"}]}</${SUBTHREAD_FEEDBACK_TAG}>`;
const SCOPE = "Only include childThreadId values listed above.";

const NO_SUMMARY = "No assistant output captured.";
const MAX_SUMMARY = 280;

/** The summary of a child's last answer; `text` is the newest message with something in it. */
export function summarizeChildOutput(text: string | undefined): string {
  const line = toOneLine(text ?? "");
  return line.length > MAX_SUMMARY ? `${line.slice(0, MAX_SUMMARY)}...` : line || NO_SUMMARY;
}

function formatOutcome({ title, status, childThreadId, summary, error }: SubthreadOutcome): string {
  const thread = childThreadId ? ` | childThreadId: ${childThreadId}` : "";
  const failure = toOneLine(error ?? "");
  return `- ${toOneLine(title)} [${status}]${thread}: ${summary}${failure ? ` | error: ${failure}` : ""}`;
}

/** The prompt with which the parent goes on once no child runs or waits. */
export function formatParentResumePrompt(run: { status: string; goal: string; outcomes: SubthreadOutcome[] }): string {
  return [
    FINISHED,
    `${STATUS} ${run.status}.`,
    `${GOAL} ${toOneLine(run.goal)}`,
    OUTCOMES,
    ...run.outcomes.map(formatOutcome),
    NEXT_STEP,
    FOLLOW_UP,
    FEEDBACK,
    TEMPLATE,
    SCOPE,
  ].join("\n");
}

/**
 * Reads `- TITLE [STATUS] | childThreadId: ID: SUMMARY | error: ERROR`. A title may hold bracketed words: the status is
 * in the first pair behind which the line goes on as it must.
 */
export function parseSubthreadOutcomeLine(line: string): SubthreadOutcome | undefined {
  const text = line.trim();
  if (!text.startsWith("- ")) return undefined;
  let close = -1;
  for (let open = text.indexOf("[", 2); open >= 0; open = text.indexOf("[", open + 1)) {
    if (close < open) close = text.indexOf("]", open);
    if (close < 0) return undefined;
    const title = text.slice(2, open).trim();
    if (!title || !/\s/.test(text[open - 1]!)) continue;
    const status = text.slice(open + 1, close).trim();
    const behind = text.slice(close + 1);
    const rest = /^(?:\s+\|\s+childThreadId:\s*([^:|]+))?:/i.exec(behind);
    if (rest) return readOutcomeEnd({ title, status }, rest[1]?.trim(), behind.slice(rest[0].length).trim());
    open = close;
  }
  return undefined;
}

function readOutcomeEnd(
  start: Pick<SubthreadOutcome, "title" | "status">,
  childThreadId: string | undefined,
  text: string,
): SubthreadOutcome | undefined {
  const mark = /\s\|\s+error:\s*(?=\S)/i.exec(text);
  const summary = (mark ? text.slice(0, mark.index) : text).trim();
  const error = mark ? text.slice(mark.index + mark[0].length) : "";
  if (!start.status || !summary) return undefined;
  return { ...start, ...(childThreadId ? { childThreadId } : {}), summary, ...(error ? { error } : {}) };
}

/** Reads a resume prompt back; nothing for any other text. */
export function parseOrchestrationCompletion(message: string): OrchestrationCompletion | undefined {
  const text = cleanConversationText(message).trim();
  if (!text.startsWith(FINISHED)) return undefined;
  const lines = text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
  const find = (start: string) => lines.find((line) => line.startsWith(start));
  const status = find(`${STATUS} `)?.slice(STATUS.length).trim().replace(/\.$/, "").trim();
  const goal = find(`${GOAL} `)?.slice(GOAL.length).trim();
  const header = lines.indexOf(OUTCOMES);
  if (!status || !goal || header < 0) return undefined;
  const behind = lines.slice(header + 1);
  const end = behind.findIndex((line) => !line.startsWith("- "));
  const outcomes = behind.slice(0, end < 0 ? undefined : end).map(parseSubthreadOutcomeLine);
  const tag = /emit\s+<([^>]+)>/i.exec(find("If a child needs additional direction, emit <") ?? "")?.[1];
  return {
    status,
    goal,
    outcomes: outcomes.filter((outcome) => outcome !== undefined),
    nextStep: find("Please synthesize these outcomes") ?? NEXT_STEP,
    canSpawnFollowUp: find("If the remaining work is still large") !== undefined,
    feedbackTag: tag?.trim() ?? SUBTHREAD_FEEDBACK_TAG,
    feedbackTemplate: find(`<${SUBTHREAD_FEEDBACK_TAG}>`) ?? TEMPLATE,
    feedbackScopeNote: find(SCOPE) ?? SCOPE,
  };
}

/** The colour class of a run's or a child's status. */
export function normalizeRunStatus(status: string): string {
  const name = status.trim().toLowerCase().replace(/\s+/g, "_");
  if (name === "running") return "in_progress";
  return name === "stopped" || name === "canceled" ? "failed" : name || "completed";
}

export const formatStatusLabel = (status: string): string => status.replaceAll("_", " ");
