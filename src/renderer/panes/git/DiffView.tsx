import type { ReactNode } from "react";
import type { GitFileStatus } from "../../../shared/records/index.ts";
import { DiffBlock, Spinner } from "../../../ui/index.ts";
import { PathLabel } from "./PathLabel.tsx";
import "./git.css";

interface DiffViewProps {
  /** Without one the diff is the whole working tree's. */
  file?: GitFileStatus;
  /** Absent while git has not answered. */
  text?: string;
  error?: string;
  /** In place of the file's name. */
  title?: string;
}

/** What has changed in a file since the last commit. It fills the room that it is given. */
export function DiffView({ file, text, error, title }: DiffViewProps) {
  return (
    <section className="git-diff" aria-label="Diff">
      <header>
        <h3 className="one-line">{title ?? (file ? <PathLabel path={file.path} /> : "Working tree")}</h3>
      </header>
      {text ? (
        <DiffBlock
          key={file?.path}
          className="file-diff git-diff-text"
          diff={text}
          hideFileHeader={Boolean(file)}
          markFileHeaders
        />
      ) : (
        <p className="git-note">{noteFor({ file, text, error })}</p>
      )}
    </section>
  );
}

function noteFor({ file, text, error }: DiffViewProps): ReactNode {
  if (error !== undefined) return error || "Git gave no diff.";
  if (text === undefined) {
    return (
      <>
        <Spinner /> Loading...
      </>
    );
  }
  return file?.untracked ? "A new folder. Its files show once they are staged." : "No diff available.";
}
