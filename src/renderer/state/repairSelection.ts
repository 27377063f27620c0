import type { Project } from "../../shared/records/index.ts";
import { sortProjectsByActivity, sortThreadsNewestFirst } from "../../shared/threads.ts";
import type { Catalog, Selection } from "./stores.ts";

/**
 * What is open once the lists have changed. Whatever still exists stays; an archived thread stays only while it is
 * open, and is never opened in place of another. A workspace that somebody has left empty stays selected.
 */
export function repairSelection(catalog: Pick<Catalog, "workspaces" | "projects" | "threads">, wanted: Selection) {
  const { workspaces, threads } = catalog;
  const projects = catalog.projects.filter((project) => !project.archivedAt);
  const projectOf = (id: string | null | undefined) => projects.find((project) => project.id === id);
  const opened = threads.find((thread) => thread.id === wanted.threadId && projectOf(thread.projectId));
  const kept = projectOf(wanted.projectId) ?? projectOf(opened?.projectId);
  if (kept) return select(kept, opened?.id ?? newestThread([kept])?.id);

  const workspaceId = (workspaces.find(({ id }) => id === wanted.workspaceId) ?? workspaces[0])?.id ?? null;
  const inWorkspace = projects.filter((project) => project.workspaceId === workspaceId);
  const leftEmpty = wanted.workspaceId === workspaceId && !wanted.projectId;
  const candidates = inWorkspace.length > 0 || leftEmpty ? inWorkspace : projects;
  const thread = newestThread(candidates);
  const project = projectOf(thread?.projectId) ?? sortProjectsByActivity(candidates, threads)[0];
  return project ? select(project, thread?.id) : { workspaceId, projectId: null, threadId: null };

  function newestThread(among: Project[]) {
    const ids = new Set(among.map((project) => project.id));
    return sortThreadsNewestFirst(threads.filter((thread) => ids.has(thread.projectId) && !thread.archivedAt))[0];
  }

  function select(project: Project, threadId: string | undefined): Selection {
    return { workspaceId: project.workspaceId, projectId: project.id, threadId: threadId ?? null };
  }
}
