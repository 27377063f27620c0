// What follows from the lists alone, worked out once for each list however many ask.
import type { Project, Thread } from "../../shared/records/index.ts";
import type { ThreadLists, ThreadRow } from "../../shared/threads.ts";
import {
  compareThreads,
  flattenThreadTree,
  sortProjectsByActivity,
  splitThreadsByArchived,
} from "../../shared/threads.ts";
import type { Catalog, ThreadUi } from "./stores.ts";

function oncePer<Key extends object, Result>(work: (key: Key) => Result): (key: Key) => Result {
  const known = new WeakMap<Key, { result: Result }>();
  return (key) => {
    const entry = known.get(key) ?? { result: work(key) };
    known.set(key, entry);
    return entry.result;
  };
}

const byId = <Entry extends { id: string }>(list: Entry[]) => new Map(list.map((entry) => [entry.id, entry]));

export const threadsById = oncePer<Thread[], Map<string, Thread>>(byId);
export const projectsById = oncePer<Project[], Map<string, Project>>(byId);

let latestGroups = new Map<string, Thread[]>();

/** A project whose threads are the same as in the list before keeps its own list, and with it what follows from that. */
const threadsByProject = oncePer((threads: Thread[]) => {
  const groups = Map.groupBy(threads, (thread) => thread.projectId);
  for (const [id, own] of groups) {
    const before = latestGroups.get(id);
    if (before?.length === own.length && own.every((thread, index) => thread === before[index])) groups.set(id, before);
  }
  latestGroups = groups;
  return groups;
});

const rowsOf = oncePer((threads: Thread[]): ThreadLists<ThreadRow<Thread>> => {
  const { active, archived } = splitThreadsByArchived(threads.toSorted(compareThreads));
  return { active: flattenThreadTree(active), archived: flattenThreadTree(archived) };
});

const noRows: ThreadLists<ThreadRow<Thread>> = { active: [], archived: [] };

/** A project's threads as the sidebar lists them, sub-threads below their parent. */
export function threadRows(threads: Thread[], projectId: string): ThreadLists<ThreadRow<Thread>> {
  const own = threadsByProject(threads).get(projectId);
  return own ? rowsOf(own) : noRows;
}

/** The projects of a workspace as the sidebar lists them; of all workspaces when none is selected. */
export function listedProjects({ projects, threads }: Catalog, workspaceId: string | null) {
  const inWorkspace = workspaceId ? projects.filter((project) => project.workspaceId === workspaceId) : projects;
  const sorted = sortProjectsByActivity(inWorkspace, threads);
  return {
    active: sorted.filter((project) => !project.archivedAt),
    archived: sorted.filter((project) => project.archivedAt),
  };
}

interface ThreadCounts {
  running: number;
  /** Threads that wait for the person: a question, or sub-threads to agree to. */
  review: number;
  /** Runs that ended and that nobody has looked at yet. */
  finished: number;
}

export const NO_COUNTS: ThreadCounts = Object.freeze({ running: 0, review: 0, finished: 0 });

const needsReview = ({ awaitingInput, questions, runs }: ThreadUi) =>
  awaitingInput || questions.length > 0 || runs.some((run) => run.policy === "ask" && run.status === "proposed");

let lastCount: { uis: object; catalog: Catalog; counts: Record<string, ThreadCounts> } | undefined;

/** By project id and by workspace id. Archived threads and those of archived projects don't count. */
export function countThreads(uis: Record<string, ThreadUi>, catalog: Catalog): Record<string, ThreadCounts> {
  if (lastCount?.uis === uis && lastCount.catalog === catalog) return lastCount.counts;
  const counts: Record<string, ThreadCounts> = {};
  for (const [id, ui] of Object.entries(uis)) {
    const marks = {
      running: Number(ui.runStatus === "running"),
      review: Number(needsReview(ui)),
      finished: Number(ui.finished),
    };
    if (!marks.running && !marks.review && !marks.finished) continue;
    const thread = threadsById(catalog.threads).get(id);
    const project = projectsById(catalog.projects).get(thread?.projectId ?? "");
    if (!thread || thread.archivedAt || !project || project.archivedAt) continue;
    for (const key of [project.id, project.workspaceId]) {
      const { running, review, finished } = counts[key] ?? NO_COUNTS;
      counts[key] = {
        running: running + marks.running,
        review: review + marks.review,
        finished: finished + marks.finished,
      };
    }
  }
  lastCount = { uis, catalog, counts };
  return counts;
}
