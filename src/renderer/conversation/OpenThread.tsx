/*
 * Puts an open thread together: its surroundings for the rows below, the scroller around
 * everything, and inside it the hint about older prompts, the starter, the timeline and the
 * thinking line. The thread and its project come from the catalog, the loading state from the
 * conversation and thread stores.
 */
import { useMemo } from "react";
import { harnessHasCapability, resolveHarnessId } from "../../shared/harness/lookups.ts";
import { useApp } from "../app.ts";
import { projectsById, threadsById } from "../state/lookups.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { Scroller } from "./Scroller.tsx";
import { Starter } from "./Starter.tsx";
import { SurroundingsProvider } from "./surroundings.ts";
import { Thinking } from "./Thinking.tsx";
import { Timeline } from "./Timeline.tsx";

/** One thread from its oldest loaded prompt to what its agent does now. */
export function OpenThread({ threadId }: { threadId: string }) {
  const { stores } = useApp();
  const thread = useSlice(stores.catalog, ({ threads }) => threadsById(threads).get(threadId));
  const project = useSlice(stores.catalog, ({ projects }) => projectsById(projects).get(thread?.projectId ?? ""));
  const hasOlder = useRecord(stores.threads, threadId, (ui) => ui.hasOlder);
  const isReady = useSlice(stores.conversation, ({ phase }) => phase === "ready");
  // Looks only at loaded messages; the starter therefore also needs `hasOlder` to be false.
  const isNew = useSlice(stores.conversation, ({ messages }) => !messages.some((message) => message.role === "user"));
  // With no project, file lines show their paths in full.
  const projectPath = project?.path ?? "";
  const canFork = harnessHasCapability(resolveHarnessId(thread), "thread_fork");
  // A new object on each render would make every reader of the context render again.
  const surroundings = useMemo(() => ({ threadId, projectPath, canFork }), [threadId, projectPath, canFork]);
  return (
    <SurroundingsProvider value={surroundings}>
      <Scroller threadId={threadId}>
        {hasOlder && <OlderPrompts threadId={threadId} />}
        {isReady && isNew && !hasOlder && <Starter projectName={project?.name} />}
        {isReady ? <Timeline /> : <p className="timeline-loading">Loading the conversation...</p>}
        <Thinking threadId={threadId} />
      </Scroller>
    </SurroundingsProvider>
  );
}

/**
 * Only tells the state; the loading is started by the scroller near the top.
 */
function OlderPrompts({ threadId }: { threadId: string }) {
  const { stores } = useApp();
  const isLoading = useRecord(stores.threads, threadId, (ui) => ui.loadingOlder);
  return (
    <p className="older-prompts">{isLoading ? "Loading older prompts..." : "Scroll up to load earlier prompts"}</p>
  );
}
