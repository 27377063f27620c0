/*
 * Lets the user find a branch by typing, or name a new one in the same field. The text narrows the
 * rows, while an index moved by the arrow keys marks the active one. Enter, a click on a row and
 * the footer button all end in onPick with a name, and the caller decides whether that means
 * switching or creating. An index of -1 stands for the typed text itself.
 */
import { Search } from "lucide-react";
import { type KeyboardEvent, useMemo, useState } from "react";
import { branchRowHeight, branchRowOverscan } from "../../../shared/defaults.ts";
import type { GitBranch } from "../../../shared/records/index.ts";
import { Badge, Button, classes, TextField, VirtualList } from "../../../ui/index.ts";
import "./git.css";

interface BranchListProps {
  branches: GitBranch[];
  /** Git is at work. */
  disabled: boolean;
  /** Switches to the branch of this name, or creates it. */
  onPick(name: string): void;
}

/** A search field that also names a new branch, over the branches that match it. */
export function BranchList({ branches, disabled, onPick }: BranchListProps) {
  const [search, setSearch] = useState("");
  const [active, setActive] = useState(-1);
  // Spaces around the text don't count: " main " finds and picks the same as "main".
  const name = search.trim();
  // Matches anywhere in the name, whatever the case. With no text the full list is passed on as it
  // is.
  const matches = useMemo(() => {
    const wanted = name.toLowerCase();
    return wanted ? branches.filter((branch) => branch.name.toLowerCase().includes(wanted)) : branches;
  }, [branches, name]);
  // Unlike the matches, this is case-sensitive. With a branch "main", typing "MAIN" still lists
  // it, but the footer offers to create "MAIN".
  const exact = branches.find((branch) => branch.name === name);

  function press(event: KeyboardEvent) {
    // While an input method is composing, Enter and the arrows belong to its candidate list and
    // must not pick or move here.
    if (event.nativeEvent.isComposing) return;
    // Keys other than these two give undefined and fall through to the Enter check.
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (step) {
      // Keeps the arrows from moving the text cursor in the field. With three matches the index
      // runs from -1 to 2; with none it stays at -1.
      event.preventDefault();
      // One step before the first row the text itself counts again.
      setActive(Math.max(-1, Math.min(active + step, matches.length - 1)));
    } else if (event.key === "Enter") {
      event.preventDefault();
      // An index of -1, or one past a list that has since shrunk, finds no row, so the typed name
      // is used.
      onPick(matches[active]?.name ?? name);
    }
  }

  return (
    <div className="branch-list">
      <TextField
        autoFocus
        icon={<Search />}
        placeholder="Search branches or type a new one"
        aria-label="Branch"
        value={search}
        disabled={disabled}
        onChange={(text) => {
          setSearch(text);
          // The old index would point at some other branch among the new matches.
          setActive(-1);
        }}
        onKeyDown={press}
      />
      {matches.length === 0 ? (
        <p className="branch-list-none">No matching branches.</p>
      ) : (
        // A new search begins at the top.
        <div key={name} className="branch-list-rows" style={{ "--rows": matches.length } as object}>
          <VirtualList
            count={matches.length}
            rowHeight={branchRowHeight}
            overscan={branchRowOverscan}
            activeIndex={active}
            renderRow={(index) => (
              <BranchRow
                key={matches[index]!.name}
                branch={matches[index]!}
                active={index === active}
                disabled={disabled}
                onPick={onPick}
              />
            )}
          />
        </div>
      )}
      <footer>
        {exact || (name && !/\s/.test(name)) ? (
          <Button
            kind="quiet"
            className="branch-list-pick"
            disabled={disabled || exact?.isCurrent}
            onClick={() => onPick(name)}
          >
            {exact
              ? exact.isCurrent
                ? "Already on this branch"
                : `Switch to ${name}`
              : `Create and switch to ${name}`}
          </Button>
        ) : (
          <p>Type a branch name to switch or create.</p>
        )}
      </footer>
    </div>
  );
}

interface BranchRowProps {
  branch: GitBranch;
  active: boolean;
  disabled: boolean;
  onPick(name: string): void;
}

function BranchRow({ branch, active, disabled, onPick }: BranchRowProps) {
  const { name, isCurrent, isLocal, isOnOrigin } = branch;
  // Rows stay out of the tab order, since the search field moves the active row by keyboard. The
  // origin badge shows just for branches without a local copy.
  return (
    <button
      type="button"
      tabIndex={-1}
      disabled={disabled}
      aria-current={isCurrent || undefined}
      className={classes("branch-row", active && "is-active")}
      onClick={() => onPick(name)}
    >
      <span className="one-line" title={name}>
        {name}
      </span>
      {isLocal && <Badge>local</Badge>}
      {isOnOrigin && !isLocal && <Badge title="Exists on origin only">origin</Badge>}
      {isCurrent && <Badge tone="accent">current</Badge>}
    </button>
  );
}
