import { randomUUID } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import { normalizeMessageAttachments } from "../../shared/attachments.ts";
import { parseJson } from "../../shared/loose.ts";
import type { MessageAttachment, MessageEvent, MessagePage, MessageRole } from "../../shared/records/index.ts";
import { createAppendQueue } from "./appendQueue.ts";
import { threadDataPaths } from "./paths.ts";
import { inTransaction, now } from "./sql.ts";

export interface NewMessage {
  threadId: string;
  role: MessageRole;
  content: string;
  attachments?: MessageAttachment[];
  ts?: string;
  /** The agent turn that this entry started, when it is known already; see `setMessageTurn`. */
  turnId?: string;
}

/** A prompt or steering input, and the agent turn that it started; none for input that joined a running turn. */
export interface MessageTurn {
  messageId: string;
  streamSeq: number;
  turnId?: string;
}

interface Row {
  id: string;
  thread_id: string;
  role: MessageRole;
  content: string;
  attachments_json: string | null;
  ts: string;
  stream_seq: number;
  turn_id: string | null;
}

function toMessage(row: Row): MessageEvent {
  const attachments = row.attachments_json ? normalizeMessageAttachments(parseJson(row.attachments_json)) : undefined;
  return {
    id: row.id,
    threadId: row.thread_id,
    role: row.role,
    content: row.content,
    ...(attachments && { attachments }),
    ts: row.ts,
    streamSeq: row.stream_seq,
  };
}

const PROMPTS_PER_PAGE = 2;
const MAX_PROMPTS_PER_PAGE = 8;

