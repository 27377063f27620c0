/*
 * Draws two cards: one for a proposal to split work into sub-threads, one for what came of them. A
 * proposal is first matched by its content to a run of the surrounding thread. The run's status
 * then decides between a start button and the state of each task, which is read from the catalog's
 * children of that run. The results card gets everything from its `completion`, except that a link
 * to a child thread still depends on the catalog. Both cards share the status badge and the open
 * button.
 */
import { Waypoints } from "lucide-react";
import type { OrchestrationRun, SubthreadProposal } from "../../shared/records/index.ts";
import { formatStatusLabel, normalizeRunStatus, type OrchestrationCompletion } from "../../shared/subthreads.ts";
import { pluralize } from "../../shared/text.ts";
import { Badge, Button, type Tone } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { threadsById } from "../state/lookups.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { useSurroundings } from "./surroundings.ts";
import "./cards.css";

/**
 * Keyed by the normalized status. Any status without an entry here gets a badge with no tone.
 */
const tones: Record<string, Tone> = { completed: "ok", failed: "bad", in_progress: "warn" };

function Status({ status }: { status: string }) {
  // The tone is looked up by the normalized status, while the label is made from the status as
  // given.
  return <Badge tone={tones[normalizeRunStatus(status)]}>{formatStatusLabel(status)}</Badge>;
}

/**
 * The card is given no run id, so content has to identify the run: reason, goal and the prompts in
 * their order. Titles, keys and expected outputs are not compared. The lengths are compared first,
 * which is what makes the `!` sound: with two tasks against three, no prompt is looked at.
 */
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
  // If two runs carry the same proposal, the first in the list is taken. Without a match the card
  // shows the text alone, with neither button nor states.
  const run = runs.find((candidate) => sameProposal(candidate.proposal, proposal));
  // The button and the task states exclude each other: the button needs a run that is still
  // "proposed", the states one that has moved on. The task's key is lowered here because
  // `TaskStatus` compares it strictly with the children's keys.
  return (
    <section className="card">
      <header className="card-header">
        <Waypoints />
        <h3>Sub-thread Proposal</h3>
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
  const { stores } = useApp();
  // A run may have no entry in the catalog yet, hence the `?.` below; the task then shows no
  // state.
  const children = useSlice(stores.catalog, (catalog) => catalog.childrenByRun[run.id]);
  const child = children?.findLast((candidate) => candidate.taskKey === taskKey);
  if (!child) return null;
  return (
    <>
      <Status status={child.status} />
      <OpenThread threadId={child.childThreadId} />
    </>
  );
}

function OpenThread({ threadId }: { threadId: string | undefined }) {
  const { stores, selection } = useApp();
  // The button needs the thread itself, not just its id, as opening it takes the project's id too.
  // A child that the catalog doesn't hold gets no button.
  const thread = useSlice(stores.catalog, ({ threads }) => threadsById(threads).get(threadId ?? ""));
  if (!thread) return null;
  return (
    <Button size="small" kind="quiet" onClick={() => selection.openThread(thread.projectId, thread.id)}>
      Open
    </Button>
  );
}

/** How the sub-threads of a run have ended. */
export function ResultsCard({ completion }: { completion: OrchestrationCompletion }) {
  const { outcomes, canSpawnFollowUp, feedbackTag } = completion;
  // Case is ignored: "completed", "Completed" and "failed" give "2 completed" beside a count of
  // three outcomes. At zero the badge is left out.
  const completed = outcomes.filter((outcome) => outcome.status.toLowerCase() === "completed").length;
  return (
    <section className="card">
      <header className="card-header">
        <Waypoints />
        <h3>Sub-thread Results</h3>
        <span className="card-note">{pluralize(outcomes.length, "outcome", "outcomes")}</span>
        {completed > 0 && <Badge tone="ok">{completed} completed</Badge>}
        {canSpawnFollowUp && <Badge tone="warn">follow-up orchestration available</Badge>}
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
            <OpenThread threadId={outcome.childThreadId} />
          </h4>
          <p>{outcome.summary}</p>
          {outcome.error && <p className="card-error">{outcome.error}</p>}
        </div>
      ))}
      <div className="card-part">
        <h4>Next step</h4>
        <p>{completion.nextStep}</p>
      </div>
      <details className="card-part">
        <summary>Child feedback format</summary>
        <p>
          Use `{feedbackTag}` only for listed child threads. {completion.feedbackScopeNote}
        </p>
        <pre>{completion.feedbackTemplate}</pre>
      </details>
    </section>
  );
}
