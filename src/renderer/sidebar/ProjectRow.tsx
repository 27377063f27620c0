/*
 * Draws a project's heading in the sidebar, with its fold button, name, setup progress, thread
 * counts and actions. Whether the row is active, numbered or has its new-thread popover open is
 * read from the shared stores, while renaming is local state that swaps the name button for a text
 * field. A click on the name focuses the project, at once or after a short wait that leaves room
 * for the double click that starts a rename. Work that can fail goes to `report` with the text
 * that begins its failure message.
 */
import { Archive, ChevronRight, CircleAlert, Plus, Settings2 } from "lucide-react";
import { type MouseEvent, memo, useRef, useState } from "react";
import { hexToRgba, resolveProjectColor } from "../../shared/colors.ts";
import type { Project } from "../../shared/records/index.ts";
import { pluralize } from "../../shared/text.ts";
import { Badge, Button, classes, Dot, IconButton, KeyCap, Popover, Spinner, TextField } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { modifierWord } from "../input/platform.ts";
import { countThreads, threadRows } from "../state/lookups.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { RowAction } from "./RowAction.tsx";

/**
 * Milliseconds that the focus of a project without active threads is held back, so that a second
 * click can still call it off.
 */
const DOUBLE_CLICK = 300;

interface ProjectRowProps {
  project: Project;
  open: boolean;
  /** Its number in the sidebar, for the shortcuts. */
  position: number;
  height: number;
}

export const ProjectRow = memo(function ProjectRow({ project, open, position, height }: ProjectRowProps) {
  const { projects, report, selection, stores } = useApp();
  const { id, name } = project;
  const [renaming, setRenaming] = useState(false);
  // The pending focus lives in a ref because it must outlast a render, and changing it needs none.
  const focusing = useRef<ReturnType<typeof setTimeout>>(undefined);
  const active = useSlice(stores.selection, ({ projectId }) => projectId === id);
  const naming = useSlice(stores.shell, ({ newThreadProjectId }) => newThreadProjectId === id);
  // Shown only while Alt is held, and only on the first nine projects: position 9 gets a key cap,
  // position 10 keeps its coloured dot.
  const showNumber = useSlice(stores.shell, ({ altHeld }) => altHeld) && position <= 9;
  // Progress or failure of the project's setup, if there is any. While it runs, the row's actions
  // are left out; when it has failed, its message also becomes the tooltip of the name.
  const setup = useRecord(stores.projects, id, ({ setupEvent }) => setupEvent);
  const color = resolveProjectColor(project);

  /** `clicks` is 0 for a key, and 2 for the click that renames the project. */
  function press({ detail: clicks }: MouseEvent) {
    // The second click of a double click arrives here too, so this cancels the focus that the
    // first one had scheduled.
    clearTimeout(focusing.current);
    if (clicks > 1) return;
    // Wrapped in a function because it runs either directly or from the timer below.
    const focus = () => void report("Project focus failed: ", selection.focusProject(id));
    stores.shell.set({ sidebarOpen: false });
    // A key press can't become a double click, and a project that already has active threads isn't
    // moved by focusing it, so neither has to wait.
    if (clicks === 0 || threadRows(stores.catalog.get().threads, id).active.length > 0) return focus();
    // Its first thread will move the project to the top, away from a second click.
    selection.select({ projectId: id });
    // A single click on an empty project selects it immediately and focuses it 300 ms later. If a
    // second click comes after 200 ms, the timer is cleared first and only the rename begins.
    focusing.current = setTimeout(focus, DOUBLE_CLICK);
  }

  return (
    <div className={classes("sidebar-row project-row", active && "is-active", naming && "has-menu")} style={{ height }}>
      <div className="project-head" style={{ backgroundColor: active ? hexToRgba(color, 0.14) : undefined }}>
        <button
          type="button"
          className="project-fold"
          aria-expanded={open}
          aria-label={`${open ? "Collapse" : "Expand"} ${name}`}
          title={`${open ? "Collapse" : "Expand"} project`}
          onClick={() => stores.projects.patch(id, (ui) => ({ open: !ui.open }))}
        >
          {showNumber ? <KeyCap keys={String(position)} /> : <Dot square color={color} />}
          <ChevronRight className="project-fold-arrow" />
        </button>
        {renaming ? (
          <ProjectNameField
            name={name}
            onCancel={() => setRenaming(false)}
            onSave={async (text) => {
              // Closing the field hangs on the rename itself, so when that fails `renaming` stays
              // true and the typed text isn't lost.
              const saved = projects.rename(id, text).then(() => setRenaming(false));
              await report("Project rename failed: ", saved);
            }}
          />
        ) : (
          <button
            type="button"
            className="sidebar-row-main"
            title={setup?.status === "failed" ? setup.message : "Double-click to rename project"}
            aria-current={active || undefined}
            onClick={press}
            onDoubleClick={() => setRenaming(true)}
          >
            <span className="project-name one-line" title={name}>
              {name}
            </span>
            {setup && (
              <span className={classes("project-setup one-line", setup.status === "failed" && "is-failed")}>
                {setup.message}
              </span>
            )}
            {setup?.status === "running" && <Spinner />}
            {setup?.status === "failed" && <CircleAlert className="project-failed" />}
            {!active && <ProjectCounts projectId={id} />}
          </button>
        )}
        {setup?.status !== "running" && !renaming && <ProjectActions project={project} />}
      </div>
    </div>
  );
});

