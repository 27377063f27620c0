import type { DatabaseSync } from "node:sqlite";

/** Times are ISO texts in UTC with milliseconds: their text order is their time order. */
export const now = () => new Date().toISOString();

/** All or nothing. */
export function inTransaction<Result>(database: DatabaseSync, work: () => Result): Result {
  database.exec("BEGIN IMMEDIATE");
  try {
    const result = work();
    database.exec("COMMIT");
    return result;
  } catch (error) {
    // Some failures, such as a full disk, have rolled back already.
    if (database.isTransaction) database.exec("ROLLBACK");
    throw error;
  }
}

/** A row as a record: a column without a value is an absent field. */
export function toRecord<Result extends object>(row: object): Result {
  const record: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(row)) if (value !== null) record[name] = value;
  return record as Result;
}
