/*
 * Turns the choice of a project, thread or workspace into a write to the selection store, and when
 * the mode kind is "main" starts loading what was chosen. The other ways in decide what to open
 * and then go through select, which compares the state before and after, so activation runs for a
 * thread or project that changed. Focusing a project opens its newest thread or has one created.
 */
import { harnessHasCapability, resolveHarnessId } from "../../shared/harness/lookups.ts";
import { compareThreads } from "../../shared/threads.ts";
import type { App, SelectionController } from "../app.ts";
import { createActivation } from "./activation.ts";

export function createSelection(app: App): SelectionController {
  const { mode, stores } = app;
  const { catalog, selection, conversation } = stores;
  const activateProject = createActivation(app);
  // Focus runs still under way, by project id. An entry goes when its promise settles, also after
  // a failure, so a later click can try again.
  const focusing = new Map<string, Promise<void>>();
  const projectOf = (id: string | null | undefined) => catalog.get().projects.find((project) => project.id === id);
  const openThread = () => catalog.get().threads.find((thread) => thread.id === selection.get().threadId);

  // Gives undefined when the projects have no unarchived thread. The filter makes a new array, so
  // the sort leaves the catalog's own order alone.
  const newestThread = (projectIds: ReadonlySet<string>) =>
    catalog
      .get()
      .threads.filter((thread) => projectIds.has(thread.projectId) && !thread.archivedAt)
      .sort(compareThreads)[0];

  async function focus(projectId: string) {
    controller.select({ projectId });
    const thread = newestThread(new Set([projectId]));
    if (thread) controller.openThread(projectId, thread.id);
    else await app.threads.create(projectId);
  }

  function activateThread(threadId: string | null) {
    void app.conversation.activate(threadId);
    // The harness is read from the selection, which select has already replaced, so this asks
    // about the new thread and not the one before.
    if (!threadId || !harnessHasCapability(controller.harnessId(), "subthreads")) return;
    void app.report("Load orchestration failed: ", app.load.orchestration(threadId));
  }

  const controller: SelectionController = {
    select(change) {
      const before = selection.get();
      const next = { ...before, ...change };
      // The workspace follows the project, even over a workspaceId given in the change. With no
      // matching project, the workspace stays as given.
      next.workspaceId = projectOf(next.projectId)?.workspaceId ?? next.workspaceId;
      selection.set(next);
      if (mode.kind !== "main") return;
      if (next.threadId !== before.threadId) activateThread(next.threadId);
      if (next.projectId !== before.projectId) void activateProject(next.projectId);
    },

    openThread(projectId, threadId) {
      stores.threads.patch(threadId, { completionFlash: false, finished: false });
      // A page that could not be loaded is asked for again.
      const failed = selection.get().threadId === threadId && conversation.get().phase === "failed";
      controller.select({ projectId, threadId });
      // Selecting the thread that is already open is no change for select and activates nothing,
      // so the retry needs a call of its own.
      if (failed) void app.conversation.activate(threadId);
    },

    focusProject(projectId) {
      // A double click must not make two threads.
      const running = focusing.get(projectId);
      if (running) return running;
      const started = focus(projectId).finally(() => focusing.delete(projectId));
      focusing.set(projectId, started);
      return started;
    },

    async selectWorkspace(workspaceId) {
      const projects = catalog.get().projects.filter((project) => project.workspaceId === workspaceId);
      const open = projects.filter((project) => !project.archivedAt);
      const thread = newestThread(new Set(open.map((project) => project.id)));
      // Without an unarchived thread in the workspace, its first open project gets a new one
      // through focusProject. A workspace without open projects is shown empty.
      if (thread) controller.openThread(thread.projectId, thread.id);
      else if (open[0]) await controller.focusProject(open[0].id);
      else controller.select({ workspaceId, projectId: null, threadId: null });
    },

    // The open thread's project wins over the selected one; they can differ when select was given
    // a projectId alone.
    contextProject: () => projectOf(openThread()?.projectId) ?? projectOf(selection.get().projectId),

    harnessId() {
      const thread = openThread();
      return thread ? resolveHarnessId(thread) : stores.settings.get().current.defaultHarnessId;
    },
  };
  return controller;
}
