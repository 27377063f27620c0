/*
 * Keeps orchestration runs and their children in two SQLite tables. The select lists rename
 * columns to the field names of the records, so that rows can be turned into records by `toRun`
 * and `toRecord`. Creating or updating a row ends with reading it back, so the caller gets what is
 * stored. The calls are synchronous and hold no state besides the prepared statements.
 */
import { randomUUID } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import { parseJson } from "../../shared/loose.ts";
import type {
  OrchestrationChild,
  OrchestrationRun,
  OrchestrationStatus,
  SubthreadPolicy,
  SubthreadProposal,
} from "../../shared/records/index.ts";
import { now, toRecord } from "./sql.ts";

/**
 * Without a `status` the run starts as "proposed".
 */
export interface NewOrchestrationRun {
  parentThreadId: string;
  proposal: SubthreadProposal;
  policy: SubthreadPolicy;
  status?: OrchestrationStatus;
}

/**
 * The child thread may be unknown at first and be filled in by a later update. `retryOfChildId`
 * can be set only here, as the update statement doesn't touch it.
 */
export type NewOrchestrationChild = Pick<OrchestrationChild, "runId" | "taskKey" | "title" | "prompt"> &
  Partial<Pick<OrchestrationChild, "childThreadId" | "status" | "retryOfChildId">>;

/** An absent field keeps what is stored; an empty `lastError` clears the error. */
export type OrchestrationChildUpdate = { id: string } & Partial<
  Pick<OrchestrationChild, "status" | "childThreadId" | "lastCheckinAt" | "lastError">
>;

/**
 * Each alias must equal a field of `OrchestrationRun`. `proposal` is still JSON text at this
 * point; `toRun` parses it.
 */
const RUN = `id, parent_thread_id AS parentThreadId, proposal_json AS proposal, policy, status,
  created_at AS createdAt, updated_at AS updatedAt`;
const CHILD = `id, run_id AS runId, task_key AS taskKey, child_thread_id AS childThreadId, title, prompt, status,
  last_checkin_at AS lastCheckinAt, last_error AS lastError, retry_of_child_id AS retryOfChildId,
  created_at AS createdAt, updated_at AS updatedAt`;

function toRun(row: Record<string, unknown>): OrchestrationRun {
  // When parsing gives null or undefined, an empty proposal takes its place, so a reader can still
  // go through `tasks`.
  const proposal = parseJson(String(row.proposal)) ?? { reason: "", parentGoal: "", tasks: [] };
  return { ...toRecord<OrchestrationRun>(row), proposal: proposal as SubthreadProposal };
}

/** Proposals of a thread that were split into child threads, one child row per task. */
export function orchestrationOperations(database: DatabaseSync) {
  const runById = database.prepare(`SELECT ${RUN} FROM thread_orchestration_runs WHERE id = ?`);
  // `rowid` settles ties between runs with the same change time: the one inserted later comes
  // first.
  const runsOfThread = database.prepare(
    `SELECT ${RUN} FROM thread_orchestration_runs WHERE parent_thread_id = ? ORDER BY updated_at DESC, rowid DESC`,
  );
  const insertRun = database.prepare(
    `INSERT INTO thread_orchestration_runs (id, parent_thread_id, proposal_json, policy, status, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );
  const updateRun = database.prepare("UPDATE thread_orchestration_runs SET status = ?, updated_at = ? WHERE id = ?");

  // The condition becomes part of the SQL text, so pass fixed strings only and leave values to
  // `?`. It may also carry an ORDER BY, as `childrenOfRun` does.
  const child = (condition: string) =>
    database.prepare(`SELECT ${CHILD} FROM thread_orchestration_children WHERE ${condition}`);
  const childById = child("id = ?");
  const childByThread = child("child_thread_id = ?");
  const childrenOfRun = child("run_id = ? ORDER BY created_at, rowid");
  const insertChild = database.prepare(
    `INSERT INTO thread_orchestration_children
       (id, run_id, task_key, child_thread_id, title, prompt, status, retry_of_child_id, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  // A bound null makes `coalesce` keep the column. An update with only `lastError: "x"` binds null
  // for the other three fields, and so changes just the error and `updated_at`. An empty string is
  // not null to SQLite and does overwrite. For the same reason no column can be set back to NULL
  // here.
  const updateChild = database.prepare(
    `UPDATE thread_orchestration_children SET status = coalesce(?, status),
       child_thread_id = coalesce(?, child_thread_id), last_checkin_at = coalesce(?, last_checkin_at),
       last_error = coalesce(?, last_error), updated_at = ? WHERE id = ?`,
  );

  function getOrchestrationRun(id: string): OrchestrationRun | null {
    const row = runById.get(id);
    return row ? toRun(row) : null;
  }

  // `get` gives undefined when no row matches; callers see null instead.
  const toChild = (row: object | undefined) => (row ? toRecord<OrchestrationChild>(row) : null);
  const getOrchestrationChildById = (id: string) => toChild(childById.get(id));

  return {
    getOrchestrationRun,
    getOrchestrationChildById,

    createOrchestrationRun({ parentThreadId, proposal, policy, status = "proposed" }: NewOrchestrationRun) {
      const id = randomUUID();
      // Read once for both columns, so a new run has equal creation and change times.
      const time = now();
      insertRun.run(id, parentThreadId, JSON.stringify(proposal), policy, status, time, time);
      // Can't be null: the row was just inserted through the same connection, and a failed insert
      // would have thrown.
      return getOrchestrationRun(id)!;
    },

    /** Last changed first. */
    listOrchestrationRuns: (parentThreadId: string): OrchestrationRun[] => runsOfThread.all(parentThreadId).map(toRun),

    updateOrchestrationRunStatus(id: string, status: OrchestrationStatus): OrchestrationRun {
      // An unknown id raises no error here, as the update simply matches no row. The read that
      // follows finds that out.
      updateRun.run(status, now(), id);
      const run = getOrchestrationRun(id);
      if (!run) throw new Error("Orchestration run not found");
      return run;
    },

    createOrchestrationChild(given: NewOrchestrationChild): OrchestrationChild {
      const { runId, taskKey, title, prompt, childThreadId, status = "proposed", retryOfChildId } = given;
      const id = randomUUID();
      const time = now();
      // The values follow the column order of `insertChild`. Absent ids are turned into null
      // because `node:sqlite` refuses to bind undefined.
      insertChild.run(
        id,
        runId,
        taskKey,
        childThreadId ?? null,
        title,
        prompt,
        status,
        retryOfChildId ?? null,
        time,
        time,
      );
      return getOrchestrationChildById(id)!;
    },

    /** Oldest first. */
    listOrchestrationChildren: (runId: string): OrchestrationChild[] =>
      childrenOfRun.all(runId).map((row) => toRecord<OrchestrationChild>(row)),

    getOrchestrationChildByThreadId: (threadId: string) => toChild(childByThread.get(threadId)),

    updateOrchestrationChild(update: OrchestrationChildUpdate): OrchestrationChild {
      // The null defaults stand for "not given" and meet the `coalesce` calls in `updateChild`.
      const { id, status = null, childThreadId = null, lastCheckinAt = null, lastError = null } = update;
      const { changes } = updateChild.run(status, childThreadId, lastCheckinAt, lastError, now(), id);
      // SQLite counts a matched row as changed even when its values stay the same, so zero means
      // that no child has this id.
      if (!changes) throw new Error("Orchestration child not found");
      return getOrchestrationChildById(id)!;
    },
  };
}