/** The conversation logs: numbered per thread in the database, with a line each in the thread's `events.jsonl`. */
export function messageOperations(database: DatabaseSync, threadsDir: string) {
  const highest = database.prepare("SELECT max(stream_seq) AS seq FROM message_events WHERE thread_id = ?");
  const insert = database.prepare(
    `INSERT INTO message_events (id, thread_id, role, content, attachments_json, ts, stream_seq, turn_id)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const range = database.prepare(
    "SELECT * FROM message_events WHERE thread_id = ? AND stream_seq BETWEEN ? AND ? ORDER BY stream_seq",
  );
  const oldest = database.prepare("SELECT min(stream_seq) AS seq FROM message_events WHERE thread_id = ?");
  const promptFromEnd = database.prepare(
    `SELECT stream_seq AS seq FROM message_events WHERE thread_id = ? AND role = 'user' AND stream_seq <= ?
     ORDER BY stream_seq DESC LIMIT 1 OFFSET ?`,
  );
  const setTurn = database.prepare("UPDATE message_events SET turn_id = ? WHERE id = ?");
  const turns = database.prepare(
    `SELECT id, stream_seq AS seq, turn_id AS turnId FROM message_events WHERE thread_id = ? AND role = 'user'
     ORDER BY stream_seq`,
  );

  /** The highest number given out per thread. It is right because the core alone writes. */
  const lastSequence = new Map<string, number>();
  const files = createAppendQueue();

  function nextStreamSequence(threadId: string): number {
    let last = lastSequence.get(threadId);
    if (last === undefined) {
      last = Number(highest.get(threadId)?.seq ?? 0);
      lastSequence.set(threadId, last);
    }
    return last + 1;
  }

  function store(message: NewMessage): MessageEvent {
    const { threadId, role, content, ts = now(), turnId = null } = message;
    const attachments = normalizeMessageAttachments(message.attachments);
    const streamSeq = nextStreamSequence(threadId);
    const id = randomUUID();
    insert.run(id, threadId, role, content, attachments ? JSON.stringify(attachments) : null, ts, streamSeq, turnId);
    lastSequence.set(threadId, streamSeq);
    return { id, threadId, role, content, ...(attachments && { attachments }), ts, streamSeq };
  }

  /**
   * Writes without waiting for the disk, which would hold up the core at each piece of agent output. Only a power cut
   * can lose such an entry; every other write waits and takes all earlier ones with it.
   */
  function storeSoon(message: NewMessage): MessageEvent {
    database.exec("PRAGMA synchronous = NORMAL");
    try {
      return store(message);
    } finally {
      database.exec("PRAGMA synchronous = FULL");
    }
  }

  function mirror(threadId: string, messages: MessageEvent[]): void {
    const lines = messages.map((message) => `${JSON.stringify(message)}\n`);
    files.append(threadDataPaths(threadsDir, threadId).eventsPath, lines.join(""));
  }

  function readRange(threadId: string, upToStreamSeq: number | undefined): Row[] {
    const end = Number.isFinite(upToStreamSeq) ? Math.max(0, Math.floor(upToStreamSeq!)) : Number.MAX_SAFE_INTEGER;
    return range.all(threadId, 0, end) as unknown as Row[];
  }

  return {
    nextStreamSequence,

    appendMessage(message: NewMessage): MessageEvent {
      const stored = message.role === "user" ? store(message) : storeSoon(message);
      mirror(stored.threadId, [stored]);
      return stored;
    },

    /**
     * The newest prompts below `beforeStreamSeq` with everything logged after each of them. The oldest page also holds
     * what was logged before the first prompt.
     */
    listMessages(options: { threadId: string; beforeStreamSeq?: number; userPromptCount?: number }): MessagePage {
      const { threadId, beforeStreamSeq, userPromptCount } = options;
      const end = Number.isFinite(beforeStreamSeq) ? Math.floor(beforeStreamSeq!) - 1 : Number.MAX_SAFE_INTEGER;
      const wanted = Number.isFinite(userPromptCount) ? Math.floor(userPromptCount!) : PROMPTS_PER_PAGE;
      const count = Math.min(Math.max(wanted, 1), MAX_PROMPTS_PER_PAGE);
      const first = oldest.get(threadId)?.seq as number | null;
      if (first === null || end < first) return { events: [], hasMore: false };
      const start = (promptFromEnd.get(threadId, end, count - 1)?.seq as number | undefined) ?? first;
      const events = (range.all(threadId, start, end) as unknown as Row[]).map(toMessage);
      return start > first ? { events, hasMore: true, nextBeforeStreamSeq: start } : { events, hasMore: false };
    },

    /** The log from its beginning, as a fork would take it over. */
    listMessagesForFork: (options: { threadId: string; upToStreamSeq?: number }): MessageEvent[] =>
      readRange(options.threadId, options.upToStreamSeq).map(toMessage),

    /** Copies a log into another thread, all or nothing: the same times and turns, new ids and numbers. */
    copyMessagesForFork(options: { fromThreadId: string; toThreadId: string; upToStreamSeq?: number }): MessageEvent[] {
      const { fromThreadId, toThreadId: threadId, upToStreamSeq } = options;
      const copies = inTransaction(database, () =>
        readRange(fromThreadId, upToStreamSeq).map((row) =>
          store({ ...toMessage(row), threadId, ...(row.turn_id && { turnId: row.turn_id }) }),
        ),
      );
      if (copies.length > 0) mirror(threadId, copies);
      return copies;
    },

    /** Notes which agent turn an entry started, once the agent has said so. */
    setMessageTurn(messageId: string, turnId: string): void {
      setTurn.run(turnId, messageId);
    },

    /** Every prompt and steering input of a thread in order, with its turn: what a fork rolls the agent back by. */
    listMessageTurns: (threadId: string): MessageTurn[] =>
      turns.all(threadId).map(({ id, seq, turnId }) => ({
        messageId: String(id),
        streamSeq: Number(seq),
        ...(turnId !== null && { turnId: String(turnId) }),
      })),

    /** Keeps the agent's output text in the thread's `pty.log`. */
    appendPtyLog(threadId: string, text: string): void {
      files.append(threadDataPaths(threadsDir, threadId).ptyLogPath, text);
    },

    /** Call it before the core ends: done when all log files are written. */
    flushPendingFileWrites: files.flush,

    forgetThread: (threadId: string): void => void lastSequence.delete(threadId),
  };
}
