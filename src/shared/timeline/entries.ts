// Everything an agent does besides answering is an activity entry: made from an event, live or out of the log.
import { HIDDEN_ACTIVITY_CATEGORIES } from "../activity.ts";
import { asList, asNumber, asRecord, asString } from "../loose.ts";
import { parseUserInputQuestions } from "../questions.ts";
import type { SessionEvent, TodoItem } from "../records/index.ts";
import { cleanSummaryText } from "../terminalText.ts";
import { lastPathSegment } from "../text.ts";

export type EditStatus = "completed" | "failed" | "in_progress";

export interface ActivityFileChange {
  path: string;
  kind: string;
  diff?: string;
  diffSource?: string;
  diffTruncated: boolean;
  diffError?: string;
  diffStats?: { added: number; removed: number };
}

export interface ActivityEntry {
  /** The same event gives the same id, whether it was pushed or read from the log. */
  id: string;
  ts: string;
  title: string;
  detail?: string;
  category?: string;
  query?: string;
  itemType?: string;
  itemId?: string;
  /** As the agent reported it; `normalizeEditStatus` reads it. */
  status?: string;
  eventType?: string;
  command?: string;
  commandIntent?: string;
  outputPreview?: string;
  outputTail?: string;
  exitCode?: number;
  files: ActivityFileChange[];
  todos: TodoItem[];
  tone: "error" | "success" | "warn" | "info";
}

type Loose = Record<string, unknown> | undefined;

const plainFields = [
  ...["category", "query", "itemType", "itemId", "status", "eventType"],
  ...["commandIntent", "outputPreview", "outputTail"],
] as const;

function readFile(value: unknown): ActivityFileChange[] {
  const file = asRecord(value);
  if (!file) return [];
  const change: ActivityFileChange = {
    path: asString(file.path) ?? "unknown",
    kind: asString(file.kind) ?? "update",
    diffTruncated: Boolean(file.diffTruncated),
  };
  for (const name of ["diff", "diffSource", "diffError"] as const) {
    const text = asString(file[name]);
    if (text) change[name] = text;
  }
  const added = asNumber(asRecord(file.diffStats)?.added);
  const removed = asNumber(asRecord(file.diffStats)?.removed);
  if (added !== undefined || removed !== undefined) change.diffStats = { added: added ?? 0, removed: removed ?? 0 };
  return [change];
}

function readTodo(value: unknown): TodoItem[] {
  const todo = asRecord(value);
  return todo ? [{ text: asString(todo.text) ?? "task", completed: Boolean(todo.completed) }] : [];
}

function toneOf(type: string, phase: string | undefined, category: string | undefined): ActivityEntry["tone"] {
  if (type === "stderr" || phase === "failed") return "error";
  if (phase === "completed" || category === "file_change") return "success";
  return category === "command" ? "warn" : "info";
}

function detailOf(data: Loose, category: string | undefined, text: string): string | undefined {
  const input = asNumber(asRecord(data?.usage)?.input_tokens);
  const output = asNumber(asRecord(data?.usage)?.output_tokens);
  const questions = category === "user_input_request" ? parseUserInputQuestions(data?.questions) : [];
  const lines = [
    category === "assistant_draft" ? text.slice(0, 700) : "",
    // Without questions it tells of the answers.
    ...(category === "user_input_request" && questions.length === 0 ? [text] : []),
    ...questions.map(({ question }) => question),
    input !== undefined || output !== undefined ? `tokens in/out: ${input ?? 0}/${output ?? 0}` : "",
  ];
  return lines.filter(Boolean).join("\n").trim() || undefined;
}

/** Tells events of one millisecond apart. */
function fingerprint(text: string): string {
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193);
  return (hash >>> 0).toString(36);
}

/** The entry that an event makes; none for output, which is a message, and for events that say nothing. */
export function activityEntryFromEvent(
  event: Pick<SessionEvent, "type" | "payload" | "ts"> & { data?: unknown },
): ActivityEntry | undefined {
  const { type, payload, ts } = event;
  if (type === "stdout" || (!payload && !event.data)) return undefined;
  const data = asRecord(event.data);
  const category = asString(data?.category);
  const text = cleanSummaryText(asString(data?.text) ?? "");
  const entry: ActivityEntry = {
    id: `${ts}-${fingerprint([type, payload, data?.itemId, data?.eventType, data?.status].join("\n"))}`,
    ts,
    title: category === "reasoning" && text ? text : payload,
    files: asList(data?.files).flatMap(readFile),
    todos: asList(data?.todos).flatMap(readTodo),
    tone: toneOf(type, asString(data?.phase), category),
  };
  const optional: Record<string, unknown> = {
    ...Object.fromEntries(plainFields.map((name) => [name, asString(data?.[name])])),
    detail: detailOf(data, category, text),
    command: asString(data?.command) ?? commandFromActivityTitle(payload),
    exitCode: asNumber(data?.exitCode),
  };
  for (const [name, value] of Object.entries(optional))
    if (value !== undefined) Object.assign(entry, { [name]: value });
  return entry;
}

/**
 * Whether a timeline shows the entry: not the stream's own bookkeeping, no bare "Thinking...", and none of the category
 * "item", which only names something that the agent did without saying what.
 */
export function isVisibleActivity({ category = "", title }: Pick<ActivityEntry, "category" | "title">): boolean {
  const isHidden = HIDDEN_ACTIVITY_CATEGORIES.has(category) || category === "item";
  return !isHidden && !/^thinking\.{0,3}$/i.test(title.trim());
}

/** The command that a title such as "Running command: ls" names. */
export function commandFromActivityTitle(title: string): string | undefined {
  const start = /^(?:Running command|Command completed|Command failed|Tool call|Tool completed):\s+/.exec(title.trim());
  const command = start && title.trim().slice(start[0].length);
  return command && !/[\n\r\u2028\u2029]/.test(command) ? command : undefined;
}

/** What a person or a rule has declined did not happen. */
export function normalizeEditStatus(status: unknown): EditStatus {
  if (status === "declined") return "failed";
  return status === "completed" || status === "failed" ? status : "in_progress";
}

/** Each changed file once, as it was last reported, and how the last change went. */
export function mergeFileChanges(entries: readonly Pick<ActivityEntry, "files" | "status">[]): {
  files: ActivityFileChange[];
  status: EditStatus;
} {
  const files = new Map<string, ActivityFileChange>();
  for (const entry of entries) for (const file of entry.files) files.set(file.path, file);
  return { files: [...files.values()], status: normalizeEditStatus(entries.at(-1)?.status) };
}

export function countEditStatuses(items: readonly { status?: string }[]) {
  const count = (status: EditStatus) => items.filter((item) => item.status === status).length;
  return { completed: count("completed"), failed: count("failed"), inProgress: count("in_progress") };
}

export function formatFileEditsLabel(files: readonly Pick<ActivityFileChange, "path">[]): string {
  return files.length === 1 ? `Edited ${lastPathSegment(files[0]!.path)}` : `File edits (${files.length})`;
}

/** A plan's steps, one a line, without list markers. */
export function formatTodoLines(todos: readonly { text?: string }[]): string {
  return todos
    .map((todo) => (todo.text ?? "").replace(/^\s*[-*]\s+/, "").trimEnd())
    .filter(Boolean)
    .join("\n");
}
