/*
 * Lists a thread's queued prompts in order, each with a short text, its state and the actions open
 * to it. The queue and the run status come from the thread's record, and the buttons pass the
 * prompt or its id to the composer controller. Which buttons a row has depends on whether it is
 * being sent, whether a run is active and, with no run, whether it is first.
 */
import { ListPlus, X } from "lucide-react";
import { splitReferencedFiles } from "../../shared/mentions.ts";
import { toOneLine } from "../../shared/text.ts";
import { Button, classes, IconButton, Spinner, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord } from "../state/store.ts";
import type { QueuedPrompt } from "../state/stores.ts";
import { useCanSteer } from "./SendButtons.tsx";

/** The prompts that wait for the run to end, above the box: the next one first. */
export function QueueRows({ threadId }: { threadId: string }) {
  const { stores } = useApp();
  const queue = useRecord(stores.threads, threadId, (ui) => ui.queue);
  if (queue.length === 0) return null;
  return (
    <ol className="queue" aria-label={`Queued prompts: ${queue.length}`}>
      {queue.map((prompt, index) => (
        <QueueRow key={prompt.id} threadId={threadId} prompt={prompt} place={index + 1} />
      ))}
    </ol>
  );
}

/** `place` counts from 1. */
function QueueRow({ threadId, prompt, place }: { threadId: string; prompt: QueuedPrompt; place: number }) {
  const app = useApp();
  const isRunning = useRecord(app.stores.threads, threadId, ({ runStatus }) => runStatus === "running");
  // Asks about the harness of the current selection, not about threadId. The two agree because
  // Composer passes the selected thread.
  const canSteer = useCanSteer();
  const { input, attachments, skills, inFlight } = prompt;
  // Shows the text without its file references. If nothing else was written, the whole input is
  // shown, so the row is not left blank.
  const words = splitReferencedFiles(input).text || input;
  // Counts of zero become false and are filtered out before joining: the second prompt with one
  // image and no skills reads "#2 | 1 image(s)".
  const parts = [
    `#${place}`,
    attachments.length > 0 && `${attachments.length} image(s)`,
    skills.length > 0 && `${skills.length} skill(s)`,
  ];
  // A prompt in flight has no buttons, so it cannot be cancelled or sent twice from here. During a
  // run, a row can be steered if the harness allows it; with no run, only the first offers to
  // send, which keeps the order.
  return (
    <li className={classes("queue-row", inFlight && "is-sending")}>
      {inFlight ? <Spinner /> : <ListPlus />}
      <span className="queue-text">{toOneLine(words.slice(0, 500)) || "(attachments only)"}</span>
      <span className="queue-state">{inFlight ? "Sending prompt..." : parts.filter(Boolean).join(" | ")}</span>
      {!inFlight && isRunning && canSteer && (
        <Button
          kind="quiet"
          size="small"
          aria-label="Steer queued prompt"
          onClick={() => void app.composer.steerQueued(threadId, prompt)}
          {...tooltip("Steer Queued Prompt", "Inject this queued prompt into the active run.", undefined, "above")}
        >
          Steer now
        </Button>
      )}
      {!inFlight && !isRunning && place === 1 && (
        <Button kind="quiet" size="small" onClick={() => app.composer.drainQueue(threadId)}>
          Send now
        </Button>
      )}
      {!inFlight && (
        <IconButton
          size="small"
          label="Cancel queued prompt"
          {...tooltip("Cancel Queued Prompt", "Remove this prompt from the queue.", undefined, "above")}
          onClick={() => app.composer.cancelQueued(threadId, prompt.id)}
        >
          <X />
        </IconButton>
      )}
    </li>
  );
}
