/*
 * Opens the SQLite database, creates or upgrades its tables and returns a connection that holds
 * the file alone. Checks that can refuse the file come first; the changes then run in one
 * transaction that ends by recording the schema version. Most steps of the upgrade run at each
 * opening and are written so that repeating them does no harm. A failure closes the connection and
 * is reported as one sentence with a reason. ensureWorkspace also serves the workspace and project
 * operations while the program runs.
 */
import { randomUUID } from "node:crypto";
import { chmodSync, existsSync, writeFileSync } from "node:fs";
import { DatabaseSync } from "node:sqlite";
import { DEFAULT_COLOR } from "../../shared/defaults.ts";
import { inTransaction, now } from "./sql.ts";

/** Raise it with every change that an older program could not live with. */
const SCHEMA_VERSION = 1;

/**
 * IF NOT EXISTS leaves an existing table as it is, so a column added here reaches older databases
 * only if ADDED_COLUMNS names it too. The cascades form a chain: deleting a project removes its
 * settings and threads, and a thread takes its messages, sessions, provider state and
 * orchestration runs along.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS projects (
    id TEXT PRIMARY KEY,
    workspace_id TEXT,
    name TEXT NOT NULL,
    path TEXT NOT NULL UNIQUE,
    color TEXT NOT NULL DEFAULT '${DEFAULT_COLOR}',
    archived_at TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS workspaces (
    id TEXT PRIMARY KEY,
    name TEXT NOT NULL,
    icon TEXT NOT NULL,
    color TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS threads (
    id TEXT PRIMARY KEY,
    project_id TEXT NOT NULL REFERENCES projects(id) ON DELETE CASCADE,
    parent_thread_id TEXT,
    title TEXT NOT NULL,
    color TEXT,
    provider TEXT NOT NULL,
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    archived_at TEXT,
    pinned_at TEXT,
    last_message_at TEXT
  );
  CREATE TABLE IF NOT EXISTS sessions (
    thread_id TEXT PRIMARY KEY REFERENCES threads(id) ON DELETE CASCADE,
    pty_pid INTEGER NOT NULL,
    cwd TEXT NOT NULL,
    env_hash TEXT NOT NULL,
    started_at TEXT NOT NULL,
    stopped_at TEXT
  );
  CREATE TABLE IF NOT EXISTS message_events (
    id TEXT PRIMARY KEY,
    thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
    role TEXT NOT NULL,
    content TEXT NOT NULL,
    attachments_json TEXT,
    ts TEXT NOT NULL,
    stream_seq INTEGER NOT NULL,
    turn_id TEXT
  );
  CREATE TABLE IF NOT EXISTS install_checks (
    id TEXT PRIMARY KEY,
    ts TEXT NOT NULL,
    node_ok INTEGER NOT NULL,
    npm_ok INTEGER NOT NULL,
    codex_ok INTEGER NOT NULL,
    opencode_ok INTEGER NOT NULL,
    gemini_ok INTEGER NOT NULL,
    cursor_ok INTEGER NOT NULL,
    payload TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS settings (
    key TEXT PRIMARY KEY,
    value TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS project_settings (
    project_id TEXT PRIMARY KEY REFERENCES projects(id) ON DELETE CASCADE,
    env_vars_json TEXT NOT NULL,
    dev_commands_json TEXT NOT NULL,
    web_links_json TEXT NOT NULL DEFAULT '[]',
    overflow_action_command_ids_json TEXT NOT NULL DEFAULT '[]',
    browser_enabled INTEGER NOT NULL DEFAULT 1,
    browser_mode TEXT NOT NULL DEFAULT 'in_app',
    stay_running_actions INTEGER NOT NULL DEFAULT 0,
    default_dev_command_id TEXT,
    auto_start_dev_terminal INTEGER NOT NULL DEFAULT 1,
    switch_behavior_override TEXT,
    subthread_policy_override TEXT,
    last_detected_preview_url TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS permission_decisions (
    id TEXT PRIMARY KEY,
    thread_id TEXT,
    command_hash TEXT NOT NULL,
    risk_level TEXT NOT NULL,
    approved INTEGER NOT NULL,
    ts TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS thread_provider_state (
    thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
    provider TEXT NOT NULL,
    provider_thread_id TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    PRIMARY KEY (thread_id, provider)
  );
  CREATE TABLE IF NOT EXISTS thread_orchestration_runs (
    id TEXT PRIMARY KEY,
    parent_thread_id TEXT NOT NULL REFERENCES threads(id) ON DELETE CASCADE,
    proposal_json TEXT NOT NULL,
    policy TEXT NOT NULL,
    status TEXT NOT NULL,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );
  CREATE TABLE IF NOT EXISTS thread_orchestration_children (
    id TEXT PRIMARY KEY,
    run_id TEXT NOT NULL REFERENCES thread_orchestration_runs(id) ON DELETE CASCADE,
    task_key TEXT NOT NULL,
    child_thread_id TEXT,
    title TEXT NOT NULL,
    prompt TEXT NOT NULL,
    status TEXT NOT NULL,
    last_checkin_at TEXT,
    last_error TEXT,
    retry_of_child_id TEXT,
    created_at TEXT NOT NULL,
    updated_at TEXT NOT NULL
  );`;

/** Columns that databases of earlier programs may lack. */
const ADDED_COLUMNS: Record<string, Record<string, string>> = {
  project_settings: {
    browser_enabled: "INTEGER NOT NULL DEFAULT 1",
    browser_mode: "TEXT NOT NULL DEFAULT 'in_app'",
    web_links_json: "TEXT NOT NULL DEFAULT '[]'",
    overflow_action_command_ids_json: "TEXT NOT NULL DEFAULT '[]'",
    stay_running_actions: "INTEGER NOT NULL DEFAULT 0",
    subthread_policy_override: "TEXT",
  },
  message_events: { attachments_json: "TEXT", turn_id: "TEXT" },
  threads: { parent_thread_id: "TEXT", color: "TEXT", pinned_at: "TEXT", last_message_at: "TEXT" },
  projects: {
    workspace_id: "TEXT",
    color: `TEXT NOT NULL DEFAULT '${DEFAULT_COLOR}'`,
    archived_at: "TEXT",
  },
  install_checks: { opencode_ok: "INTEGER NOT NULL DEFAULT 0", cursor_ok: "INTEGER NOT NULL DEFAULT 0" },
};

