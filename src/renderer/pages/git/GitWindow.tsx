/*
 * Lays out one repository in a window of its own: actions, branch, changed files and commit box on
 * one side, the diff on the other. The window keeps no git state itself. It renders the store of
 * the work object, writes only the typed branch and commit message into it, and leaves the rest to
 * the work's methods, whose results return through the same store. While one piece of work runs,
 * the buttons that would start another are locked.
 */
import { RefreshCw } from "lucide-react";
import { type ReactNode, useEffect, useState } from "react";
import { formatGitStatus, unquotePath } from "../../../shared/git.ts";
import type { GitBranch, GitState, Theme } from "../../../shared/records/index.ts";
import { Button, Spinner, TextField } from "../../../ui/index.ts";
import { desktopAPI } from "../../api.ts";
import { CommitBox } from "../../panes/git/CommitBox.tsx";
import { DiffView } from "../../panes/git/DiffView.tsx";
import { FileList } from "../../panes/git/FileList.tsx";
import { useSlice } from "../../state/store.ts";
import { PageHeader } from "../PageHeader.tsx";
import type { RepositoryWork } from "./repository.ts";
import "./git-window.css";

/** One project's changes beside their diff, with what it takes to commit them. */
export function GitWindow({ work, theme }: { work: RepositoryWork; theme: Theme }) {
  // Takes the whole view, so the window renders again on any change in the store, each typed
  // letter included.
  const { projectName, state, selected, diff, busy, branch, message, writingMessage, outcome } = useSlice(
    work.store,
    (view) => view,
  );
  const turtle = useTurtleSpinner();
  // Any running work locks the buttons, whereas the sync spinner looks for its own name in busy.
  // Choosing a file is not locked, so diffs can be read meanwhile.
  const locked = busy !== null;
  // Undefined when nothing is selected, or when the selected path has left the list, as after a
  // commit.
  const file = state?.files.find(({ path }) => path === selected);
  // A diff belongs to the path it was read for. If a.ts is still in the store when b.ts is
  // selected, nothing is passed on until the diff of b.ts arrives, so no text appears under the
  // wrong title.
  const shown = diff?.path === selected ? diff : undefined;

  // A failed outcome shows as an alert under the repository buttons, whichever work it came from,
  // and a good one as a status in the commit box. Sync appears only with commits ahead or behind,
  // and committing needs at least one staged file.
  return (
    <>
      <PageHeader title={`Vantorel - Git (${projectName})`} theme={theme} />
      <main className="git-window">
        <aside>
          <Section title="Repository">
            <p className="git-window-status">{state ? formatGitStatus(state, projectName) : "Loading git state..."}</p>
            <div className="git-window-actions">
              <Button disabled={locked} onClick={() => void work.refresh()}>
                <RefreshCw />
                Refresh
              </Button>
              {state?.insideRepo && (
                <>
                  {(state.ahead > 0 || state.behind > 0) && (
                    <Button disabled={locked} onClick={() => void work.sync()}>
                      {busy === "sync" && <Spinner turtle={turtle} />}
                      {busy === "sync" ? "Syncing..." : "Sync"}
                    </Button>
                  )}
                  <Button disabled={locked} onClick={() => void work.stage()}>
                    Stage All
                  </Button>
                </>
              )}
            </div>
            {outcome?.failed && (
              <p className="git-window-outcome is-bad" role="alert">
                {outcome.text}
              </p>
            )}
          </Section>
          <Section title="Branch">
            <BranchField branch={branch} branches={state?.branches ?? []} work={work} locked={locked} />
          </Section>
          <Section title="Changed Files" className="git-window-files">
            {state && <ChangedFiles state={state} selected={selected} work={work} locked={locked} />}
          </Section>
          <Section title="Commit">
            <CommitBox
              message={message}
              placeholder="Commit message (optional: auto-generate if empty)"
              disabled={locked || !state?.stagedCount}
              locked={locked}
              writing={writingMessage}
              turtle={turtle}
              onChange={(text) => work.store.set({ message: text })}
              onCommit={() => void work.commit()}
            >
              {outcome && !outcome.failed && (
                <p className="git-window-outcome" role="status">
                  {outcome.text}
                </p>
              )}
            </CommitBox>
          </Section>
        </aside>
        <DiffView file={file} title={diffTitle(state, selected)} text={shown?.text} error={shown?.error} />
      </main>
    </>
  );
}

