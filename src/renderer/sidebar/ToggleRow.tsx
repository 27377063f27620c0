/*
 * Draws one button whose wording and `aria-expanded` come from the row's `open`; a click writes
 * the opposite value to a store, by thread id, project id or workspace id depending on `kind`. The
 * component holds no state of its own, so the line changes only when it is given a new row.
 */
import { Button, classes, KeyCap } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import type { SidebarRow } from "./rows.ts";

type Toggle = Extract<SidebarRow, { kind: "subthreads" | "archived-threads" | "archived-projects" }>;

/** A quiet line that shows or hides the rows below it. */
export function ToggleRow({ row }: { row: Toggle }) {
  const { report, stores, threads } = useApp();
  const { kind, count, open } = row;
  // Selecting a boolean keeps other shell changes, such as a new pane width, from rendering this
  // row again. The key hint appears on the selected project's line alone, though each listed
  // project may have such a line.
  const showKey = useSlice(
    stores.shell,
    ({ ctrlHeld }) => ctrlHeld && kind === "archived-threads" && stores.selection.get().projectId === row.projectId,
  );

  function toggle() {
    if (kind === "subthreads") stores.threads.patch(row.thread.id, { showSubthreads: !open });
    else if (kind === "archived-threads") stores.projects.patch(row.projectId, { showArchivedThreads: !open });
    else {
      // Flags are kept per workspace, with "__all__" standing in when none is selected. `set`
      // replaces top-level fields whole, so without the spread the other workspaces' flags would
      // be lost.
      const workspace = stores.selection.get().workspaceId ?? "__all__";
      stores.shell.set(({ showArchivedProjects }) => ({
        showArchivedProjects: { ...showArchivedProjects, [workspace]: !open },
      }));
    }
  }

  const things = {
    subthreads: "running sub-threads",
    "archived-threads": "archived threads",
    "archived-projects": "archived projects",
  }[kind];
  // Only the visible text is shortened: "View archived" still has the tooltip "View archived
  // threads".
  const what = kind === "archived-threads" ? "archived" : things;
  return (
    <div className={classes("sidebar-row toggle-row", `is-${kind}`)} style={{ height: row.height }}>
      <button
        type="button"
        className="sidebar-row-main"
        style={{ paddingInlineStart: kind === "subthreads" ? 24 + row.depth * 14 : undefined }}
        title={`View ${things}`}
        aria-expanded={open}
        onClick={toggle}
      >
        {showKey && (
          <span className="sidebar-key">
            <KeyCap keys="B" />
          </span>
        )}
        <span>
          {open ? `Hide ${what}` : `View ${what}`}
          {kind === "subthreads" && !open && ` (${count})`}
        </span>
        {kind !== "subthreads" && !open && (
          <span className="toggle-count" role="img" aria-label={`${count} ${things}`}>
            {count}
          </span>
        )}
      </button>
      {kind === "archived-threads" && open && (
        <Button
          kind="quiet"
          size="small"
          title="Delete archived threads"
          onClick={() => void report("Delete archived threads failed: ", threads.removeArchived(row.projectId))}
        >
          Delete all
        </Button>
      )}
    </div>
  );
}
