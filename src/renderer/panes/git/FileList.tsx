/*
 * Lists changed files in a virtual list, each row with a state letter, a path and, if the caller
 * wants one, an action button. The same list serves the staged and the unstaged side: side tells
 * stateOf which of a file's two status letters to read. The component keeps no state, so selection
 * and actions go back to the caller by path.
 */
import { isConflictFile, unquotePath } from "../../../shared/git.ts";
import type { GitFileStatus } from "../../../shared/records/index.ts";
import { Button, classes, VirtualList } from "../../../ui/index.ts";
import { PathLabel } from "./PathLabel.tsx";
import "./git.css";

/**
 * Pixels. The virtual list places rows by this number, so a row's real height has to agree with
 * it.
 */
const ROW_HEIGHT = 28;

interface FileListProps {
  files: GitFileStatus[];
  /** Whose change the letters tell: of what will be committed, or of what is there besides. */
  side: "index" | "workTree";
  /**
   * Compared with the raw path, so it must be in git's printed form, not the unquoted one.
   */
  selected: string | null;
  onSelect(path: string): void;
  /** A button on every row. */
  action?: { label: string; onPress(path: string): void; disabled?: boolean };
}

/** Changed files, a row each. Paths go in and out as git prints them; people see the real names. */
export function FileList({ files, side, selected, onSelect, action }: FileListProps) {
  return (
    <div className="git-files" style={{ "--rows": files.length } as object}>
      <VirtualList
        count={files.length}
        rowHeight={ROW_HEIGHT}
        renderRow={(index) => {
          const file = files[index]!;
          // Serves as key, selection and argument to the callbacks in its raw form. Only the
          // labels unquote it.
          const { path } = file;
          const state = stateOf(file, side);
          return (
            <div key={path} className={classes("git-file", path === selected && "is-selected")}>
              <button
                type="button"
                className="git-file-select"
                aria-current={path === selected || undefined}
                onClick={() => onSelect(path)}
              >
                <span className={`git-file-state is-${state.tone}`} title={state.name} aria-hidden="true">
                  {state.letter}
                </span>
                <PathLabel path={path} />
              </button>
              {action && (
                <Button
                  kind="quiet"
                  size="small"
                  aria-label={`${action.label} ${unquotePath(path)}`}
                  disabled={action.disabled}
                  onClick={() => action.onPress(path)}
                >
                  {action.label}
                </Button>
              )}
            </div>
          );
        }}
      />
    </div>
  );
}

/**
 * Letters not listed here, M among them, count as modified in stateOf.
 */
const states: Record<string, { name: string; tone: string }> = {
  A: { name: "Added", tone: "ok" },
  D: { name: "Deleted", tone: "bad" },
  R: { name: "Renamed", tone: "soft" },
  C: { name: "Copied", tone: "soft" },
  T: { name: "Type changed", tone: "soft" },
};

/**
 * Conflict and untracked come first because they hold for the file as a whole, whichever side is
 * asked. After that the side matters: a file with M in the index and D in the work tree reads
 * "Modified" on one side and "Deleted" on the other. U means untracked here, though git itself
 * uses it for unmerged files, which show "!" instead.
 */
function stateOf(file: GitFileStatus, side: FileListProps["side"]) {
  if (isConflictFile(file)) return { letter: "!", name: "Conflict", tone: "bad" };
  if (file.untracked) return { letter: "U", name: "Untracked", tone: "ok" };
  const letter = side === "index" ? file.indexStatus : file.workTreeStatus;
  return { letter, ...(states[letter] ?? { name: "Modified", tone: "warn" }) };
}
