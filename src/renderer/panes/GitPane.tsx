/*
 * Shows the selected project's git snapshot as a vertical flow of cards, with the diff of the
 * selected file after it. The project record holds what belongs to one project, such as snapshot,
 * selection, commit draft, history and diff, while the git store holds what is running now.
 * Buttons call the git actions and do not change the lists themselves; a new snapshot in the
 * record does. Without a repository a placeholder takes the place of the cards, but the header
 * stays.
 */
import { ArrowDown, ArrowUp, Check, GitBranch, RefreshCw, X } from "lucide-react";
import { type ReactNode, useEffect, useMemo } from "react";
import { isConflictFile } from "../../shared/git.ts";
import type { GitSnapshot } from "../../shared/records/index.ts";
import { Badge, Button, EmptyState, IconButton, Spinner, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { BranchPicker } from "./BranchPicker.tsx";
import { CommitBox } from "./git/CommitBox.tsx";
import { CommitList } from "./git/CommitList.tsx";
import { DiffView } from "./git/DiffView.tsx";
import { FileList } from "./git/FileList.tsx";
import "./panes.css";

/** The selected project's repository, in the order in which changes travel: from the remote, and to it. */
export function GitPane() {
  const { stores } = useApp();
  const projectId = useSlice(stores.selection, (selection) => selection.projectId);
  // Undefined until git has been read for the project. That case and a snapshot outside a
  // repository both lead to NoRepository, which tells them apart.
  const snapshot = useRecord(stores.projects, projectId, (project) => project.git);
  return (
    <>
      <GitHeader snapshot={snapshot} hasProject={Boolean(projectId)} />
      {projectId && snapshot?.state.insideRepo ? (
        <Repository key={projectId} projectId={projectId} snapshot={snapshot} />
      ) : (
        <NoRepository />
      )}
    </>
  );
}

/**
 * Refreshing only spins its own button, while busy work disables it. The pop-out button stays
 * usable without a project as long as the window is open, so that it can still be closed.
 */
function GitHeader({ snapshot, hasProject }: { snapshot: GitSnapshot | undefined; hasProject: boolean }) {
  const { git, stores } = useApp();
  const { busy, refreshing } = useSlice(stores.git, (work) => work);
  const popoutOpen = useSlice(stores.shell, ({ gitPopoutOpen }) => gitPopoutOpen);
  // The zeros stand in while there is no snapshot, so the badge stays hidden. With 2 ahead and 0
  // behind it reads "Ahead 2 / Behind 0".
  const { insideRepo, ahead = 0, behind = 0 } = snapshot?.state ?? {};
  return (
    <header className="pane-header">
      <h2>Git</h2>
      {insideRepo && <BranchPicker />}
      {(ahead > 0 || behind > 0) && (
        <Badge>
          Ahead {ahead} / Behind {behind}
        </Badge>
      )}
      <span className="pane-space" />
      <IconButton
        size="small"
        label="Refresh"
        description="Read branch, files and commits anew."
        busy={refreshing}
        disabled={!hasProject || busy !== null}
        onClick={() => void git.refreshNow()}
      >
        <RefreshCw />
      </IconButton>
      <Button size="small" kind="quiet" disabled={!hasProject && !popoutOpen} onClick={() => void git.togglePopout()}>
        {popoutOpen ? "Close Pop-out" : "Pop Out"}
      </Button>
      <IconButton size="small" label="Close" onClick={() => stores.shell.set({ rightPane: "none" })}>
        <X />
      </IconButton>
    </header>
  );
}

/**
 * The order of the checks matters: no project first, then a project whose git state is still
 * unread, and only then the offer to initialize. Otherwise a repository that is merely slow to
 * read would be called none.
 */
function NoRepository() {
  const { git, stores } = useApp();
  const busy = useSlice(stores.git, (work) => work.busy);
  const projectId = useSlice(stores.selection, (selection) => selection.projectId);
  // Asks whether a snapshot exists, not what it says; a snapshot outside a repository counts as
  // known.
  const known = useRecord(stores.projects, projectId, (project) => Boolean(project.git));
  if (!projectId) return <EmptyState icon={<GitBranch />} title="Select a project to view git state." />;
  if (!known) return <EmptyState icon={<Spinner />} title="Reading git state..." />;
  return (
    <EmptyState
      icon={<GitBranch />}
      title="This project is not a git repository."
      action={
        <Button kind="primary" busy={busy === "init"} disabled={busy !== null} onClick={() => void git.init()}>
          Initialize git
        </Button>
      }
    >
      With one, you see what agents change, and can take it back.
    </EmptyState>
  );
}

/**
 * Keyed by project in GitPane, so another project gets fresh components. It is rendered only with
 * a snapshot inside a repository, which is why the state is read here without fallbacks.
 */
function Repository({ projectId, snapshot }: { projectId: string; snapshot: GitSnapshot }) {
  const { git, stores } = useApp();
  // Sync is disabled only if ahead, behind and the outgoing list are all empty. One outgoing
  // commit with ahead 0 and behind 0 still enables it.
  const { state, incomingCommits, outgoingCommits } = snapshot;
  const { busy, writingMessage } = useSlice(stores.git, (work) => work);
  const turtle = useSlice(stores.settings, ({ current }) => current.useTurtleSpinners);
  const selected = useRecord(stores.projects, projectId, (project) => project.selectedGitFile);
  // The draft is kept in the project's record, so it outlasts the remount when another project is
  // selected.
  const message = useRecord(stores.projects, projectId, (project) => project.commitMessage);
  // Recomputed only for a new state object, so a state must be replaced and not changed in place.
  // Take three files, one staged, one untracked and one staged and then edited: this list has 2
  // and the next has 2, as the last file is in both.
  const staged = useMemo(() => state.files.filter((file) => file.staged), [state]);
  const unstaged = useMemo(() => state.files.filter((file) => file.unstaged || file.untracked), [state]);
  // Only the count is needed, for the title and the resolve button. One conflict among three
  // unstaged files gives "Unstaged / Untracked (3) | Conflicts 1".
  const conflicts = useMemo(() => state.files.filter(isConflictFile).length, [state]);
  // One lock for all git work. The buttons made by action also compare busy with their own name,
  // so only the one whose work is running shows a spinner.
  const locked = busy !== null;
  // Bound to the project that is rendered here. It ignores the lock, so files can be looked at
  // while work runs.
  const select = (path: string) => git.selectFile(projectId, path);

  /** A button that starts git work. */
  const action = (label: string, run: () => Promise<void>, options: { name?: string; disabled?: boolean } = {}) => (
    <Button size="small" disabled={locked || options.disabled} onClick={() => void run()}>
      {busy && busy === options.name && <Spinner turtle={turtle} />}
      {label}
    </Button>
  );

  // Both file cards give way to a single line when there are no changed files, and the commit box
  // goes with them. The box can commit only with something staged, and it shows a message being
  // written only while a commit is the running work.
  return (
    <>
      <div className="git-flow">
        <Card
          title={`Origin Commits (${incomingCommits.length})`}
          actions={action("Fetch", git.fetch, { name: "fetch" })}
        >
          <CommitList commits={incomingCommits} none="No origin-only commits." />
        </Card>
        <ArrowDown className="git-flow-arrow" />
        <SharedHistory projectId={projectId} />
        <ArrowUp className="git-flow-arrow" />
        <Card
          title={`Local Commits (${outgoingCommits.length})`}
          actions={action("Sync", git.sync, {
            name: "sync",
            disabled: state.ahead === 0 && state.behind === 0 && outgoingCommits.length === 0,
          })}
        >
          <CommitList commits={outgoingCommits} none="No local commits to push." />
        </Card>
        <ArrowUp className="git-flow-arrow" />
        {state.files.length === 0 ? (
          <p className="git-clean">
            <Check /> Working tree clean.
          </p>
        ) : (
          <>
            <Card
              title={`Staged (${staged.length})`}
              actions={staged.length > 0 && action("Unstage All", () => git.unstage(), { name: "unstage-all" })}
            >
              {staged.length > 0 ? (
                <FileList
                  files={staged}
                  side="index"
                  selected={selected}
                  onSelect={select}
                  action={{ label: "Unstage", disabled: locked, onPress: (path) => void git.unstage(path) }}
                />
              ) : (
                <Nothing>No staged files.</Nothing>
              )}
              <CommitBox
                message={message}
                onChange={(commitMessage) => stores.projects.patch(projectId, { commitMessage })}
                onCommit={() => void git.commit()}
                disabled={locked || state.stagedCount === 0}
                locked={locked}
                writing={busy === "commit" && writingMessage}
                turtle={turtle}
              />
            </Card>
            <ArrowUp className="git-flow-arrow" />
            <Card
              title={`Unstaged / Untracked (${unstaged.length})${conflicts > 0 ? ` | Conflicts ${conflicts}` : ""}`}
              actions={
                unstaged.length > 0 && (
                  <>
                    <Button
                      size="small"
                      kind="quiet"
                      className="git-discard"
                      disabled={locked}
                      {...tooltip("Discard all unstaged changes")}
                      onClick={() => void git.discardUnstaged()}
                    >
                      Discard All
                    </Button>
                    {action("Stage All", () => git.stage(), { name: "stage-all" })}
                  </>
                )
              }
            >
              {conflicts > 0 && (
                <div className="git-conflicts">
                  <Button
                    kind="primary"
                    disabled={locked}
                    {...tooltip("Open a dedicated AI thread for conflict resolution")}
                    onClick={() => void git.resolveConflicts()}
                  >
                    Resolve Conflicts (AI)
                  </Button>
                </div>
              )}
              {unstaged.length > 0 ? (
                <FileList
                  files={unstaged}
                  side="workTree"
                  selected={selected}
                  onSelect={select}
                  action={{ label: "Stage", disabled: locked, onPress: (path) => void git.stage(path) }}
                />
              ) : (
                <Nothing>No unstaged files.</Nothing>
              )}
            </Card>
          </>
        )}
      </div>
      {selected && <SelectedDiff projectId={projectId} snapshot={snapshot} path={selected} />}
    </>
  );
}

/**
 * The actions may be false when a card has nothing to act on, and React then renders nothing in
 * their place.
 */
function Card({ title, actions, children }: { title: string; actions?: ReactNode; children: ReactNode }) {
  return (
    <section className="git-card">
      <header>
        <h3>{title}</h3>
        {actions}
      </header>
      {children}
    </section>
  );
}

const Nothing = ({ children }: { children: ReactNode }) => <p className="git-note">{children}</p>;

/** The commits that both sides have, on demand. */
function SharedHistory({ projectId }: { projectId: string }) {
  // Whether the history is open, its commits and its loading flag all come from the project's
  // record, so they survive a remount. The three bodies exclude each other: the loading note hides
  // any commits already held, and the empty note waits until loading has ended.
  const { git, stores } = useApp();
  const { commits, open, loading } = useRecord(stores.projects, projectId, (project) => project.history);
  return (
    <div className="git-history">
      <Button size="small" kind="quiet" busy={loading} aria-expanded={open} onClick={() => void git.toggleHistory()}>
        {open ? "Hide Synced History" : "View Synced History"}
      </Button>
      {open && loading && <Nothing>Loading synced commits...</Nothing>}
      {open && !loading && commits.length === 0 && (
        <Nothing>No shared commit history found for this branch/upstream pair.</Nothing>
      )}
      {open && !loading && commits.length > 0 && (
        <ol>
          {commits.map(({ hash, date, summary, refs }) => (
            <li key={hash}>
              <span className="git-history-when">
                <code>{hash}</code>
                {date}
                {refs && <Badge>{refs}</Badge>}
              </span>
              {summary}
            </li>
          ))}
        </ol>
      )}
    </div>
  );
}

/** Read whenever another file is selected and whenever git has been read anew. */
function SelectedDiff({ projectId, snapshot, path }: { projectId: string; snapshot: GitSnapshot; path: string }) {
  // loadDiff is given only the project, so the path is among the effect's dependencies just to
  // start a new read when the selection changes. The void keeps its promise from being taken for a
  // cleanup function.
  const { git, stores } = useApp();
  const diff = useRecord(stores.projects, projectId, (project) => project.diff);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new snapshot means that files may have changed
  useEffect(() => void git.loadDiff(projectId), [git, projectId, path, snapshot]);
  // Undefined once the selected file is no longer among the changes, for instance after its
  // commit. The diff view is still rendered then, without a file.
  const file = snapshot.state.files.find((one) => one.path === path);
  // The record may still hold the diff of the file selected before. With a.ts stored and b.ts
  // selected, text and error stay undefined until the new read arrives.
  const current = diff?.path === path ? diff : undefined;
  return <DiffView file={file} text={current?.text} error={current?.error} />;
}
