import type { GitCommitSummary } from "../../../shared/records/index.ts";
import "./git.css";

/** Commits on their way, the newest first, or what to say when there are none. */
export function CommitList({ commits, none }: { commits: GitCommitSummary[]; none: string }) {
  if (commits.length === 0) return <p className="git-note">{none}</p>;
  return (
    <ul className="git-commits">
      {commits.map(({ hash, summary }) => (
        <li key={hash} title={summary}>
          <code>{hash}</code>
          <span className="one-line">{summary}</span>
        </li>
      ))}
    </ul>
  );
}
