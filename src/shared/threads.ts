// Orders and trees of threads and projects, the same for every list that shows them.
import type { Project, Thread } from "./records/index.ts";
import { compareTimesNewestFirst, parseTimeOrZero } from "./time.ts";

/** Made with the first comparison: that takes a browser some ten milliseconds. */
let collator: Intl.Collator | undefined;

function compareNames(a: string, b: string): number {
  collator ??= new Intl.Collator();
  return collator.compare(a, b);
}

type Ordered = Pick<Thread, "pinnedAt" | "updatedAt" | "title">;

/** Pinned threads first, then the latest, then by title. */
export function compareThreads(a: Ordered, b: Ordered): number {
  return (
    Number(!!b.pinnedAt) - Number(!!a.pinnedAt) ||
    compareTimesNewestFirst(a.updatedAt, b.updatedAt) ||
    compareNames(a.title, b.title)
  );
}

/** The web client's order: by time alone. */
export function sortThreadsNewestFirst<T extends Pick<Thread, "updatedAt">>(threads: readonly T[]): T[] {
  return [...threads].sort((a, b) => compareTimesNewestFirst(a.updatedAt, b.updatedAt));
}

export interface ThreadLists<T> {
  active: T[];
  archived: T[];
}

export function splitThreadsByArchived<T extends Pick<Thread, "archivedAt">>(threads: readonly T[]): ThreadLists<T> {
  return {
    active: threads.filter((thread) => !thread.archivedAt),
    archived: threads.filter((thread) => thread.archivedAt),
  };
}

function childrenByParent<T extends Pick<Thread, "id" | "parentThreadId">>(threads: readonly T[]): Map<string, T[]> {
  const children = new Map<string, T[]>();
  for (const thread of threads) {
    if (!thread.parentThreadId) continue;
    const siblings = children.get(thread.parentThreadId);
    if (siblings) siblings.push(thread);
    else children.set(thread.parentThreadId, [thread]);
  }
  return children;
}

export interface ThreadRow<T> {
  thread: T;
  depth: number;
}

/** One row for each thread of a sorted list, sub-threads below their parent. Threads in a ring of parents come last. */
export function flattenThreadTree<T extends Pick<Thread, "id" | "parentThreadId">>(
  threads: readonly T[],
): ThreadRow<T>[] {
  const known = new Set(threads.map((thread) => thread.id));
  const children = childrenByParent(threads);
  const visited = new Set<string>();
  const rows: ThreadRow<T>[] = [];
  const visit = (root: T) => {
    const open: ThreadRow<T>[] = [{ thread: root, depth: 0 }];
    for (let row = open.pop(); row; row = open.pop()) {
      if (visited.has(row.thread.id)) continue;
      visited.add(row.thread.id);
      rows.push(row);
      const depth = row.depth + 1;
      for (const thread of (children.get(row.thread.id) ?? []).toReversed()) open.push({ thread, depth });
    }
  };
  for (const thread of threads) if (!thread.parentThreadId || !known.has(thread.parentThreadId)) visit(thread);
  for (const thread of threads) visit(thread);
  return rows;
}

/** The thread itself and everything below it. */
export function collectThreadFamily(
  threads: readonly Pick<Thread, "id" | "parentThreadId">[],
  id: string,
): Set<string> {
  const children = childrenByParent(threads);
  const family = new Set([id]);
  for (const member of family) for (const child of children.get(member) ?? []) family.add(child.id);
  return family;
}

/** Sets a thread's time and moves it to the front. Gives the same list back when nothing changes. */
export function touchThread<T extends Pick<Thread, "id" | "updatedAt">>(threads: T[], id: string, time: string): T[] {
  const index = threads.findIndex((thread) => thread.id === id);
  const thread = threads[index];
  if (!thread || (index === 0 && thread.updatedAt === time)) return threads;
  const touched = thread.updatedAt === time ? thread : { ...thread, updatedAt: time };
  return [touched, ...threads.slice(0, index), ...threads.slice(index + 1)];
}

/** Projects by their latest thread, archived ones included; one without threads by its own time; then by name. */
export function sortProjectsByActivity<P extends Pick<Project, "id" | "name" | "updatedAt">>(
  projects: readonly P[],
  threads: Iterable<Pick<Thread, "projectId" | "updatedAt">>,
): P[] {
  const latest = new Map<string, string>();
  for (const { projectId, updatedAt } of threads) {
    if (compareTimesNewestFirst(updatedAt, latest.get(projectId) ?? "") < 0) latest.set(projectId, updatedAt);
  }
  const timeOf = (project: P) => parseTimeOrZero(latest.get(project.id) ?? project.updatedAt);
  return [...projects].sort((a, b) => timeOf(b) - timeOf(a) || compareNames(a.name, b.name));
}

/** Names the terminal window of one action; project ids hold no colon. */
export const terminalPopoutKey = (projectId: string, commandId: string): string => `${projectId}:${commandId}`;

export function parseTerminalPopoutKey(key: string): { projectId: string; commandId: string } {
  const colon = key.indexOf(":");
  return { projectId: key.slice(0, colon), commandId: key.slice(colon + 1) };
}
