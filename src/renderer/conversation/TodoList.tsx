/*
 * Draws a plan entry in one of two forms, depending on whether the caller passes `latest`. With
 * it, the row becomes a card with the steps and actions of that newer entry; without it, a single
 * line tells how far the plan had come. The actions don't pass the steps on to be built or viewed,
 * but an id made from the entry, by which the plan is known elsewhere.
 */
import { Circle, CircleCheck, Eye, Hammer, ListChecks } from "lucide-react";
import { type ActivityEntry, formatTodoLines } from "../../shared/timeline/entries.ts";
import { Button, CopyButton, classes } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord } from "../state/store.ts";
import { todoPlanId } from "./plans.ts";
import { useSurroundings } from "./surroundings.ts";
import { WorkLine } from "./WorkLine.tsx";
import "./cards.css";

/** The steps that an agent set itself. One card of a turn is kept current; what follows it are notes of progress. */
export function TodoList({ entry, latest }: { entry: ActivityEntry; latest: ActivityEntry | undefined }) {
  // The card stays in the row of the turn's first list but shows the steps of its latest.
  const { todos } = latest ?? entry;
  const done = todos.filter((todo) => todo.completed).length;
  // The first open step, in list order. With three steps of which the first is done, the line
  // reads "Plan: 1 of 3 done. Next: " and the second step's text. When all are done, or there are
  // none, this is undefined.
  const next = todos.find((todo) => !todo.completed);
  const progress = `${done} of ${todos.length} done`;
  if (!latest)
    return (
      <WorkLine icon={<ListChecks />} title={next ? `Plan: ${progress}. Next: ${next.text}` : `Plan: ${progress}`} />
    );
  // The actions get `latest`, not `entry`, so that they work on the same steps as the list shows.
  return (
    <section className="card">
      <header className="card-header">
        <ListChecks />
        <h3>Plan</h3>
        <span className="card-note">{progress}</span>
        <Actions entry={latest} isOpen={next !== undefined} />
      </header>
      <ul className="todos">
        {todos.map(({ text, completed }, index) => (
          <li key={index} className={classes(completed && "is-done")}>
            {completed ? <CircleCheck aria-label="Done" /> : <Circle aria-label="Open" />}
            {text}
          </li>
        ))}
      </ul>
    </section>
  );
}

function Actions({ entry, isOpen }: { entry: ActivityEntry; isOpen: boolean }) {
  const { conversation, composer, log, report, stores } = useApp();
  const { threadId } = useSurroundings();
  const isRunning = useRecord(stores.threads, threadId, (thread) => thread.runStatus === "running");
  const id = todoPlanId(entry);
  // Building is offered only while a step is open and the thread isn't running; copying and
  // viewing are possible at any time. A failed build goes through `report`, a failed copy only to
  // the log.
  return (
    <span className="card-actions">
      {isOpen && !isRunning && (
        <Button size="small" onClick={() => void report("Build now failed: ", () => composer.buildPlan(id))}>
          <Hammer /> Build now
        </Button>
      )}
      <CopyButton
        size="small"
        label="Copy plan"
        text={() => formatTodoLines(entry.todos)}
        onError={(error) => log(`Copy plan failed: ${error}`)}
      />
      <Button size="small" kind="quiet" onClick={() => conversation.openPlanViewer(id)}>
        <Eye /> View plan
      </Button>
    </span>
  );
}
