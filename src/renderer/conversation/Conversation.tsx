/*
 * Decides what fills the middle of the window from the open thread's id, its loading phase and the
 * component that draws threads. With no thread open it leads the person to the next step: open a
 * folder, select a project or create a thread. The state is read from the stores, and the buttons
 * only call controllers, whose changes come back through those stores.
 */
import { FolderOpen, MessageSquarePlus, TriangleAlert } from "lucide-react";
import { Button, EmptyState } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { projectsById } from "../state/lookups.ts";
import { useSlice } from "../state/store.ts";
import { useOpenThread } from "./useOpenThread.ts";
import "./conversation.css";

/** The middle of the main window: the open thread, or what to do to have one. */
export function Conversation() {
  const { stores } = useApp();
  const threadId = useSlice(stores.conversation, (conversation) => conversation.threadId);
  const phase = useSlice(stores.conversation, (conversation) => conversation.phase);
  const OpenThread = useOpenThread();
  // Comes first because the cases below need a thread id.
  if (!threadId) return <NoThread />;
  if (phase === "failed") return <NotLoaded threadId={threadId} />;
  // The component may not be there yet; an empty timeline holds its place until it is.
  if (!OpenThread) return <section className="timeline" />;
  // The key mounts everything anew for another thread, so no scroll position or opened row carries
  // over.
  return <OpenThread key={threadId} threadId={threadId} />;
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
  // A selected id that the catalog does not hold finds nothing, and the person is asked to select
  // a project.
  const project = useSlice(stores.catalog, (catalog) => projectsById(catalog.projects).get(projectId ?? ""));
  // Before the catalog has loaded, its empty list would ask people who have projects to open a
  // folder.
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