function Section({ title, className, children }: { title: string; className?: string; children: ReactNode }) {
  return (
    <section className={className}>
      <h2>{title}</h2>
      {children}
    </section>
  );
}

/**
 * Unquotes the path for display alone; selection and lookups keep the form that the git state
 * uses. Before any state is read the title is just "Diff".
 */
function diffTitle(state: GitState | null, path: string): string {
  if (!state) return "Diff";
  return path ? `Diff - ${unquotePath(path)}` : "Diff (working tree)";
}

/**
 * The lock is worked out once in GitWindow and handed down, so the parts cannot disagree about it.
 */
interface PartProps {
  work: RepositoryWork;
  locked: boolean;
}

/**
 * The list only suggests: a name that is not in it is submitted in the same way. The method takes
 * no argument because the typed name is already in the store. Enter submits through the submit
 * button, so disabling that button holds back the key as well.
 */
function BranchField({ branch, branches, work, locked }: PartProps & { branch: string; branches: GitBranch[] }) {
  return (
    <form
      className="git-window-branch"
      onSubmit={(event) => {
        // Without this the browser would submit the form itself and load the page anew, losing
        // what the store holds.
        event.preventDefault();
        void work.switchOrCreateBranch();
      }}
    >
      <TextField
        aria-label="Branch"
        placeholder="Search or type branch"
        list="branches"
        value={branch}
        onChange={(text) => work.store.set({ branch: text })}
      />
      <datalist id="branches">
        {branches.map(({ name }) => (
          <option key={name} value={name} />
        ))}
      </datalist>
      <Button type="submit" disabled={locked}>
        Switch/Create
      </Button>
    </form>
  );
}

/**
 * The two lists can overlap. A file staged and then edited again is in both, once with its index
 * side and once with its work tree side, so the two counts may add up to more than the number of
 * files.
 */
function ChangedFiles({ state, selected, work, locked }: PartProps & { state: GitState; selected: string }) {
  const staged = state.files.filter((file) => file.staged);
  const rest = state.files.filter((file) => file.unstaged || file.untracked);
  if (state.files.length === 0) return <p className="git-note">Working tree clean.</p>;
  const select = (path: string) => work.select(path);
  return (
    <>
      {staged.length > 0 && (
        <>
          <h3>Staged ({staged.length})</h3>
          <FileList
            files={staged}
            side="index"
            selected={selected}
            onSelect={select}
            action={{ label: "Unstage", disabled: locked, onPress: (path) => void work.unstage(path) }}
          />
        </>
      )}
      {rest.length > 0 && (
        <>
          <h3>Unstaged / Untracked ({rest.length})</h3>
          <FileList
            files={rest}
            side="workTree"
            selected={selected}
            onSelect={select}
            action={{ label: "Stage", disabled: locked, onPress: (path) => void work.stage(path) }}
          />
        </>
      )}
    </>
  );
}

/**
 * Starts with the plain spinner and keeps it if the settings cannot be read. The first read and
 * later changes go through the same function, and the returned unsubscribe ends the listening on
 * unmount.
 */
function useTurtleSpinner(): boolean {
  const [turtle, setTurtle] = useState(false);
  useEffect(() => {
    const follow = (settings: { useTurtleSpinners: boolean }) => setTurtle(settings.useTurtleSpinners);
    desktopAPI.settings.get().then(follow, () => {});
    return desktopAPI.settings.onChanged(follow);
  }, []);
  return turtle;
}
