// What the page keeps over restarts. Every window reads it, the main window alone writes it.
import { asObject, parseJson } from "../../shared/loose.ts";

/** Absent or refused storage is no error: the page then starts afresh. */
export type PageStorage = Pick<Storage, "getItem" | "setItem" | "removeItem">;

const keys = {
  project: "vantorel.selectedProject",
  workspace: "vantorel.selectedWorkspace",
  threadLabels: "vantorel.threadLabels",
  openProjects: "vantorel.openProjects",
} as const;

interface StoredState {
  projectId: string | null;
  workspaceId: string | null;
  /** The line below a thread's title. */
  threadLabels: Record<string, string>;
  /** Whether a project's section in the sidebar is open; it is where nothing is stored. */
  openProjects: Record<string, boolean>;
}

function read(storage: PageStorage, key: string): string | null {
  try {
    return storage.getItem(key);
  } catch {
    return null;
  }
}

function readMap<Value>(storage: PageStorage, key: string, isValue: (value: unknown) => value is Value) {
  // Not the empty text: the exception that it makes takes a page's first milliseconds.
  const entries = Object.entries(asObject(parseJson(read(storage, key) ?? "{}")) ?? {});
  return Object.fromEntries(entries.filter((entry): entry is [string, Value] => isValue(entry[1])));
}

const isText = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
const isBoolean = (value: unknown): value is boolean => typeof value === "boolean";

export function readStoredState(storage: PageStorage): StoredState {
  const readId = (key: string) => [read(storage, key)].find(isText) ?? null;
  return {
    projectId: readId(keys.project),
    workspaceId: readId(keys.workspace),
    threadLabels: readMap(storage, keys.threadLabels, isText),
    openProjects: readMap(storage, keys.openProjects, isBoolean),
  };
}

export function writeStoredState(storage: PageStorage, state: StoredState): void {
  const write = (key: string, text: string | null) => {
    if (read(storage, key) === text) return;
    try {
      if (text) storage.setItem(key, text);
      else storage.removeItem(key);
    } catch {
      // A full or forbidden storage costs the next start its memory, nothing else.
    }
  };
  const writeMap = (key: string, map: object) => write(key, Object.keys(map).length > 0 ? JSON.stringify(map) : null);
  write(keys.project, state.projectId);
  write(keys.workspace, state.workspaceId);
  writeMap(keys.threadLabels, state.threadLabels);
  writeMap(keys.openProjects, state.openProjects);
}
