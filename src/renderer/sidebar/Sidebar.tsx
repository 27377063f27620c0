/*
 * Builds the projects sidebar: the panel or drawer, the menu that adds projects, and the scrolling
 * list. `useRows` gathers the catalog, selection, settings and folding state from the stores and
 * has `buildRows` turn them into one flat array of rows. RowList then decides which of those are
 * near the view and calls `renderRow` for them. To keep the list from being rebuilt on each small
 * change of a thread or project, `usePicked` reduces the large record stores to the few answers
 * that shape it.
 */
import { FolderGit2, FolderOpen, FolderPlus, Plus } from "lucide-react";
import { useMemo, useState } from "react";
import { useStore } from "zustand";
import { useShallow } from "zustand/react/shallow";
import { classes, IconButton, Menu, MenuItem } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { listedProjects, threadRows } from "../state/lookups.ts";
import { type RecordStore, useSlice } from "../state/store.ts";
import { ArchivedProjectRow } from "./ArchivedProjectRow.tsx";
import { ProjectRow } from "./ProjectRow.tsx";
import { RowList } from "./RowList.tsx";
import { buildRows, type SidebarRow } from "./rows.ts";
import { SubthreadRow } from "./SubthreadRow.tsx";
import { ThreadRow } from "./ThreadRow.tsx";
import { ToggleRow } from "./ToggleRow.tsx";
import "./sidebar.css";

/** The projects of the workspace with their threads. Beside the main column, or a drawer over it in narrow windows. */
export function Sidebar() {
  const { stores } = useApp();
  // The selector makes a new object on each call, so it needs `useShallow`: compared by identity,
  // the result would look changed every time.
  const { narrow, sidebarOpen } = useStore(
    stores.shell.api,
    useShallow(({ narrow, sidebarOpen }) => ({ narrow, sidebarOpen })),
  );
  const projectCount = useSlice(stores.catalog, ({ projects }) => projects.length);
  // Until the catalog has loaded, neither the note nor the list is drawn; otherwise an empty
  // catalog at startup would pass for a workspace without projects.
  const loaded = useSlice(stores.catalog, (catalog) => catalog.loaded);
  return (
    <>
      {narrow && sidebarOpen && (
        <button
          type="button"
          className="sidebar-backdrop"
          aria-label="Close projects sidebar"
          onClick={() => stores.shell.set({ sidebarOpen: false })}
        />
      )}
      <nav
        className={classes("sidebar", narrow && "is-drawer", sidebarOpen && "is-open")}
        aria-label="Projects"
        inert={narrow && !sidebarOpen}
      >
        <header className="sidebar-heading">
          <h2>Projects</h2>
          <AddProjectButton />
        </header>
        {loaded && projectCount === 0 && <p className="sidebar-note">Add a project to start.</p>}
        {loaded && projectCount > 0 && <ProjectList />}
      </nav>
    </>
  );
}

function AddProjectButton() {
  const { projects, report } = useApp();
  // The button's element doubles as the open flag: null means closed, anything else is open and
  // tells the menu where to stand.
  const [anchor, setAnchor] = useState<Element | null>(null);
  return (
    <>
      <IconButton
        size="small"
        label="Add Project"
        aria-label="Add project"
        description="Open project creation and import actions."
        aria-haspopup="menu"
        aria-expanded={Boolean(anchor)}
        className="sidebar-add"
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        <Plus className="sidebar-add-icon" />
      </IconButton>
      {anchor && (
        <Menu label="Add project" anchor={anchor} align="end" onClose={() => setAnchor(null)}>
          <MenuItem
            icon={<FolderPlus />}
            description="An empty one, or from a template"
            onSelect={() => void report("Open new project failed: ", projects.startNew())}
          >
            New Project
          </MenuItem>
          <MenuItem
            icon={<FolderGit2 />}
            description="A repository of yours, or one to clone"
            onSelect={() => void report("Open import failed: ", projects.startImport())}
          >
            Import Project
          </MenuItem>
          <MenuItem
            icon={<FolderOpen />}
            description="Any folder on this computer"
            onSelect={() => void report("Open project failed: ", projects.openFromFolder())}
          >
            Open Project
          </MenuItem>
        </Menu>
      )}
    </>
  );
}

/** Renders again when the lists or what is folded change; how a thread fares is its own row's business. */
function ProjectList() {
  const { stores } = useApp();
  const rows = useRows();
  // The selected thread is scrolled into view, but a project whose new-thread popover is open goes
  // before it, because the popover hangs on that project's row.
  const revealKey = useStore(stores.selection.api, ({ threadId }) => threadId);
  const newThreadIn = useSlice(stores.shell, ({ newThreadProjectId }) => newThreadProjectId);
  // Relies on active projects coming first in the rows. An empty array has no first row and
  // therefore counts as none active too.
  const noneActive = rows[0]?.kind !== "project";
  return (
    <>
      {noneActive && (
        <div className="sidebar-note">
          <p>No active projects in this workspace.</p>
          <p>Add one with the plus sign, or move one here in its settings.</p>
        </div>
      )}
      <RowList rows={rows} renderRow={renderRow} revealKey={newThreadIn ?? revealKey} />
    </>
  );
}

