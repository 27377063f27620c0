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

const THREAD = `id, project_id AS projectId, parent_thread_id AS parentThreadId, title, provider AS harnessId, provider,
  status, created_at AS createdAt, updated_at AS updatedAt, archived_at AS archivedAt, nullif(color, '') AS color,
  nullif(pinned_at, '') AS pinnedAt`;

/** Two index seeks a thread find the newest prompt and the newest answer; activity never moves a thread. */
const NEWEST = (role: string) =>
  `coalesce((SELECT max(ts) FROM message_events WHERE thread_id = threads.id AND role = '${role}'), '')`;
const listing = (condition: string) => `
  SELECT ${THREAD}, coalesce(nullif(max(${NEWEST("user")}, ${NEWEST("assistant")}), ''), updated_at) AS activeAt
  FROM threads WHERE ${condition} ORDER BY activeAt DESC`;

/** A thread and everything that was forked or split off from it, at any depth. */
const FAMILY = `WITH RECURSIVE family(id) AS (
  SELECT id FROM threads WHERE id = ? UNION SELECT threads.id FROM threads JOIN family ON parent_thread_id = family.id)`;

function toThread(row: object): Thread {
  const thread = toRecord<Thread>(row);
  if (!isHarnessId(thread.provider)) thread.harnessId = thread.provider = "codex";
  return thread;
}

/** Conversations, their latest agent process, and the ids that agents gave them. */
export function threadOperations(database: DatabaseSync, onDeleted: (threadId: string) => void) {
  const lists = {
    all: database.prepare(listing("1")),
    active: database.prepare(listing("archived_at IS NULL")),
    allOfProject: database.prepare(listing("project_id = ?")),
    activeOfProject: database.prepare(listing("project_id = ? AND archived_at IS NULL")),
  };
  const byId = database.prepare(`SELECT ${THREAD} FROM threads WHERE id = ?`);
  const insert = database.prepare(
    `INSERT INTO threads (id, project_id, parent_thread_id, title, provider, status, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, 'created', ?, ?)`,
  );
  const update = database.prepare(
    `UPDATE threads SET title = ?, color = ?, provider = coalesce(?, provider), status = ?, pinned_at = ?, updated_at = ?
     WHERE id = ?`,
  );
  const family = database.prepare(`${FAMILY} SELECT id FROM family`);
  const archiveFamily = database.prepare(
    `${FAMILY} UPDATE threads SET archived_at = ?, updated_at = ? WHERE id IN (SELECT id FROM family)`,
  );
  const remove = database.prepare("DELETE FROM threads WHERE id = ?");

  const sessionById = database.prepare(
    `SELECT thread_id AS threadId, pty_pid AS ptyPid, cwd, env_hash AS envHash, started_at AS startedAt,
      stopped_at AS stoppedAt FROM sessions WHERE thread_id = ?`,
  );
  const putSession = database.prepare(
    `INSERT INTO sessions (thread_id, pty_pid, cwd, env_hash, started_at) VALUES (?, ?, ?, ?, ?)
     ON CONFLICT (thread_id) DO UPDATE SET pty_pid = excluded.pty_pid, cwd = excluded.cwd,
       env_hash = excluded.env_hash, started_at = excluded.started_at, stopped_at = NULL`,
  );
  const endSession = database.prepare("UPDATE sessions SET stopped_at = ? WHERE thread_id = ?");

  const providerId = database.prepare(
    "SELECT provider_thread_id AS id FROM thread_provider_state WHERE thread_id = ? AND provider = ?",
  );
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
      return rows.map(({ activeAt, ...row }) => toThread({ ...row, updatedAt: activeAt }));
    },

    createThread({ projectId, title, parentThreadId, harnessId, provider }: NewThread): Thread {
      const id = randomUUID();
      const harness = harnessId ?? provider ?? "codex";
      const time = now();
      insert.run(id, projectId, parentThreadId ?? null, title, harness, time, time);
      return { ...existingThread(id), harnessId: harness, provider: harness };
    },

    /** Archives or brings back the thread and everything split off from it. */
    archiveThread(id: string, archived: boolean): Thread {
      if (existingThread(id).pinnedAt && archived) {
        throw new Error("Pinned threads must be unpinned before archiving");
      }
      const time = now();
      archiveFamily.run(id, archived ? time : null, time);
      return existingThread(id);
    },

    /** The ids of a thread and of everything split off from it: what `deleteThread` deletes. */
    listThreadFamily: (id: string): string[] => family.all(id).map((row) => String(row.id)),

    /** Deletes the thread and everything split off from it. Stop their agents first. */
    deleteThread(id: string): void {
      existingThread(id);
      const ids = family.all(id).map((row) => String(row.id));
      inTransaction(database, () => ids.forEach((threadId) => void remove.run(threadId)));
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
