/*
 * Reads and writes one row of settings per project, in JSON text columns, number flags and
 * nullable texts. Each way out passes through toSettings, which parses the columns and cleans them
 * with the same helpers that a save uses on given lists and maps. A save first reads the current
 * settings, which creates the row if need be, then writes a merged row and reads it back. The
 * project check and the application's settings come in as functions from the caller.
 */
import type { DatabaseSync } from "node:sqlite";
import { asList, asObject, asString, parseJson } from "../../shared/loose.ts";
import type {
  AppSettings,
  DevCommand,
  Project,
  ProjectSettings,
  ProjectSettingsUpdate,
  SubthreadPolicy,
  WebLink,
} from "../../shared/records/index.ts";
import { now } from "./sql.ts";

const MAX_ACTIONS = 10;
const MAX_WEB_LINKS = 8;

const DEFAULT_DEV_COMMAND = { id: "default", name: "Dev Server", command: "npm run dev", autoStart: true };
/**
 * Typed as unknown so that includes accepts the raw column value, null among them, while satisfies
 * still checks the entries against SubthreadPolicy.
 */
const POLICIES: readonly unknown[] = ["manual", "ask", "auto"] satisfies SubthreadPolicy[];

// What is invalid is dropped, on every write and every read; a save never fails for it.

function toEnvVars(value: unknown): Record<string, string> {
  // Names are trimmed but values stay as they are: " A " with " 1 " becomes A with " 1 ". When two
  // names trim to the same one, the later value wins.
  const entries = Object.entries(asObject(value) ?? {}).map(([name, text]) => [name.trim(), text] as const);
  return Object.fromEntries(entries.filter(([name, text]) => name && typeof text === "string")) as Record<
    string,
    string
  >;
}

/** Only the first place in the list starts by itself unless told otherwise. */
function toAction(value: unknown, position: number): DevCommand | undefined {
  // A value that is no object becomes an empty one here, so it fails the id check below instead of
  // throwing.
  const given = asObject(value) ?? {};
  const [id, name, command, hotkey] = [given.id, given.name, given.command, given.hotkey].map(asString);
  if (!id || !name || !command) return undefined;
  // The position is counted in the given list, before invalid entries go: behind one invalid
  // entry, the first valid action has position 1 and doesn't start by itself.
  const autoStart = typeof given.autoStart === "boolean" ? given.autoStart : position === 0;
  return { id, name, command, autoStart, stayRunning: given.stayRunning === true, ...(hotkey && { hotkey }) };
}

function toActions(value: unknown): DevCommand[] {
  // An empty list is a valid choice and stays empty; only something that is no list brings the
  // default action back.
  const list = Array.isArray(value) ? value : [DEFAULT_DEV_COMMAND];
  return list
    .map(toAction)
    .filter((action) => action !== undefined)
    .slice(0, MAX_ACTIONS);
}

function toWebLink(value: unknown): WebLink | undefined {
  const given = asObject(value) ?? {};
  const [id, name, address] = [given.id, given.name, given.url].map(asString);
  const url = address && URL.canParse(address) ? new URL(address) : undefined;
  if (!id || !name || !url || !/^https?:$/.test(url.protocol)) return undefined;
  return { id, name, url: url.href };
}

/**
 * The cut comes after the filter, so invalid links take none of the places.
 */
function toWebLinks(value: unknown): WebLink[] {
  return asList(value)
    .map(toWebLink)
    .filter((link) => link !== undefined)
    .slice(0, MAX_WEB_LINKS);
}

/**
 * The Set keeps the first of equal ids and their order, which is the order of the menu.
 */
function toIds(value: unknown): string[] {
  return [
    ...new Set(
      asList(value)
        .map(asString)
        .filter((id) => id !== undefined),
    ),
  ];
}

interface Row {
  project_id: string;
  env_vars_json: string;
  dev_commands_json: string;
  web_links_json: string;
  overflow_action_command_ids_json: string;
  browser_enabled: number;
  default_dev_command_id: string | null;
  auto_start_dev_terminal: number;
  subthread_policy_override: string | null;
  last_detected_preview_url: string | null;
  created_at: string;
  updated_at: string;
}

/**
 * Spreading false adds nothing, so a null column or an unknown policy leaves its key out of the
 * result altogether.
 */