/**
 * Returns the same array until one of the inputs listed at the end changes. That identity matters:
 * RowList computes its row positions anew and adjusts the scroll position whenever it gets another
 * array. An input that `buildRows` comes to use must join the dependencies, or the list goes
 * stale.
 */
function useRows(): SidebarRow[] {
  const { stores } = useApp();
  const catalog = useStore(stores.catalog.api);
  const workspaceId = useSlice(stores.selection, (selection) => selection.workspaceId);
  const selectedProjectId = useSlice(stores.selection, ({ projectId }) => projectId);
  const showArchived = useSlice(stores.shell, (shell) => shell.showArchivedProjects);
  const summaries = useSlice(stores.settings, ({ current }) => current.showThreadSummaries);
  // Of all that is known about projects and threads, only what changes the list.
  const folded = usePicked(stores.projects, ({ open }) => !open);
  const withArchived = usePicked(stores.projects, (ui) => ui.showArchivedThreads);
  const inSetup = usePicked(stores.projects, ({ setupEvent }) => setupEvent?.status === "running");
  const labels = usePicked(stores.threads, (ui) => ui.label);
  // Keeps the `runs` array itself and not a copy, since the shallow comparison goes by identity.
  // Threads with an empty array are left out like those without an answer.
  const runs = usePicked(stores.threads, (ui) => ui.runs.length > 0 && ui.runs);
  const unfolded = usePicked(stores.threads, (ui) => ui.showSubthreads);

  return useMemo(
    () =>
      buildRows({
        projects: listedProjects(catalog, workspaceId),
        selectedProjectId,
        threadRows: (projectId) => threadRows(catalog.threads, projectId),
        // The folded projects are the ones recorded, so a project with no state yet is open.
        isOpen: (projectId) => !folded[projectId],
        showsArchivedThreads: (projectId) => Boolean(withArchived[projectId]),
        showsArchivedProjects: Boolean(showArchived[workspaceId ?? "__all__"]),
        isBeingSetUp: (projectId) => Boolean(inSetup[projectId]),
        // Goes from a thread to its runs and from each run to its children, keeping those at work
        // or in the queue. With runs r1 and r2, where r1 has one completed and one running child
        // and r2 one queued child, two rows result. A run without children in the catalog adds
        // nothing.
        runningChildren: (threadId) =>
          (runs[threadId] ?? [])
            .flatMap((run) => catalog.childrenByRun[run.id] ?? [])
            .filter(({ status }) => status === "running" || status === "queued"),
        showsSubthreads: (threadId) => Boolean(unfolded[threadId]),
        // With summaries switched off, no row gets a label, even where one is known.
        labelOf: (threadId) => (summaries ? labels[threadId] : undefined),
      }),
    [
      catalog,
      workspaceId,
      selectedProjectId,
      folded,
      withArchived,
      showArchived,
      inSetup,
      runs,
      unfolded,
      summaries,
      labels,
    ],
  );
}

/** The records for which there is an answer, with that answer. */
function usePicked<Ui extends object, Value>(store: RecordStore<Ui>, read: (ui: Ui) => Value | false | undefined) {
  // The selector runs on every change of the store, but `useShallow` hands back the previous
  // object if the ids and answers are the same. With three projects of which only b is folded, the
  // result is { b: true }, and a new setup message for a leaves that very object in place, so the
  // memo in `useRows` holds.
  return useStore(
    store.api,
    useShallow((uis) => {
      const picked: Record<string, Value> = {};
      for (const id in uis) {
        const value = read(uis[id]!);
        // Falsy answers are dropped, not stored, so a new record that has nothing to say doesn't
        // count as a change. Readers must treat a missing id as "no".
        if (value) picked[id] = value;
      }
      return picked;
    }),
  );
}

/**
 * Stands outside the components and uses only the row, so it is the same function at each render.
 * The keys come from the rows, which lets React keep a row's state, such as a rename in progress,
 * when its index shifts.
 */
function renderRow(row: SidebarRow) {
  const { key, height } = row;
  switch (row.kind) {
    case "project":
      return <ProjectRow key={key} height={height} project={row.project} open={row.open} position={row.position} />;
    case "thread":
      return (
        <ThreadRow
          key={key}
          height={height}
          thread={row.thread}
          summary={row.summary}
          depth={row.depth}
          position={row.position}
        />
      );
    case "subthread":
      return <SubthreadRow key={key} height={height} child={row.child} depth={row.depth} projectId={row.projectId} />;
    case "archived-project":
      return <ArchivedProjectRow key={key} height={height} project={row.project} />;
    case "no-threads":
      return (
        <p key={key} className="sidebar-none" style={{ height }}>
          No active threads
        </p>
      );
    // Takes the kinds not named above; a new kind of row needs its own case, or it ends up here.
    default:
      return <ToggleRow key={key} row={row} />;
  }
}
