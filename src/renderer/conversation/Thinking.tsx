import { useEffect, useState } from "react";
import { DurationLabel, Spinner } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";

/**
 * The last line while the agent is at work, with the time since the prompt. It keeps its room afterwards, so that what
 * has just been written stays where it is.
 */
export function Thinking({ threadId }: { threadId: string }) {
  const { stores } = useApp();
  const isRunning = useRecord(stores.threads, threadId, (thread) => thread.runStatus === "running");
  const isWaiting = useRecord(stores.threads, threadId, (thread) => thread.awaitingInput);
  const turtle = useSlice(stores.settings, (settings) => settings.current.useTurtleSpinners);
  const promptedAt = useSlice(
    stores.conversation,
    ({ messages }) => messages.findLast((message) => message.role === "user")?.ts,
  );
  if (!isRunning) return <div className="thinking" />;
  return (
    <div className="work-heading thinking">
      {isWaiting ? (
        <span role="status">Waiting for your answer</span>
      ) : (
        <span role="status" aria-live="polite" aria-label="Assistant is thinking">
          <Spinner turtle={turtle} /> Thinking...
        </span>
      )}
      {promptedAt && <Elapsed since={Date.parse(promptedAt)} />}
    </div>
  );
}

function Elapsed({ since }: { since: number }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return <DurationLabel className="work-end" ms={Math.max(0, Math.floor((now - since) / 1000) * 1000)} />;
}
