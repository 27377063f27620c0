import type { GitCommitSummary } from "../../../shared/records/index.ts";
import "./git.css";

/** Commits on their way, the newest first. */
export function CommitList({ commits }: { commits: GitCommitSummary[] }) {
  return (
    <ul className="git-commits">
      {commits.map(({ hash, summary }) => (
        <li key={hash} title={summary}>
          <code>{hash}</code>
          <span>{summary}</span>
        </li>
      ))}
    </ul>
  );
}
