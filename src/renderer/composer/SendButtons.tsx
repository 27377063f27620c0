import { CornerDownLeft, CornerUpRight, ListPlus, Square } from "lucide-react";
import { harnessHasCapability } from "../../shared/harness/lookups.ts";
import { Button, type ButtonProps, IconButton, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";

/** What can be done with the draft right now. The arrow of the Enter key stands at what Enter does. */
export function SendButtons({ threadId }: { threadId: string | null }) {
  const app = useApp();
  const { stores } = app;
  const isRunning = useRecord(stores.threads, threadId, ({ runStatus }) => runStatus === "running");
  const isSending = useRecord(stores.threads, threadId, ({ sending }) => sending);
  const isEmpty = useRecord(
    stores.drafts,
    threadId,
    ({ text, attachments }) => !text.trim() && attachments.length === 0,
  );
  const canSteer = useCanSteer();

  /** The next words are written right away. */
  const backToText = (work: () => Promise<void>) => () => {
    app.composer.focus();
    void work();
  };

  if (!isRunning && !isSending) {
    return (
      <Button
        kind="primary"
        className="send-button"
        aria-label="Send prompt"
        disabled={isEmpty}
        onClick={backToText(app.composer.send)}
        {...tooltip("Send Prompt", "Submit this prompt to the selected thread.", "Enter", "above")}
      >
        Send
        <CornerDownLeft />
      </Button>
    );
  }
  // Both keep their place while there is nothing to send: the options beside them must not jump with the first letter.
  const look = isEmpty ? "is-held" : undefined;
  return (
    <>
      {isRunning && canSteer && (
        <Button
          className={look}
          aria-label="Steer active run"
          onClick={backToText(app.composer.steer)}
          {...tooltip("Steer Active Run", "Inject this prompt into the currently running turn.", undefined, "above")}
        >
          <CornerUpRight />
          <span className="send-word">Steer</span>
        </Button>
      )}
      <Button
        className={look}
        aria-label="Queue prompt"
        onClick={backToText(app.composer.send)}
        {...tooltip(
          "Queue Prompt",
          "Add this prompt to the queue while the agent is running.",
          "Enter queues while running",
          "above",
        )}
      >
        <ListPlus />
        <span className="send-word">Queue</span>
        <CornerDownLeft className="send-key" />
      </Button>
      <StopButton />
    </>
  );
}

/** Whether the open thread's agent takes words in the middle of its work. */
export function useCanSteer(): boolean {
  const app = useApp();
  return useSlice(app.stores.catalog, () => harnessHasCapability(app.selection.harnessId(), "steer"));
}

export function StopButton({ kind = "primary" }: Pick<ButtonProps, "kind">) {
  const app = useApp();
  return (
    <IconButton
      kind={kind}
      className="stop-button"
      label="Stop current run"
      {...tooltip("Stop Run", "Stop the active run for this thread.", undefined, "above")}
      onClick={() => void app.composer.stop()}
    >
      <Square />
    </IconButton>
  );
}
