/*
 * Shows the git state of the selected project in the header and passes clicks on to the pane and
 * git controllers. What it draws comes from three stores: the selection names the project, the
 * project's record holds its branch and line counts, and the git store tells what work is under
 * way. Outside a repository the first button remains, labelled "Git", and the push button is left
 * out.
 */
import { GitBranch } from "lucide-react";
import { branchLabel } from "../../shared/git.ts";
import { Button, classes, LineCounts, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";

/** The selected project's branch and changed lines, which open the git pane, and one button that pushes all of it. */
export function GitSummary() {
  const { git, panes, stores } = useApp();
  const projectId = useSlice(stores.selection, (selection) => selection.projectId);
  const state = useRecord(stores.projects, projectId, (project) => project.git?.state);
  const open = useSlice(stores.shell, ({ rightPane }) => rightPane === "git");
  // Work of whatever kind disables the push button, but the spinner and the changed label depend
  // on `progress`, so work without a progress text merely greys it out.
  const busy = useSlice(stores.git, (work) => work.busy !== null);
  const progress = useSlice(stores.git, (work) => work.progress);
  // One changed side is enough: 0 added and 3 removed lines are shown, 0 and 0 are not. Undefined
  // until the git state is there.
  const changed = state?.insideRepo && (state.addedLines > 0 || state.removedLines > 0);
  return (
    <span className="git-summary">
      <button
        type="button"
        className={classes("git-summary-state", open && "is-active")}
        aria-label={open ? "Close git panel" : "Open git panel"}
        aria-pressed={open}
        disabled={!projectId}
        {...tooltip("Git Panel", `${open ? "Close" : "Open"} the git panel on the right sidebar.`)}
        onClick={() => panes.toggleGit()}
      >
        <GitBranch />
        <span className="git-summary-branch one-line">{state?.insideRepo ? branchLabel(state) : "Git"}</span>
        {changed && <LineCounts added={state.addedLines} removed={state.removedLines} />}
      </button>
      {state?.insideRepo && (
        <Button
          kind="quiet"
          size="small"
          busy={progress !== null}
          disabled={busy}
          aria-label={progress ? `Push changes (${progress})` : "Fetch, pull, commit, and push changes"}
          {...tooltip("Push", "Fetch and pull latest changes, then stage, commit, and push.")}
          onClick={() => void git.pushAll()}
        >
          {progress ?? "Push"}
        </Button>
      )}
    </span>
  );
}
