import { FolderOpen, MessageSquarePlus, TriangleAlert } from "lucide-react";
import { useMemo } from "react";
import { harnessHasCapability, resolveHarnessId } from "../../shared/harness/lookups.ts";
import { Button, EmptyState } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { projectsById, threadsById } from "../state/lookups.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { Scroller } from "./Scroller.tsx";
import { Starter } from "./Starter.tsx";
import { SurroundingsProvider } from "./surroundings.ts";
import { Thinking } from "./Thinking.tsx";
import { Timeline } from "./Timeline.tsx";
import "./conversation.css";

/** The middle of the main window: the open thread, or what to do to have one. */
export function Conversation() {
  const { stores } = useApp();
  const threadId = useSlice(stores.conversation, (conversation) => conversation.threadId);
  const phase = useSlice(stores.conversation, (conversation) => conversation.phase);
  if (!threadId) return <NoThread />;
  if (phase === "failed") return <NotLoaded threadId={threadId} />;
  return <OpenThread key={threadId} threadId={threadId} />;
}

function OpenThread({ threadId }: { threadId: string }) {
  const { stores } = useApp();
  const thread = useSlice(stores.catalog, ({ threads }) => threadsById(threads).get(threadId));
  const project = useSlice(stores.catalog, ({ projects }) => projectsById(projects).get(thread?.projectId ?? ""));
  const hasOlder = useRecord(stores.threads, threadId, (ui) => ui.hasOlder);
  const isReady = useSlice(stores.conversation, ({ phase }) => phase === "ready");
  const isNew = useSlice(stores.conversation, ({ messages }) => !messages.some((message) => message.role === "user"));
  const projectPath = project?.path ?? "";
  const canFork = harnessHasCapability(resolveHarnessId(thread), "thread_fork");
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

function OlderPrompts({ threadId }: { threadId: string }) {
  const { stores } = useApp();
  const isLoading = useRecord(stores.threads, threadId, (ui) => ui.loadingOlder);
  return (
    <p className="older-prompts">{isLoading ? "Loading older prompts..." : "Scroll up to load earlier prompts"}</p>
  );
}

function NotLoaded({ threadId }: { threadId: string }) {
  const { conversation } = useApp();
  return (
    <section className="timeline timeline-empty">
      <EmptyState
        icon={<TriangleAlert />}
        title="This conversation could not be loaded"
        action={<Button onClick={() => void conversation.activate(threadId)}>Try again</Button>}
      >
        The activity log says why.
      </EmptyState>
    </section>
  );
}

function NoThread() {
  const { stores, projects, threads } = useApp();
  const isLoaded = useSlice(stores.catalog, (catalog) => catalog.loaded);
  const hasProjects = useSlice(stores.catalog, (catalog) => catalog.projects.length > 0);
  const projectId = useSlice(stores.selection, (selection) => selection.projectId);
  const project = useSlice(stores.catalog, (catalog) => projectsById(catalog.projects).get(projectId ?? ""));
  if (!isLoaded) return <section className="timeline" />;
  return (
    <section className="timeline timeline-empty">
      {!hasProjects && (
        <EmptyState
          icon={<FolderOpen />}
          title="Open a local folder to begin."
          action={
            <Button kind="primary" onClick={() => void projects.openFromFolder()}>
              Open a folder
            </Button>
          }
        />
      )}
      {hasProjects && project && (
        <EmptyState
          icon={<MessageSquarePlus />}
          title={`Use the + icon next to ${project.name} to create a thread.`}
          action={<Button onClick={() => void threads.create(project.id)}>New thread</Button>}
        />
      )}
      {hasProjects && !project && <EmptyState title="Select a project, then use the + icon to create a thread." />}
    </section>
  );
}
