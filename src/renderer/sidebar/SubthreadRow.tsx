import { CircleStop, CornerDownRight } from "lucide-react";
import { memo } from "react";
import type { OrchestrationChild } from "../../shared/records/index.ts";
import { classes, IconButton } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";

interface SubthreadRowProps {
  child: OrchestrationChild;
  depth: number;
  projectId: string;
  height: number;
}

/** A sub-thread at work, listed below the thread that started it. */
export const SubthreadRow = memo(function SubthreadRow({ child, depth, projectId, height }: SubthreadRowProps) {
  const { report, selection, stores, threads } = useApp();
  const { childThreadId, status, lastError, title } = child;
  const active = useSlice(stores.selection, ({ threadId }) => Boolean(threadId) && threadId === childThreadId);
  return (
    <div className={classes("sidebar-row subthread-row", active && "is-active")} style={{ height }}>
      <button
        type="button"
        className="sidebar-row-main"
        style={{ paddingInlineStart: 24 + depth * 14 }}
        disabled={!childThreadId}
        title={lastError}
        onClick={() => selection.openThread(projectId, childThreadId!)}
      >
        <CornerDownRight />
        <span className="thread-name">{title}</span>
        <span className={classes("subthread-status", lastError && "is-failed")}>{status}</span>
      </button>
      {childThreadId && status === "running" && (
        <span className="sidebar-row-actions">
          <IconButton
            size="small"
            label="Stop sub-thread"
            onClick={() => void report("Stop sub-thread failed: ", threads.stopSubthread(childThreadId))}
          >
            <CircleStop />
          </IconButton>
        </span>
      )}
    </div>
  );
});