/**
 * Run after the missing columns are added, since an index on a column like workspace_id can't be
 * created before the column exists.
 */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS idx_threads_project_updated ON threads(project_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_message_events_thread_stream ON message_events(thread_id, stream_seq);
  CREATE INDEX IF NOT EXISTS idx_message_events_thread_role_ts ON message_events(thread_id, role, ts DESC);
  CREATE INDEX IF NOT EXISTS idx_message_events_prompts ON message_events(thread_id, stream_seq) WHERE role = 'user';
  CREATE INDEX IF NOT EXISTS idx_sessions_thread_started ON sessions(thread_id, started_at DESC);
  CREATE INDEX IF NOT EXISTS idx_thread_provider_state_lookup ON thread_provider_state(thread_id, provider);
  CREATE INDEX IF NOT EXISTS idx_orchestration_runs_parent
    ON thread_orchestration_runs(parent_thread_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_orchestration_children_run ON thread_orchestration_children(run_id, updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_project_settings_updated ON project_settings(updated_at DESC);
  CREATE INDEX IF NOT EXISTS idx_projects_workspace_updated ON projects(workspace_id, updated_at DESC);`;

/** Thread lists are ordered by the newest prompt or answer; looking it up for each thread would take too long. */
const LAST_MESSAGE = `
  CREATE TRIGGER IF NOT EXISTS message_events_last_message AFTER INSERT ON message_events
  WHEN new.role IN ('user', 'assistant') BEGIN
    UPDATE threads SET last_message_at = max(coalesce(last_message_at, ''), new.ts) WHERE id = new.thread_id;
  END;`;
/**
 * The trigger sees only messages inserted once it exists; this fills in the times for earlier
 * ones. A thread without prompts or answers gets null.
 */
const FIND_LAST_MESSAGES = `
  UPDATE threads SET last_message_at =
    (SELECT max(ts) FROM message_events WHERE thread_id = threads.id AND role IN ('user', 'assistant'));`;

/** Makes sure that there is a workspace, and gives the id of the first one. */
export function ensureWorkspace(database: DatabaseSync): string {
  // The rowid settles equal times, so the answer stays the same from call to call.
  const first = database.prepare("SELECT id FROM workspaces ORDER BY created_at, rowid LIMIT 1").get();
  if (first) return String(first.id);
  const id = randomUUID();
  const time = now();
  // Takes no transaction of its own, so it can run inside that of a caller, as the upgrade and the
  // deletion of a workspace do.
  database
    .prepare(
      "INSERT INTO workspaces (id, name, icon, color, created_at, updated_at) VALUES (?, 'Default', 'grid', ?, ?, ?)",
    )
    .run(id, DEFAULT_COLOR, time, time);
  return id;
}

/**
 * The order matters: tables, then missing columns, then the indexes and the trigger that use them,
 * then repairs to the rows. The version comes last.
 */
function bringUpToDate(database: DatabaseSync, version: number): void {
  database.exec(TABLES);
  for (const [table, columns] of Object.entries(ADDED_COLUMNS)) {
    // SQLite has no ADD COLUMN IF NOT EXISTS, so the present columns are looked up first. Names go
    // into the text directly because they can't be bound as parameters; they come from the
    // constant above.
    const present = new Set(
      database
        .prepare(`PRAGMA table_info(${table})`)
        .all()
        .map((column) => column.name),
    );
    for (const [name, definition] of Object.entries(columns)) {
      // A NOT NULL column needs a default here, since SQLite has to give the existing rows a
      // value.
      if (!present.has(name)) database.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${definition}`);
    }
  }
  database.exec(INDEXES);
  database.exec(LAST_MESSAGE);
  // A new database has version 0 as well, but there it finds no threads to update.
  if (version < 1) database.exec(FIND_LAST_MESSAGES);
  database.prepare("UPDATE projects SET color = ? WHERE color IS NULL OR trim(color) = ''").run(DEFAULT_COLOR);
  // Has to come before the update below, which gives projects without a workspace the id of the
  // first one.
  const workspaceId = ensureWorkspace(database);
  database
    .prepare("UPDATE projects SET workspace_id = ? WHERE workspace_id IS NULL OR workspace_id = ''")
    .run(workspaceId);
  // As part of the same transaction, the number changes only together with the tables. After a
  // failure the old version stands and the next opening tries again.
  if (version !== SCHEMA_VERSION) database.exec(`PRAGMA user_version = ${SCHEMA_VERSION}`);
}

