import { ListPlus, X } from "lucide-react";
import { pluralize, toOneLine } from "../../shared/text.ts";
import { Badge, Button, classes, IconButton, Spinner, tooltip } from "../../ui/index.ts";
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
    <ol className="queue" aria-label="Queued prompts">
      {queue.map((prompt, index) => (
        <QueueRow key={prompt.id} threadId={threadId} prompt={prompt} isNext={index === 0} />
      ))}
    </ol>
  );
}

function QueueRow({ threadId, prompt, isNext }: { threadId: string; prompt: QueuedPrompt; isNext: boolean }) {
  const app = useApp();
  const isRunning = useRecord(app.stores.threads, threadId, ({ runStatus }) => runStatus === "running");
  const canSteer = useCanSteer();
  const { input, attachments, skills, inFlight } = prompt;
  return (
    <li className={classes("queue-row", inFlight && "is-sending")}>
      {inFlight ? <Spinner /> : <ListPlus />}
      <span className="queue-text">{toOneLine(input.slice(0, 500)) || "(attachments only)"}</span>
      {attachments.length > 0 && <Badge>{pluralize(attachments.length, "image", "images")}</Badge>}
      {skills.length > 0 && <Badge>{pluralize(skills.length, "skill", "skills")}</Badge>}
      {inFlight && <span className="queue-state">Sending…</span>}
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
      {!inFlight && !isRunning && isNext && (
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
