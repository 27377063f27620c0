/*
 * Stores workspaces and the projects grouped in them, as two sets of operations over one database
 * connection. Statements are prepared once when a set is made, and their column aliases shape the
 * rows for the shared records. Updates look the record up first, for a clear error and for the
 * values that blank input keeps, and read it again after writing. Project operations borrow
 * getWorkspace to check a move, and both sets rely on ensureWorkspace for there being a workspace
 * to put projects in.
 */
import { randomUUID } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import { DEFAULT_COLOR } from "../../shared/defaults.ts";
import type { Project, Workspace } from "../../shared/records/index.ts";
import { ensureWorkspace } from "./schema.ts";
import { inTransaction, now, toRecord } from "./sql.ts";

export interface NewWorkspace {
  name: string;
  icon: string;
  color: string;
  moveProjectIds?: string[];
}

export type WorkspaceUpdate = { id: string } & Partial<Pick<Workspace, "name" | "icon" | "color">>;
export type ProjectUpdate = { id: string } & Partial<Pick<Project, "workspaceId" | "name" | "path" | "color">>;

const WORKSPACE = "id, name, icon, color, created_at AS createdAt, updated_at AS updatedAt";
/**
 * Guards against rows without usable values: a missing workspace reads as an empty text, and a
 * colour of spaces is trimmed to nothing, turned into null and replaced by the default.
 */
const PROJECT = `id, coalesce(workspace_id, '') AS workspaceId, name, path,
  coalesce(nullif(trim(color), ''), '${DEFAULT_COLOR}') AS color,
  created_at AS createdAt, updated_at AS updatedAt, archived_at AS archivedAt`;

type WorkspaceOperations = ReturnType<typeof workspaceOperations>;

/** Named groups of projects; there is always at least one. */
export function workspaceOperations(database: DatabaseSync) {
  // Uses the same order as ensureWorkspace, so the first workspace listed is the one that new
  // projects go into; rowid decides between equal times.
  const all = database.prepare(`SELECT ${WORKSPACE} FROM workspaces ORDER BY created_at, rowid`);
  const byId = database.prepare(`SELECT ${WORKSPACE} FROM workspaces WHERE id = ?`);
  const insert = database.prepare(
    "INSERT INTO workspaces (id, name, icon, color, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?)",
  );
  // Also sets the time of change, which puts moved projects at the top of the project list.
  const moveProject = database.prepare("UPDATE projects SET workspace_id = ?, updated_at = ? WHERE id = ?");
  const update = database.prepare("UPDATE workspaces SET name = ?, icon = ?, color = ?, updated_at = ? WHERE id = ?");
  // The workspace column has no foreign key, so nothing would delete these projects by cascade;
  // their threads and settings do go by cascade from here.
  const removeProjects = database.prepare("DELETE FROM projects WHERE workspace_id = ?");
  const remove = database.prepare("DELETE FROM workspaces WHERE id = ?");

  function getWorkspace(id: string): Workspace | null {
    const row = byId.get(id);
    return row ? toRecord<Workspace>(row) : null;
  }

  function existingWorkspace(id: string): Workspace {
    const workspace = getWorkspace(id);
    if (!workspace) throw new Error("Workspace not found");
    return workspace;
  }

  return {
    getWorkspace,

    /** Oldest first. */
    listWorkspaces: (): Workspace[] => all.all().map((row) => toRecord<Workspace>(row)),

    createWorkspace({ moveProjectIds = [], ...given }: NewWorkspace): Workspace {
      // All three texts are checked before the transaction begins, so a refused workspace leaves
      // no trace.
      const [name, icon, color] = (["name", "icon", "color"] as const).map((field) => {
        const text = given[field]?.trim();
        if (!text) throw new Error(`Workspace ${field} is required`);
        return text;
      }) as [string, string, string];
      const id = randomUUID();
      const time = now();
      inTransaction(database, () => {
        insert.run(id, name, icon, color, time, time);
        for (const projectId of moveProjectIds) {
          // Callers may hand over unchecked lists: what isn't a filled string is skipped, and an
          // id without a project changes no row.
          if (typeof projectId === "string" && projectId.trim()) moveProject.run(id, time, projectId);
        }
      });
      return { id, name, icon, color, createdAt: time, updatedAt: time };
    },

    /** Blank texts keep what is stored. */
    updateWorkspace({ id, name, icon, color }: WorkspaceUpdate): Workspace {
      const stored = existingWorkspace(id);
      update.run(name?.trim() || stored.name, icon?.trim() || stored.icon, color?.trim() || stored.color, now(), id);
      return existingWorkspace(id);
    },

    /** Deletes its projects too, with all that belongs to them. */
    deleteWorkspace(id: string): void {
      // Turns an unknown id into an error before any project is deleted.
      existingWorkspace(id);
      inTransaction(database, () => {
        removeProjects.run(id);
        remove.run(id);
        // Must follow the deletion. Before it, the workspace about to go would still be found, and
        // deleting the last one would leave none.
        ensureWorkspace(database);
      });
    },
  };
}

