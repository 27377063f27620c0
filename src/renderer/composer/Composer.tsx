/*
 * Lays out the foot of the conversation for the selected thread and takes files dropped on it.
 * While the thread has questions, the question card stands in for the queue, the text box, the
 * toolbar and the send buttons; image chips can show in both states. The thread id from the
 * selection store is handed down, and the children read their own records with it. With no thread
 * selected the text box and its buttons still render with a null id, and dropped files are not
 * taken.
 */
import { type DragEvent, useState } from "react";
import { classes } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { ImageChips } from "./ImageChips.tsx";
import { PromptText } from "./PromptText.tsx";
import { QuestionCard } from "./QuestionCard.tsx";
import { QueueRows } from "./QueueRows.tsx";
import { SendButtons } from "./SendButtons.tsx";
import { Toolbar } from "./Toolbar.tsx";
import "./composer.css";

/** Where a person talks to the open thread's agent, at the foot of the conversation. */
export function Composer() {
  const app = useApp();
  const { stores } = app;
  const threadId = useSlice(stores.selection, (selection) => selection.threadId);
  const isAsked = useRecord(stores.threads, threadId, ({ questions }) => questions.length > 0);
  const [isOver, setOver] = useState(false);

  /** Text that is dragged goes where any text goes. */
  const holdsFiles = (event: DragEvent) => Boolean(threadId) && event.dataTransfer.types.includes("Files");

  return (
    <section
      className="composer"
      aria-label="Composer"
      onDragOver={(event) => {
        if (!holdsFiles(event)) return;
        // A browser allows a drop only where dragover was cancelled; without this onDrop would not
        // run for files.
        event.preventDefault();
        setOver(true);
      }}
      onDragLeave={(event) => !event.currentTarget.contains(event.relatedTarget as Node | null) && setOver(false)}
      onDrop={(event) => {
        // Cleared before the check, since a drop ends the drag without a dragleave and the
        // highlight would stay.
        setOver(false);
        if (!holdsFiles(event)) return;
        // Otherwise the browser would handle the dropped file itself, for example by opening it.
        event.preventDefault();
        void app.report("Drop image failed: ", app.composer.attach([...event.dataTransfer.files]));
      }}
    >
      {threadId && !isAsked && <QueueRows threadId={threadId} />}
      <div className={classes("composer-box", isOver && "is-over")}>
        {threadId && <ImageChips threadId={threadId} />}
        {threadId && isAsked ? (
          <QuestionCard key={threadId} threadId={threadId} />
        ) : (
          <>
            <PromptText
              key={threadId}
              threadId={threadId}
              placeholder={threadId ? "Send a prompt to the active thread" : "Create a thread to start chatting"}
            />
            <div className="composer-toolbar">
              <Toolbar threadId={threadId} />
              <span className="composer-space" />
              <SendButtons threadId={threadId} />
            </div>
          </>
        )}
      </div>
    </section>
  );
}