/**
 * Opens or creates the database and brings older ones up to date; fails with a sentence that names the file and the
 * reason. The connection holds the file for itself until it is closed: two cores would mix up their threads' logs.
 */
export function initializeDatabase(dbPath: string): DatabaseSync {
  // Declared outside the try so that the catch can close a connection that was opened before
  // something failed.
  let database: DatabaseSync | undefined;
  try {
    // SQLite gives its side files the mode of the database.
    if (!existsSync(dbPath)) writeFileSync(dbPath, "", { mode: 0o600 });
    // The mode above applies just to a file created there; this one also narrows a database that
    // was already present with wider rights.
    chmodSync(dbPath, 0o600);
    database = new DatabaseSync(dbPath);
    // Set before the first read, so that the locks taken from then on are kept rather than
    // released after each statement.
    database.exec("PRAGMA locking_mode = EXCLUSIVE");
    // Read before anything below writes, so that a damaged or newer database is refused with its
    // content unchanged.
    const version = Number(database.prepare("PRAGMA user_version").get()?.user_version);
    // A file of version 99 is refused here, while one of version 0 goes on to be upgraded.
    if (version > SCHEMA_VERSION) {
      throw new Error(
        `a newer Vantorel wrote it (version ${version}, this one knows ${SCHEMA_VERSION}). Please update.`,
      );
    }
    // Both have to be set outside a transaction: SQLite ignores a change of foreign_keys within
    // one, and can't switch to WAL there.
    database.exec("PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON;");
    inTransaction(database, () => bringUpToDate(database!, version));
    return database;
  } catch (error) {
    // The connection is undefined if opening itself failed. Otherwise closing it gives up the
    // lock, so the file can be opened again or replaced.
    database?.close();
    throw new Error(`The database ${dbPath} can't be opened: ${reasonOf(error)}`, { cause: error });
  }
}

/**
 * Primary result codes as SQLite defines them.
 */
const SQLITE_BUSY = 5;
const SQLITE_CORRUPT = 11;
const SQLITE_NOTADB = 26;

/**
 * Errors from node:sqlite carry a numeric errcode. The error thrown above for a newer version has
 * none, so its message is passed on as it is.
 */
function reasonOf(error: unknown): string {
  const { errcode, message } = error as { errcode?: number; message: string };
  // Extended codes keep the primary code in their low byte: 261 is a kind of busy, and 261 & 0xff
  // gives 5. A missing code stays undefined and ends in the default case.
  switch (errcode && errcode & 0xff) {
    case SQLITE_BUSY:
      return "another program uses it, probably a second Vantorel.";
    case SQLITE_CORRUPT:
    case SQLITE_NOTADB:
      return `it is damaged (${message}). Put a copy back, or move the file away to start with an empty one.`;
    default:
      return message;
  }
}