/** Project folders. Nothing here touches the disk or stops what runs in a project. */
export function projectOperations(database: DatabaseSync, { getWorkspace }: Pick<WorkspaceOperations, "getWorkspace">) {
  const all = database.prepare(`SELECT ${PROJECT} FROM projects ORDER BY updated_at DESC, rowid DESC`);
  const active = database.prepare(
    `SELECT ${PROJECT} FROM projects WHERE archived_at IS NULL ORDER BY updated_at DESC, rowid DESC`,
  );
  const byId = database.prepare(`SELECT ${PROJECT} FROM projects WHERE id = ?`);
  const insert = database.prepare(
    "INSERT INTO projects (id, workspace_id, name, path, color, created_at, updated_at) VALUES (?, ?, ?, ?, ?, ?, ?)",
  );
  const update = database.prepare(
    "UPDATE projects SET workspace_id = ?, name = ?, path = ?, color = ?, updated_at = ? WHERE id = ?",
  );
  const archive = database.prepare("UPDATE projects SET archived_at = ?, updated_at = ? WHERE id = ?");
  const remove = database.prepare("DELETE FROM projects WHERE id = ?");

  function getProject(id: string): Project | null {
    const row = byId.get(id);
    return row ? toRecord<Project>(row) : null;
  }

  function existingProject(id: string): Project {
    const project = getProject(id);
    if (!project) throw new Error("Project not found");
    return project;
  }

  return {
    getProject,

    /** Last changed first. */
    listProjects: (options?: { includeArchived?: boolean }): Project[] =>
      (options?.includeArchived ? all : active).all().map((row) => toRecord<Project>(row)),

    /** Puts the project into the first workspace. Fails when another project has this path. */
    createProject({ name, path, color }: { name: string; path: string; color?: string }): Project {
      const id = randomUUID();
      const time = now();
      // The path isn't checked beforehand; its UNIQUE constraint makes the insert throw, also when
      // the other project is archived.
      insert.run(id, ensureWorkspace(database), name, path, color?.trim() || DEFAULT_COLOR, time, time);
      return existingProject(id);
    },

    /** A blank workspace or colour keeps what is stored. */
    updateProject({ id, workspaceId, name, path, color }: ProjectUpdate): Project {
      const stored = existingProject(id);
      const workspace = workspaceId?.trim();
      // The table itself would accept any id here, so this check is what keeps projects out of
      // workspaces that don't exist.
      if (workspace && !getWorkspace(workspace)) throw new Error("Workspace not found");
      // Name and path are kept only when null or undefined, so an empty text replaces them;
      // workspace and colour also treat blank text as not given.
      update.run(
        workspace || stored.workspaceId,
        name ?? stored.name,
        path ?? stored.path,
        color?.trim() || stored.color,
        now(),
        id,
      );
      return existingProject(id);
    },

    archiveProject(id: string, archived: boolean): Project {
      existingProject(id);
      const time = now();
      // Null brings the project back. Both columns get the same time, and archiving an archived
      // project again renews it.
      archive.run(archived ? time : null, time, id);
      return existingProject(id);
    },

    /** Its threads, their logs and its settings go with it; an unknown id is no error. */
    deleteProject(id: string): void {
      // The tables below follow through ON DELETE CASCADE, which depends on foreign keys being
      // switched on for this connection.
      remove.run(id);
    },
  };
}