/**
 * Each slice yields a plain number, which compares equal as long as the count is the same,
 * whatever else changes in the threads. A project that has no entry in the counts reads as 0, and
 * with both at 0 nothing is drawn.
 */
function ProjectCounts({ projectId }: { projectId: string }) {
  const { catalog, threads } = useApp().stores;
  const running = useSlice(threads, (uis) => countThreads(uis, catalog.get())[projectId]?.running ?? 0);
  const finished = useSlice(threads, (uis) => countThreads(uis, catalog.get())[projectId]?.finished ?? 0);
  if (running === 0 && finished === 0) return null;
  return (
    <span className="project-counts" title="Project thread status">
      {running > 0 && <Badge title={pluralize(running, "running thread", "running threads")}>{running} running</Badge>}
      {finished > 0 && (
        <Badge tone="ok" title={pluralize(finished, "newly completed thread", "newly completed threads")}>
          {finished} done
        </Badge>
      )}
    </span>
  );
}

function ProjectActions({ project }: { project: Project }) {
  const { projects, stores, threads } = useApp();
  const { id } = project;
  // Kept in the shell store and not here, so at most one project has its popover open, and code
  // outside this row can open or close it.
  const naming = useSlice(stores.shell, ({ newThreadProjectId }) => newThreadProjectId === id);
  // State and not a ref: storing the element causes another render, so a popover that is wanted
  // from the first render on still gets its anchor.
  const [button, setButton] = useState<HTMLButtonElement | null>(null);
  return (
    <span className="sidebar-row-actions">
      <RowAction
        label="Archive project"
        failure="Archive project failed: "
        className="project-archive"
        run={() => projects.setArchived(project, true)}
      >
        <Archive />
      </RowAction>
      <RowAction
        label="Project settings"
        failure="Project settings open failed: "
        run={() => projects.openSettings(id)}
      >
        <Settings2 />
      </RowAction>
      <IconButton
        ref={setButton}
        size="small"
        label="New Thread"
        aria-label="New thread"
        description="Create a new thread in this project."
        shortcut={`${modifierWord}+N`}
        aria-expanded={naming}
        className="sidebar-add"
        onClick={() => (naming ? stores.shell.set({ newThreadProjectId: null }) : threads.startNew(id))}
      >
        <Plus className="sidebar-add-icon" />
      </IconButton>
      {naming && button && <NewThreadPopover projectId={id} anchor={button} />}
    </span>
  );
}

/**
 * The title is local and starts empty each time the popover is mounted; being open at all is up to
 * `newThreadProjectId`, which `close` resets.
 */
function NewThreadPopover({ projectId, anchor }: { projectId: string; anchor: Element }) {
  const { report, stores, threads } = useApp();
  const [title, setTitle] = useState("");
  const close = () => stores.shell.set({ newThreadProjectId: null });
  return (
    <Popover anchor={anchor} align="end" aria-label="New thread" onClose={close}>
      <form
        className="new-thread"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          stores.shell.set({ sidebarOpen: false });
          // The title goes on as typed, neither trimmed nor checked, so an empty one reaches
          // `threads.create` as well.
          void report("Create thread failed: ", threads.create(projectId, title));
        }}
      >
        <TextField autoFocus placeholder="New thread" aria-label="Thread title" value={title} onChange={setTitle} />
        <Button kind="primary" size="large" type="submit">
          Create
        </Button>
      </form>
    </Popover>
  );
}

/**
 * Enter and loss of focus save, Escape gives up. The caller decides when the field goes away:
 * through `onCancel`, or from within `onSave` once the rename has worked.
 */
function ProjectNameField(props: { name: string; onSave(name: string): Promise<void>; onCancel(): void }) {
  const { name, onSave, onCancel } = props;
  const [text, setText] = useState(name);
  // True from the moment the edit is settled. Enter may be followed by a blur while the rename is
  // still under way, and without this flag the same name would be sent twice. It's a ref so that
  // the second call sees the new value without waiting for a render.
  const done = useRef(false);

  function save() {
    if (done.current) return;
    done.current = true;
    const next = text.trim();
    // An empty or unchanged name counts as giving up: for a project named "Docs", both "   " and "
    // Docs " end here, and nothing is sent.
    if (!next || next === name) return onCancel();
    // After a failure the text is still there to be saved again.
    void onSave(next).then(() => {
      done.current = false;
    });
  }

  return (
    <TextField
      autoFocus
      className="project-rename"
      aria-label="Project name"
      value={text}
      onChange={setText}
      onFocus={(event) => event.target.select()}
      onBlur={save}
      onKeyDown={(event) => {
        if (event.key === "Enter") save();
        if (event.key !== "Escape") return;
        // Set before the field goes, so that a blur on its way out doesn't save what was just
        // given up.
        done.current = true;
        onCancel();
      }}
    />
  );
}
