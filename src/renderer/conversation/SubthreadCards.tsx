import { Waypoints } from "lucide-react";
import type { OrchestrationRun, SubthreadProposal } from "../../shared/records/index.ts";
import { formatStatusLabel, normalizeRunStatus, type OrchestrationCompletion } from "../../shared/subthreads.ts";
import { pluralize } from "../../shared/text.ts";
import { Badge, Button, type Tone } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { useSurroundings } from "./surroundings.ts";
import "./cards.css";

const tones: Record<string, Tone> = { completed: "ok", failed: "bad", in_progress: "warn" };

function Status({ status }: { status: string }) {
  return <Badge tone={tones[normalizeRunStatus(status)]}>{formatStatusLabel(status)}</Badge>;
}

const sameProposal = (a: SubthreadProposal, b: SubthreadProposal): boolean =>
  a.reason === b.reason &&
  a.parentGoal === b.parentGoal &&
  a.tasks.length === b.tasks.length &&
  a.tasks.every((task, index) => task.prompt === b.tasks[index]!.prompt);

/** Work that the agent would split off, and how far each part of it is. */
export function ProposalCard({ proposal }: { proposal: SubthreadProposal }) {
  const { stores, conversation } = useApp();
  const { threadId } = useSurroundings();
  const runs = useRecord(stores.threads, threadId, (thread) => thread.runs);
  const run = runs.find((candidate) => sameProposal(candidate.proposal, proposal));
  return (
    <section className="card">
      <header className="card-header">
        <Waypoints />
        <h3>Sub-thread proposal</h3>
        {run?.status === "proposed" && (
          <span className="card-actions">
            <Button size="small" kind="primary" onClick={() => void conversation.approveSubthreads(run.id)}>
              Start {pluralize(proposal.tasks.length, "sub-thread", "sub-threads")}
            </Button>
          </span>
        )}
      </header>
      <div className="card-text">
        <p>{proposal.reason}</p>
        <p className="card-note">Goal: {proposal.parentGoal}</p>
      </div>
      {proposal.tasks.map((task, index) => (
        <div key={index} className="card-part">
          <h4>
            {task.title}
            {run && run.status !== "proposed" && <TaskStatus run={run} taskKey={task.key.toLowerCase()} />}
          </h4>
          <p>{task.prompt}</p>
          {task.expectedOutput && <p className="card-note">Expected: {task.expectedOutput}</p>}
        </div>
      ))}
    </section>
  );
}

/** A task that was tried again has several children; the last one counts. */
function TaskStatus({ run, taskKey }: { run: OrchestrationRun; taskKey: string }) {
  const { stores, selection } = useApp();
  const children = useSlice(stores.catalog, (catalog) => catalog.childrenByRun[run.id]);
  const child = children?.findLast((candidate) => candidate.taskKey === taskKey);
  if (!child) return null;
  const { childThreadId } = child;
  const thread = stores.catalog.get().threads.find((candidate) => candidate.id === childThreadId);
  return (
    <>
      <Status status={child.status} />
      {thread && (
        <Button size="small" kind="quiet" onClick={() => selection.openThread(thread.projectId, thread.id)}>
          Open
        </Button>
      )}
    </>
  );
}

/** How the sub-threads of a run have ended. */
export function ResultsCard({ completion }: { completion: OrchestrationCompletion }) {
  const { outcomes } = completion;
  return (
    <section className="card">
      <header className="card-header">
        <Waypoints />
        <h3>Sub-thread results</h3>
        <span className="card-note">{pluralize(outcomes.length, "outcome", "outcomes")}</span>
        <span className="card-actions">
          <Status status={completion.status} />
        </span>
      </header>
      <p className="card-text">{completion.goal}</p>
      {outcomes.map((outcome, index) => (
        <div key={index} className="card-part">
          <h4>
            {outcome.title}
            <Status status={outcome.status} />
          </h4>
          <p>{outcome.summary}</p>
          {outcome.error && <p className="card-error">{outcome.error}</p>}
        </div>
      ))}
    </section>
  );
}
