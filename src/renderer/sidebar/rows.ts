// The sidebar as one flat list of rows whose heights are known beforehand, so that only those in view are drawn.
import type { OrchestrationChild, Project, Thread } from "../../shared/records/index.ts";
import { deriveThreadLabel } from "../../shared/threadLabels.ts";
import type { ThreadLists, ThreadRow } from "../../shared/threads.ts";

/**
 * `key` is a record's id, or that id with a suffix for the lines that belong to it: thread "t1"
 * and its toggle line "t1/subthreads" stay distinct. `height` must be final here, since row
 * positions follow from adding heights up.
 */
export type SidebarRow = { key: string; height: number } & (
  | { kind: "project"; project: Project; open: boolean; position: number }
  | { kind: "thread"; thread: Thread; summary?: string; depth: number; position: number }
  | { kind: "subthreads"; thread: Thread; depth: number; count: number; open: boolean }
  | { kind: "subthread"; child: OrchestrationChild; depth: number; projectId: string }
  | { kind: "no-threads" }
  | { kind: "archived-threads"; projectId: string; count: number; open: boolean }
  | { kind: "archived-projects"; count: number; open: boolean }
  | { kind: "archived-project"; project: Project }
);

/** Pixels. The style sheet fills them; it doesn't decide them. */
const LINE = 28;
const TWO_LINES = 48;
/**
 * Added to the height of the row that starts a section, so the gap needs no row of its own.
 */
const SECTION_GAP = 12;

interface SidebarView {
  projects: { active: Project[]; archived: Project[] };
  selectedProjectId: string | null;
  threadRows(projectId: string): ThreadLists<ThreadRow<Thread>>;
  isOpen(projectId: string): boolean;
  showsArchivedThreads(projectId: string): boolean;
  showsArchivedProjects: boolean;
  isBeingSetUp(projectId: string): boolean;
  /** Sub-threads at work or waiting for their turn. */
  runningChildren(threadId: string): OrchestrationChild[];
  showsSubthreads(threadId: string): boolean;
  /** A short line about the thread, where there is one to show. */
  labelOf(threadId: string): string | undefined;
}

/**
 * The order of the pushes is the order on screen. Closed sections add just their header or toggle
 * line, and the threads of a closed project aren't even asked for.
 */
export function buildRows(view: SidebarView): SidebarRow[] {
  const rows: SidebarRow[] = [];

  /** A label made of the title's own words would only say it again. */
  function summaryOf({ id, title }: Thread): string | undefined {
    const label = view.labelOf(id);
    // An empty label counts as none, which keeps the row at one line.
    return label && label !== deriveThreadLabel(title) ? label : undefined;
  }

  function addThread({ thread, depth }: ThreadRow<Thread>, position: number) {
    const { id, projectId, archivedAt } = thread;
    const summary = summaryOf(thread);
    rows.push({ kind: "thread", key: id, height: summary ? TWO_LINES : LINE, thread, summary, depth, position });
    // Archived threads get no sub-thread lines, even if children are still running. For an open
    // thread at depth 1 with two running children, four rows follow one another, at depths 1, 1, 2
    // and 2.
    const children = archivedAt ? [] : view.runningChildren(id);
    if (children.length === 0) return;
    const open = view.showsSubthreads(id);
    rows.push({
      kind: "subthreads",
      key: `${id}/subthreads`,
      height: LINE,
      ...{ thread, depth, count: children.length, open },
    });
    if (!open) return;
    for (const child of children) {
      const height = child.lastError ? TWO_LINES : LINE;
      rows.push({ kind: "subthread", key: child.id, height, child, depth: depth + 1, projectId });
    }
  }

  function addThreads(projectId: string) {
    const { active, archived } = view.threadRows(projectId);
    for (const [index, row] of active.entries()) addThread(row, index + 1);
    // Looks at active threads alone: a project with nothing but archived ones shows this row and
    // then the archived toggle.
    if (active.length === 0 && !view.isBeingSetUp(projectId)) {
      rows.push({ kind: "no-threads", key: `${projectId}/none`, height: LINE });
    }
    if (archived.length === 0) return;
    const open = view.showsArchivedThreads(projectId);
    rows.push({
      kind: "archived-threads",
      key: `${projectId}/archived`,
      height: LINE,
      ...{ projectId, count: archived.length, open },
    });
    // Numbering runs on from the active rows: after three of them the first archived row gets 3 +
    // 0 + 1 = 4. Toggle lines and running children take no number.
    if (open) for (const [index, row] of archived.entries()) addThread(row, active.length + index + 1);
  }

  for (const [index, project] of view.projects.active.entries()) {
    // The selected project counts as open even where `isOpen` says false.
    const open = project.id === view.selectedProjectId || view.isOpen(project.id);
    // The first project is 28 high, each later one 28 + 12 = 40.
    const height = LINE + (index > 0 ? SECTION_GAP : 0);
    rows.push({ kind: "project", key: project.id, height, project, open, position: index + 1 });
    if (open) addThreads(project.id);
  }

  const { archived } = view.projects;
  if (archived.length > 0) {
    const open = view.showsArchivedProjects;
    // This line has the gap even when no active project stands above it.
    const height = LINE + SECTION_GAP;
    rows.push({ kind: "archived-projects", key: "archived-projects", height, count: archived.length, open });
    if (open) {
      for (const project of archived) {
        rows.push({ kind: "archived-project", key: project.id, height: LINE, project });
      }
    }
  }
  return rows;
}
