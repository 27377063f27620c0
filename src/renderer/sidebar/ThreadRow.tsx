/*
 * Draws a thread's line in the sidebar, with its title, optional summary, hover actions, status
 * and context menu. The thread record gives the title, colour, pin and archive state, while what
 * changes during a run is read by id from the threads store. That reading is mostly done in
 * `ThreadStatus`, a component of its own, so a run that starts or ends needn't render the whole
 * row. The open menu is local state, held as the point where it was asked for.
 */
import { Archive, ArchiveRestore, Pencil, Pin, Trash2 } from "lucide-react";
import { memo, useState } from "react";
import { hexToRgbaOrEmpty } from "../../shared/colors.ts";
import type { Thread } from "../../shared/records/index.ts";
import { Badge, classes, contextMenuPoint, IconButton, KeyCap, type Point, Spinner } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { Age } from "./Age.tsx";
import { RowAction } from "./RowAction.tsx";
import { ThreadMenu } from "./ThreadMenu.tsx";

interface ThreadRowProps {
  thread: Thread;
  /** The line below the title. */
  summary: string | undefined;
  /**
   * Sets the indent, 24 pixels plus 14 for each level: depth 0 starts at 24, depth 1 at 38.
   */
  depth: number;
  /** Its number among the project's rows, for the shortcuts. */
  position: number;
  height: number;
}

export const ThreadRow = memo(function ThreadRow(props: ThreadRowProps) {
  const { selection, stores } = useApp();
  const { thread, summary, depth, position, height } = props;
  const { id, projectId, title, color, archivedAt } = thread;
  const [menu, setMenu] = useState<Point | null>(null);
  const active = useSlice(stores.selection, ({ threadId }) => threadId === id);
  // Numbers count within a project, so only the selected project's rows can show them; otherwise
  // the same number would appear under several projects. They end at 9.
  const numbered = useSlice(stores.selection, (selected) => selected.projectId === projectId) && position <= 9;
  // Threads show their numbers while Ctrl is held, projects theirs while Alt is.
  const showNumber = useSlice(stores.shell, ({ ctrlHeld }) => ctrlHeld) && numbered;
  // Adds the class that plays the highlight of a finished thread. When the animation named
  // "thread-finished" ends, the row clears the flag in the store, so that a later render doesn't
  // keep the class. The name is checked because animation events from elements inside the row,
  // such as a spinner, bubble up to the same handler.
  const flash = useRecord(stores.threads, id, (ui) => ui.completionFlash);

  function open() {
    // In narrow windows this closes the drawer to show the thread. For an archived thread the
    // drawer stays as it is.
    if (!archivedAt) stores.shell.set({ sidebarOpen: false });
    selection.openThread(projectId, id);
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the menu key works on the button inside
    <div
      className={classes(
        "sidebar-row thread-row",
        active && "is-active",
        archivedAt && "is-archived",
        flash && "is-flashing",
        menu && "has-menu",
      )}
      style={{
        height,
        backgroundColor: hexToRgbaOrEmpty(color, active ? 0.2 : 0.1) || undefined,
        boxShadow: color && `inset 0 0 0 1px ${hexToRgbaOrEmpty(color, active ? 0.35 : 0.22)}`,
      }}
      onContextMenu={(event) => setMenu(contextMenuPoint(event))}
      onAnimationEnd={(event) =>
        event.animationName === "thread-finished" && stores.threads.patch(id, { completionFlash: false })
      }
    >
      <button
        type="button"
        className="sidebar-row-main"
        style={{ paddingInlineStart: 24 + depth * 14 }}
        title={title}
        aria-current={active || undefined}
        onClick={open}
      >
        {showNumber && (
          <span className="sidebar-key">
            <KeyCap keys={String(position)} />
          </span>
        )}
        <span className="thread-title">
          {thread.pinnedAt && <Pin className="thread-pin" aria-label="Pinned thread" />}
          <span className="thread-name one-line">{title}</span>
        </span>
        {summary && <span className="thread-summary one-line">{summary}</span>}
      </button>
      <ThreadActions thread={thread} />
      <ThreadStatus thread={thread} />
      {menu && <ThreadMenu thread={thread} anchor={menu} onClose={() => setMenu(null)} />}
    </div>
  );
});

/**
 * An archived thread can be restored or deleted from here, an active one only archived; deleting
 * an active thread is left to the context menu. Renaming goes through the dialog store, as it does
 * in that menu.
 */
function ThreadActions({ thread }: { thread: Thread }) {
  const { stores, threads } = useApp();
  const rename = () => stores.dialog.set({ open: { kind: "renameThread", threadId: thread.id } });
  return (
    <span className="sidebar-row-actions">
      <IconButton size="small" label="Rename thread" onClick={rename}>
        <Pencil />
      </IconButton>
      {thread.archivedAt ? (
        <>
          <RowAction
            label="Restore thread"
            failure="Restore thread failed: "
            run={() => threads.setArchived(thread, false)}
          >
            <ArchiveRestore />
          </RowAction>
          <RowAction label="Delete thread" failure="Delete thread failed: " run={() => threads.remove(thread)}>
            <Trash2 />
          </RowAction>
        </>
      ) : (
        <RowAction
          label={thread.pinnedAt ? "Unpin thread before archiving" : "Archive thread"}
          failure="Archive thread failed: "
          run={() => threads.setArchived(thread, true)}
        >
          <Archive />
        </RowAction>
      )}
    </span>
  );
}

/**
 * Shows one thing at a time, the most pressing first: a wait for the user, then a run, then the
 * age. A thread that is running and also waiting therefore shows the badge and not the spinner.
 * The hooks all stand before the first return, because React needs the same ones in the same order
 * at each render.
 */
function ThreadStatus({ thread: { id, updatedAt } }: { thread: Thread }) {
  const { stores } = useApp();
  const running = useRecord(stores.threads, id, (ui) => ui.runStatus === "running");
  const waiting = useRecord(stores.threads, id, (ui) => ui.awaitingInput);
  // Adds the number to the badge only if there is one: two questions give "Needs input (2)", none
  // gives just "Needs input".
  const questions = useRecord(stores.threads, id, (ui) => ui.questions.length);
  const finished = useRecord(stores.threads, id, (ui) => ui.finished);
  const turtle = useSlice(stores.settings, ({ current }) => current.useTurtleSpinners);
  if (waiting) {
    return (
      <span className="thread-status">
        <Badge tone="warn" title="Model is waiting for your input">
          Needs input{questions > 0 && ` (${questions})`}
        </Badge>
      </span>
    );
  }
  if (running) {
    return (
      <span className="thread-status" role="img" title="Agent running" aria-label="Agent running">
        <Spinner turtle={turtle} />
      </span>
    );
  }
  // At rest, the time since the last update. `finished` only changes its style, to mark a
  // completed run.
  return (
    <span className={classes("thread-status thread-age", finished && "is-finished")}>
      <Age time={updatedAt} />
    </span>
  );
}