function toSettings(row: Row): ProjectSettings {
  const policy = row.subthread_policy_override;
  return {
    projectId: row.project_id,
    envVars: toEnvVars(parseJson(row.env_vars_json)),
    devCommands: toActions(parseJson(row.dev_commands_json)),
    webLinks: toWebLinks(parseJson(row.web_links_json)),
    overflowActionCommandIds: toIds(parseJson(row.overflow_action_command_ids_json)),
    browserEnabled: row.browser_enabled !== 0,
    ...(row.default_dev_command_id !== null && { defaultDevCommandId: row.default_dev_command_id }),
    autoStartDevTerminal: row.auto_start_dev_terminal === 1,
    ...(POLICIES.includes(policy) && { subthreadPolicyOverride: policy as SubthreadPolicy }),
    ...(row.last_detected_preview_url !== null && { lastDetectedPreviewUrl: row.last_detected_preview_url }),
    createdAt: row.created_at,
    updatedAt: row.updated_at,
  };
}

interface Needs {
  getProject(id: string): Project | null;
  getSettings(): AppSettings;
}

/** Each project's own environment, actions and web links. */
export function projectSettingsOperations(database: DatabaseSync, { getProject, getSettings }: Needs) {
  const select = database.prepare("SELECT * FROM project_settings WHERE project_id = ?");
  const all = database.prepare("SELECT * FROM project_settings ORDER BY updated_at DESC, rowid DESC");
  // Columns not named here take the defaults of the table: no web links, an empty overflow menu,
  // browser and terminal start switched on.
  const insert = database.prepare(
    `INSERT INTO project_settings (project_id, env_vars_json, dev_commands_json, default_dev_command_id, created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, ?)`,
  );
  const update = database.prepare(
    `UPDATE project_settings SET env_vars_json = ?, dev_commands_json = ?, web_links_json = ?,
       overflow_action_command_ids_json = ?, browser_enabled = ?, default_dev_command_id = ?, auto_start_dev_terminal = ?,
       subthread_policy_override = ?, last_detected_preview_url = ?, updated_at = ?
     WHERE project_id = ?`,
  );

  /** The first read of a project's settings creates them, with a copy of the application's environment variables. */
  function getProjectSettings(projectId: string): ProjectSettings {
    if (!getProject(projectId)) throw new Error("Project not found");
    const row = select.get(projectId);
    // The row just inserted is found by the second call, so the recursion ends there and new
    // settings take the same way through toSettings as old ones.
    if (row) return toSettings(row as unknown as Row);
    const time = now();
    const actions = JSON.stringify([DEFAULT_DEV_COMMAND]);
    insert.run(projectId, JSON.stringify(getSettings().envVars), actions, DEFAULT_DEV_COMMAND.id, time, time);
    return getProjectSettings(projectId);
  }

  /** Given lists and maps replace the stored ones; the default action and the overflow menu follow the actions. */
  function setProjectSettings(given: ProjectSettingsUpdate): ProjectSettings {
    const { projectId } = given;
    // Throws for an unknown project and makes sure that the row exists, without which the UPDATE
    // would match nothing.
    const current = getProjectSettings(projectId);
    const actions = given.devCommands == null ? current.devCommands : toActions(given.devCommands);
    // Looks in the new list, so menu entries and a default whose action was just removed go too.
    const exists = (id: string | undefined) => actions.some((action) => action.id === id);
    const wantedDefault = given.defaultDevCommandId ?? current.defaultDevCommandId;
    // Values stand in the order of the placeholders in the statement. For single values null or
    // undefined keeps what is stored. With actions a4 and a6, a stored default a5 gives way to a4;
    // with no actions it becomes null.
    update.run(
      JSON.stringify(given.envVars == null ? current.envVars : toEnvVars(given.envVars)),
      JSON.stringify(actions),
      JSON.stringify(given.webLinks == null ? current.webLinks : toWebLinks(given.webLinks)),
      JSON.stringify(toIds(given.overflowActionCommandIds ?? current.overflowActionCommandIds).filter(exists)),
      Number(given.browserEnabled ?? current.browserEnabled),
      (exists(wantedDefault) ? wantedDefault : actions[0]?.id) ?? null,
      Number(given.autoStartDevTerminal ?? current.autoStartDevTerminal),
      given.subthreadPolicyOverride ?? current.subthreadPolicyOverride ?? null,
      given.lastDetectedPreviewUrl ?? current.lastDetectedPreviewUrl ?? null,
      now(),
      projectId,
    );
    return getProjectSettings(projectId);
  }

  return {
    getProjectSettings,
    setProjectSettings,
    // Lists just the projects that have a row; it creates none.
    listProjectSettings: (): ProjectSettings[] => all.all().map((row) => toSettings(row as unknown as Row)),
    // Being an ordinary save, it also creates missing settings and moves the project to the front
    // of the list.
    setLastDetectedPreviewUrl: (projectId: string, url: string): ProjectSettings =>
      setProjectSettings({ projectId, lastDetectedPreviewUrl: url.trim() }),
  };
}
