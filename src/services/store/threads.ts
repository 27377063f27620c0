/*
 * Keeps conversations, the record of their agent process and the providers' own ids in SQLite. All
 * statements are prepared once, so the tables they name must exist before threadOperations is
 * called, and the returned methods share them. Thread rows arrive as arrays and become records in
 * toThread. Later changes of title, colour, pin or status go through updateThread, which reads the
 * thread, merges the change and reads it again, while archiving and deleting act on a thread
 * together with all its descendants.
 */
import { randomUUID } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import { isHarnessId } from "../../shared/harness/lookups.ts";
import type { HarnessId, Thread, ThreadSession, ThreadStatus } from "../../shared/records/index.ts";
import { inTransaction, now, toRecord } from "./sql.ts";

export interface NewThread {
  projectId: string;
  title: string;
  parentThreadId?: string;
  harnessId?: HarnessId;
  provider?: HarnessId;
}

export interface ThreadUpdate {
  id: string;
  title?: string;
  /** A blank text removes the colour. */
  color?: string;
  harnessId?: HarnessId;
  provider?: HarnessId;
  status?: ThreadStatus;
  pinned?: boolean;
}

/**
 * The order here is a contract: rows are read by position, so a column added, removed or moved has
 * to change in Row and in the destructuring of toThread too, and last_message_at has to stay at
 * index 11.
 */
const THREAD = `id, project_id, parent_thread_id, title, color, provider, status, created_at, updated_at, archived_at,
  pinned_at, last_message_at`;

type Row = [
  id: string,
  projectId: string,
  parentThreadId: string | null,
  title: string,
  color: string | null,
  provider: string,
  status: string,
  createdAt: string,
  updatedAt: string,
  archivedAt: string | null,
  pinnedAt: string | null,
  lastMessageAt: string | null,
];

/** Lists hold thousands of threads: rows as arrays and a plain literal take half the time of anything general. */
function toThread(row: unknown): Thread {
  const [id, projectId, parentThreadId, title, color, provider, status, createdAt, updatedAt, archivedAt, pinnedAt] =
    row as Row;
  // A provider that isHarnessId doesn't know is shown as "codex", and both fields get that same
  // value; the stored text stays as it is.
  const harnessId = isHarnessId(provider) ? provider : "codex";
  const thread: Thread = {
    id,
    projectId,
    title,
    harnessId,
    provider: harnessId,
    status: status as ThreadStatus,
    createdAt,
    updatedAt,
  };
  // Null columns are left off the record rather than copied, so callers test these four fields for
  // undefined.
  if (parentThreadId) thread.parentThreadId = parentThreadId;
  if (archivedAt) thread.archivedAt = archivedAt;
  if (color) thread.color = color;
  if (pinnedAt) thread.pinnedAt = pinnedAt;
  return thread;
}

/** In lists a thread's time is that of its newest prompt or answer. */
function toListedThread(row: unknown): Thread {
  const thread = toThread(row);
  // Index 11 is last_message_at. A thread without messages has null there and keeps its
  // updated_at, in line with the coalesce in byActivity.
  thread.updatedAt = (row as Row)[11] || thread.updatedAt;
  return thread;
}

/** A thread and everything that was forked or split off from it, at any depth. */
const FAMILY = `WITH RECURSIVE family(id) AS (
  SELECT id FROM threads WHERE id = ? UNION SELECT threads.id FROM threads JOIN family ON parent_thread_id = family.id)`;

