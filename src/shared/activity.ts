// Steps of an agent run are kept in the conversation log as system messages: a prefix, then JSON.
import { asObject, parseJson } from "./loose.ts";
import type {
  MessageEvent,
  SessionEvent,
  SessionEventData,
  SessionEventType,
  StoredActivity,
} from "./records/index.ts";

export const ACTIVITY_EVENT_PREFIX = "__tamsel_activity__:";

/** Steps that windows use while a run is live; they are neither stored nor shown as activity. */
export const HIDDEN_ACTIVITY_CATEGORIES: ReadonlySet<string> = new Set(["assistant_draft", "turn", "thread"]);

/** "stdout" is stored as a message by whoever produced it. */
export function shouldPersistActivityEvent(type: string, data?: Pick<SessionEventData, "category"> | null): boolean {
  if (type === "progress") return !HIDDEN_ACTIVITY_CATEGORIES.has(data?.category ?? "");
  return type === "stderr" || type === "status" || type === "exit";
}

/** The content of the log entry that keeps this event. */
export function formatStoredActivity({ type, payload, ts, data }: StoredActivity): string {
  return ACTIVITY_EVENT_PREFIX + JSON.stringify({ type, payload, ts, data: data ?? null });
}

type LogEntry = Pick<MessageEvent, "role" | "content" | "ts">;

export interface ReadActivity {
  type: unknown;
  payload: string;
  ts: string;
  /** Whatever JSON was stored there: read its members with care. */
  data?: unknown;
}

/** What a log entry holds as activity; nothing for messages and for entries that can't be read. */
export function readStoredActivity(entry: LogEntry): ReadActivity | undefined {
  if (entry.role !== "system" || !entry.content.startsWith(ACTIVITY_EVENT_PREFIX)) return undefined;
  const record = asObject(parseJson(entry.content.slice(ACTIVITY_EVENT_PREFIX.length)));
  if (typeof record?.payload !== "string") return undefined;
  const { type, payload, data } = record;
  const ts = (record.ts ?? entry.ts) as string;
  return { type, payload, ts, ...(data === undefined || data === null ? {} : { data }) };
}

/** A stored step as the event that windows once received. */
export function parseStoredActivityEvent(message: LogEntry & Pick<MessageEvent, "threadId">): SessionEvent | undefined {
  const read = readStoredActivity(message);
  if (typeof read?.type !== "string") return undefined;
  const { payload, ts } = read;
  const data = read.data === undefined ? {} : { data: read.data as SessionEventData };
  return { threadId: message.threadId, type: read.type as SessionEventType, payload, ts, ...data };
}

/** Whether an agent's failure means that nobody is signed in to Codex. */
export function isCodexAuthErrorText(text: string): boolean {
  const lower = text.toLowerCase();
  return (
    lower.includes("401 unauthorized") &&
    ["missing bearer", "authentication", "/v1/responses"].some((marker) => lower.includes(marker))
  );
}
