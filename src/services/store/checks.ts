/*
 * Prepares one insert for each of two tables and returns the functions that run them. Each call
 * adds a row with a random id and the current time. Both tables must exist beforehand, since
 * preparing a statement already looks them up.
 */
import { randomUUID } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import type { InstallStatus, RiskLevel } from "../../shared/records/index.ts";
import { now } from "./sql.ts";

export interface PermissionDecision {
  /**
   * Stored as NULL when absent.
   */
  threadId?: string;
  commandHash: string;
  riskLevel: RiskLevel;
  approved: boolean;
}

/** Two journals that are only written: what the dependency doctor found, and which commands were approved. */
export function checkOperations(database: DatabaseSync) {
  const insertCheck = database.prepare(
    `INSERT INTO install_checks (id, ts, node_ok, npm_ok, codex_ok, opencode_ok, gemini_ok, cursor_ok, payload)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const insertDecision = database.prepare(
    "INSERT INTO permission_decisions (id, thread_id, command_hash, risk_level, approved, ts) VALUES (?, ?, ?, ?, ?, ?)",
  );

  return {
    saveInstallCheck(status: InstallStatus): void {
      const { nodeOk, npmOk, codexOk, opencodeOk, geminiOk, cursorOk } = status;
      // `node:sqlite` binds no booleans, so they become 1 or 0. Their order here must match the
      // columns of `insertCheck`.
      const flags = [nodeOk, npmOk, codexOk, opencodeOk, geminiOk, cursorOk].map(Number);
      insertCheck.run(randomUUID(), now(), ...flags, JSON.stringify(status));
    },

    savePermissionDecision({ threadId, commandHash, riskLevel, approved }: PermissionDecision): void {
      insertDecision.run(randomUUID(), threadId ?? null, commandHash, riskLevel, Number(approved), now());
    },
  };
}
