/*
 * Shows one of three things for the selected project: a note while git is being initialized, a
 * button to initialize it, or the current branch with a list to switch from. The project record
 * supplies the repository state and the git store says whether work is running. Choosing a branch
 * goes to the git actions, and the label follows once the record changes.
 */
import { GitBranch } from "lucide-react";
import { useState } from "react";
import { branchLabel } from "../../shared/git.ts";
import { Button, classes, Popover, Spinner, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { BranchList } from "./git/BranchList.tsx";
import "./panes.css";

/** The selected project's branch, which opens the list of all. Where there is no repository, a button makes one. */
export function BranchPicker() {
  const { git, stores } = useApp();
  const projectId = useSlice(stores.selection, (selection) => selection.projectId);
  // Undefined as long as the git state has not been read, which is different from false.
  const insideRepo = useRecord(stores.projects, projectId, (project) => project.git?.state.insideRepo);
  const busy = useSlice(stores.git, (work) => work.busy);
  const turtle = useSlice(stores.settings, ({ current }) => current.useTurtleSpinners);
  // Comes before the repository check, since insideRepo can still be false during the work and the
  // button would show in place of the note.
  if (busy === "init") {
    return (
      <span className="branch-note" role="status" aria-label="Initializing git repository">
        <Spinner turtle={turtle} /> Initializing git...
      </span>
    );
  }
  // Compared with false on purpose: an unread state falls through to the picker, which is then
  // disabled and labelled "Git", and no offer to initialize flashes up.
  if (insideRepo === false) {
    return (
      <Button
        kind="quiet"
        disabled={busy !== null}
        {...tooltip("Initialize Git", "Create a git repository in this project.", undefined, "above")}
        onClick={() => void git.init()}
      >
        <GitBranch />
        Initialize git
      </Button>
    );
  }
  // Another project has other branches: an open list goes with its own.
  return <Picker key={projectId} projectId={projectId} busy={busy !== null} />;
}

function Picker({ projectId, busy }: { projectId: string | null; busy: boolean }) {
  const { git, stores } = useApp();
  const state = useRecord(stores.projects, projectId, (project) => project.git?.state);
  const isNew = useRecord(stores.projects, projectId, (project) => project.gitInitFlash);
  // Serves both as the element the popover is placed at and as the open flag; null means closed.
  const [anchor, setAnchor] = useState<Element | null>(null);
  const branch = state ? branchLabel(state) : "Git";

  // The list closes only when the switch succeeded. After a failure it stays open for another
  // choice.
  async function pick(name: string) {
    if (await git.switchOrCreateBranch(name)) setAnchor(null);
  }

  return (
    <>
      <Button
        kind="quiet"
        className={classes("branch-trigger", isNew && "branch-trigger-reveal")}
        aria-label={`branch: ${branch}`}
        aria-haspopup="dialog"
        aria-expanded={Boolean(anchor)}
        disabled={!state || busy}
        {...tooltip("Switch Branch", "Open the git branch picker for this project.", undefined, "above")}
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        <GitBranch />
        <span className="one-line">{branch}</span>
      </Button>
      {anchor && state && (
        <Popover
          role="dialog"
          aria-label="Branches"
          anchor={anchor}
          side="above"
          className="branch-picker"
          onClose={() => setAnchor(null)}
        >
          <BranchList branches={state.branches} disabled={busy} onPick={(name) => void pick(name)} />
        </Popover>
      )}
    </>
  );
}
