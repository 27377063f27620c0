/*
 * Draws one line for a child of a thread's run, with its title, status and last error. A click
 * opens the child's own thread, and while it is running a button can stop it. Both need
 * `childThreadId`, so without one the row is disabled and has no stop button.
 */
import { CircleStop } from "lucide-react";
import { memo } from "react";
import type { OrchestrationChild } from "../../shared/records/index.ts";
import { classes } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import { RowAction } from "./RowAction.tsx";

interface SubthreadRowProps {
  child: OrchestrationChild;
  /**
   * Each level indents by 14 pixels after the first 24, so depth 2 starts at 52.
   */
  depth: number;
  projectId: string;
  height: number;
}

/** A sub-thread at work, listed below the thread that started it. */
export const SubthreadRow = memo(function SubthreadRow({ child, depth, projectId, height }: SubthreadRowProps) {
  const { selection, stores, threads } = useApp();
  const { childThreadId, status, lastError, title } = child;
  // With no thread selected this must be false, even for a child that has no thread id yet: two
  // missing ids aren't a match.
  const active = useSlice(stores.selection, ({ threadId }) => Boolean(threadId) && threadId === childThreadId);
  return (
    <div className={classes("sidebar-row subthread-row", active && "is-active")} style={{ height }}>
      <button
        type="button"
        className="sidebar-row-main"
        style={{ paddingInlineStart: 24 + depth * 14 }}
        disabled={!childThreadId}
        title={childThreadId && "Open sub-thread"}
        onClick={() => selection.openThread(projectId, childThreadId!)}
      >
        <span className="subthread-line">
          <span className="thread-name one-line">-&gt; {title}</span>
          <span className="subthread-status">{status}</span>
        </span>
        {lastError && (
          <span className="subthread-error one-line" title={lastError}>
            {lastError}
          </span>
        )}
      </button>
      {childThreadId && status === "running" && (
        <span className="sidebar-row-actions">
          <RowAction
            label="Stop sub-thread"
            failure="Stop sub-thread failed: "
            run={() => threads.stopSubthread(childThreadId)}
          >
            <CircleStop />
          </RowAction>
        </span>
      )}
    </div>
  );
});