/** Conversations, their latest agent process, and the ids that agents gave them. */
export function threadOperations(database: DatabaseSync, onDeleted: (threadId: string) => void) {
  const threads = (rest: string) => {
    const statement = database.prepare(`SELECT ${THREAD} FROM threads WHERE ${rest}`);
    statement.setReturnArrays(true);
    return statement;
  };
  const byActivity = "ORDER BY coalesce(last_message_at, updated_at) DESC";
  // The bare 1 is a condition that holds for every row, needed because the helper has already
  // written WHERE.
  const lists = {
    all: threads(`1 ${byActivity}`),
    active: threads(`archived_at IS NULL ${byActivity}`),
    allOfProject: threads(`project_id = ? ${byActivity}`),
    activeOfProject: threads(`project_id = ? AND archived_at IS NULL ${byActivity}`),
  };
  const byId = threads("id = ?");
  const insert = database.prepare(
    `INSERT INTO threads (id, project_id, parent_thread_id, title, provider, status, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, 'created', ?, ?)`,
  );
  // A null provider keeps the stored one, so a value that toThread shows as "codex" isn't
  // overwritten by an unrelated update.
  const update = database.prepare(
    `UPDATE threads SET title = ?, color = ?, provider = coalesce(?, provider), status = ?, pinned_at = ?, updated_at = ?
     WHERE id = ?`,
  );
  // UNION drops ids already found, so the recursion ends even if parent links form a circle.
  const family = database.prepare(`${FAMILY} SELECT id FROM family`);
  const archiveFamily = database.prepare(
    `${FAMILY} UPDATE threads SET archived_at = ?, updated_at = ? WHERE id IN (SELECT id FROM family)`,
  );
  const remove = database.prepare("DELETE FROM threads WHERE id = ?");

  const sessionById = database.prepare(
    `SELECT thread_id AS threadId, pty_pid AS ptyPid, cwd, env_hash AS envHash, started_at AS startedAt,
      stopped_at AS stoppedAt FROM sessions WHERE thread_id = ?`,
  );
  // A thread has one session row at most. A restart overwrites it and clears stopped_at, otherwise
  // the new process would still look stopped.
  const putSession = database.prepare(
    `INSERT INTO sessions (thread_id, pty_pid, cwd, env_hash, started_at) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (thread_id) DO UPDATE SET pty_pid = excluded.pty_pid, cwd = excluded.cwd,
       env_hash = excluded.env_hash, started_at = excluded.started_at, stopped_at = NULL`,
  );
  const endSession = database.prepare("UPDATE sessions SET stopped_at = ? WHERE thread_id = ?");

  const providerId = database.prepare(
    "SELECT provider_thread_id AS id FROM thread_provider_state WHERE thread_id = ? AND provider = ?",
  );
  // The key is thread and provider together, so an id kept for one provider survives while another
  // is in use.
  const putProviderId = database.prepare(
    `INSERT INTO thread_provider_state (thread_id, provider, provider_thread_id, updated_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (thread_id, provider) DO UPDATE SET provider_thread_id = excluded.provider_thread_id,
       updated_at = excluded.updated_at`,
  );
  const removeProviderId = database.prepare("DELETE FROM thread_provider_state WHERE thread_id = ? AND provider = ?");

  function getThread(id: string): Thread | null {
    const row = byId.get(id);
    return row ? toThread(row) : null;
  }

  function existingThread(id: string): Thread {
    const thread = getThread(id);
    if (!thread) throw new Error("Thread not found");
    return thread;
  }

  function updateThread({ id, title, color, harnessId, provider, status, pinned }: ThreadUpdate): Thread {
    const stored = existingThread(id);
    const time = now();
    // Absent fields fall back to stored values. A color of "  " trims to "" and becomes null;
    // pinning a pinned thread keeps its first pin time, and pinned false gives null. harnessId
    // wins over provider. updated_at moves on every call, even one that changes nothing else.
    update.run(
      title ?? stored.title,
      (typeof color === "string" ? color.trim() : stored.color) || null,
      harnessId ?? provider ?? null,
      status ?? stored.status,
      (pinned === undefined ? stored.pinnedAt : pinned && (stored.pinnedAt ?? time)) || null,
      time,
      id,
    );
    return existingThread(id);
  }

  function getSession(threadId: string): ThreadSession | null {
    const row = sessionById.get(threadId);
    return row ? toRecord<ThreadSession>(row) : null;
  }

  return {
    getThread,
    updateThread,
    getSession,

    /** Newest prompt or answer first; `updatedAt` of each thread is that time. */
    listThreads(options: { projectId?: string; includeArchived?: boolean } = {}): Thread[] {
      const { projectId, includeArchived } = options;
      const rows = projectId
        ? (includeArchived ? lists.allOfProject : lists.activeOfProject).all(projectId)
        : (includeArchived ? lists.all : lists.active).all();
      return rows.map(toListedThread);
    },

    createThread({ projectId, title, parentThreadId, harnessId, provider }: NewThread): Thread {
      const id = randomUUID();
      const harness = harnessId ?? provider ?? "codex";
      const time = now();
      insert.run(id, projectId, parentThreadId ?? null, title, harness, time, time);
      // The chosen harness is laid over the stored row, because toThread would turn an id it
      // doesn't know into "codex".
      return { ...existingThread(id), harnessId: harness, provider: harness };
    },

    /** Archives or brings back the thread and everything split off from it. */
    archiveThread(id: string, archived: boolean): Thread {
      if (existingThread(id).pinnedAt && archived) {
        throw new Error("Pinned threads must be unpinned before archiving");
      }
      const time = now();
      // The first value fills the placeholder inside FAMILY, the next two the SET clause. A null
      // archived_at brings back the whole family, including threads that were archived earlier on
      // their own.
      archiveFamily.run(id, archived ? time : null, time);
      return existingThread(id);
    },

    /** The ids of a thread and of everything split off from it: what `deleteThread` deletes. */
    listThreadFamily: (id: string): string[] => family.all(id).map((row) => String(row.id)),

    /** Deletes the thread and everything split off from it. Stop their agents first. */
    deleteThread(id: string): void {
      existingThread(id);
      // The ids are collected before anything is deleted, because the links to descendants are
      // gone afterwards.
      const ids = family.all(id).map((row) => String(row.id));
      inTransaction(database, () => ids.forEach((threadId) => void remove.run(threadId)));
      // Runs only once inTransaction has returned, so if that throws, nobody is told of a
      // deletion.
      ids.forEach(onDeleted);
    },

    /** An agent process has started for the thread. */
    startSession(session: { threadId: string; ptyPid: number; cwd: string; envHash: string }): ThreadSession {
      const { threadId, ptyPid, cwd, envHash } = session;
      putSession.run(threadId, ptyPid, cwd, envHash, now());
      updateThread({ id: threadId, status: "running" });
      return getSession(threadId)!;
    },

    stopSession(threadId: string): void {
      endSession.run(now(), threadId);
      updateThread({ id: threadId, status: "stopped" });
    },

    // Neither of these touches the session row, so its stopped_at stays as it was.
    setThreadExited: (threadId: string): void => void updateThread({ id: threadId, status: "exited" }),
    setThreadErrored: (threadId: string): void => void updateThread({ id: threadId, status: "error" }),

    /** The agent's own id for the conversation, with which it resumes it. */
    getProviderThreadId(threadId: string, harnessId: HarnessId): string | null {
      const row = providerId.get(threadId, harnessId);
      return row ? String(row.id) : null;
    },

    setProviderThreadId(threadId: string, harnessId: HarnessId, providerThreadId: string): void {
      putProviderId.run(threadId, harnessId, providerThreadId, now());
    },

    clearProviderThreadId(threadId: string, harnessId: HarnessId): void {
      removeProviderId.run(threadId, harnessId);
    },
  };
}
