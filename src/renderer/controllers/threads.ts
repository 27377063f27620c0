/*
 * Carries out what a person does to threads: create, rename, archive, pin, colour, delete, and
 * change of harness. Most actions send a request and merge the returned thread into the catalog;
 * those that also affect sub-threads end with a refresh of the whole catalog. When the open thread
 * is among those archived or deleted, a neighbour in the same project is selected before that
 * refresh. Deleting asks the person first.
 */
import { harnessSupportsFastMode } from "../../shared/harness/lookups.ts";
import { getDefaultComposerOptions, overlayOptions } from "../../shared/harness/options.ts";
import type { Thread } from "../../shared/records/index.ts";
import { pluralize } from "../../shared/text.ts";
import { deriveThreadLabel } from "../../shared/threadLabels.ts";
import { collectThreadFamily, compareThreads } from "../../shared/threads.ts";
import { askConfirm } from "../../ui/index.ts";
import type { App, ThreadsController } from "../app.ts";

const FILES_STAY = "Files on disk stay intact.";

export function createThreads(app: App): ThreadsController {
  const { api, stores } = app;
  // A function and not a value, because the store can change while a request is awaited.
  const listed = () => stores.catalog.get().threads;
  const selected = () => stores.selection.get();

  /** Opens another thread of the project when the open one is among those that go. */
  function leave(gone: ReadonlySet<string>, projectId: string, { orArchived = false } = {}) {
    const { threadId } = selected();
    if (!threadId || !gone.has(threadId)) return;
    const others = listed()
      .filter((thread) => thread.projectId === projectId && !gone.has(thread.id))
      .sort(compareThreads);
    // Active threads come first whatever their age. An archived one is taken only if the caller
    // allows it; otherwise no thread is open afterwards, though the project stays selected.
    const next = others.find((thread) => !thread.archivedAt) ?? (orArchived ? others[0] : undefined);
    app.selection.select({ threadId: next?.id ?? null });
  }

  const controller: ThreadsController = {
    // Creates nothing yet: it selects and unfolds the project and notes its id as the place for a
    // new thread. create clears that note.
    startNew(projectId = selected().projectId ?? undefined) {
      if (!projectId) return app.log("Create or select a project first.");
      app.selection.select({ projectId });
      stores.projects.patch(projectId, { open: true });
      stores.shell.set(({ narrow }) => ({ newThreadProjectId: projectId, sidebarOpen: narrow }));
    },

    async create(projectId = selected().projectId ?? undefined, title = "", harnessId) {
      if (!projectId) {
        app.log("Create or select a project first.");
        return undefined;
      }
      const harness = harnessId ?? stores.settings.get().current.defaultHarnessId;
      const thread = await api.threads.create({
        projectId,
        title: title.trim() || "New thread",
        harnessId: harness,
        provider: harness,
      });
      // Merged before it is opened, because the selection finds the thread's harness in the
      // catalog and would otherwise use the default one.
      app.load.mergeThread(thread);
      stores.shell.set({ newThreadProjectId: null });
      app.selection.openThread(projectId, thread.id);
      return thread;
    },

    async rename(threadId, title) {
      app.load.mergeThread(await api.threads.update({ id: threadId, title }));
      // The label is kept apart from the title in another store, so it has to be derived again
      // here.
      stores.threads.patch(threadId, { label: deriveThreadLabel(title) });
    },

    async setArchived({ id, projectId, pinnedAt }, archived) {
      // Concerns archiving only; a pinned thread can still be taken out of the archive.
      if (archived && pinnedAt) return app.log("Unpin the thread before archiving it.");
      app.load.mergeThread(await api.threads.archive({ id, archived }));
      // The core takes sub-threads along.
      if (archived) leave(collectThreadFamily(listed(), id), projectId);
      await app.load.refresh();
    },

    async setPinned({ id }, pinned) {
      app.load.mergeThread(await api.threads.update({ id, pinned }));
    },

    async setColor({ id }, color) {
      app.load.mergeThread(await api.threads.update({ id, color }));
    },

    async remove({ id, projectId, title }) {
      const agreed = await askConfirm({
        title: `Delete thread "${title}"?`,
        message: `This permanently deletes the thread and any sub-threads from Vantorel. ${FILES_STAY}`,
        confirmLabel: "Delete",
        danger: true,
      });
      if (!agreed) return;
      // Collected before the deletion, while the catalog still shows which threads lie below this
      // one.
      const family = collectThreadFamily(listed(), id);
      await api.threads.delete({ id });
      leave(family, projectId, { orArchived: true });
      await app.load.refresh();
    },

    async removeArchived(projectId) {
      // Split once, before the question, so the number that the person agrees to is the number of
      // threads in the set deleted below.
      const { removable, kept } = splitByUse(listed(), projectId);
      if (kept.length > 0) {
        const threads = pluralize(kept.length, "archived thread", "archived threads");
        app.log(`Kept ${threads} with sub-threads that are not archived: ${kept.map(({ title }) => title).join(", ")}`);
      }
      if (removable.length === 0) return;
      const agreed = await askConfirm({
        title: `Delete ${pluralize(removable.length, "archived thread", "archived threads")}?`,
        message: `This permanently deletes archived threads and any archived sub-threads from Vantorel. ${FILES_STAY}`,
        confirmLabel: "Delete",
        danger: true,
      });
      if (!agreed) return;
      const ids = new Set(removable.map((thread) => thread.id));
      for (const { id, parentThreadId } of removable) {
        // Asks only for the topmost threads. With "root" and "below-root" both removable, one
        // request for "root" takes both. A removable thread whose parent is kept has no parent in
        // the set and gets its own request.
        if (!parentThreadId || !ids.has(parentThreadId)) await api.threads.delete({ id });
      }
      // No archived thread is offered in place of the open one, as those of the project are being
      // cleared out.
      leave(ids, projectId);
      await app.load.refresh();
    },

    async switchHarness(harnessId, model) {
      const { threadId } = selected();
      if (!threadId) return;
      // Choosing another model of the same harness skips this check, so it is possible in a
      // started conversation too.
      if (harnessId !== app.selection.harnessId()) {
        if (!controller.canSwitchHarness()) {
          return app.log("Create a new thread to switch harnesses after a conversation has started.");
        }
        app.load.mergeThread(await api.threads.update({ id: threadId, harnessId, provider: harnessId }));
      }
      const defaults = getDefaultComposerOptions(stores.settings.get().current, harnessId);
      // The options are built from the defaults of the chosen harness and those of the thread; the
      // chosen model is put in last and wins over both.
      const options = overlayOptions(defaults, app.composer.optionsOf(threadId));
      // Fast mode survives the change only if the new harness supports it with this model.
      const modelFastMode = Boolean(options.modelFastMode) && harnessSupportsFastMode(harnessId, model);
      app.composer.setOptions({ ...options, model, modelFastMode });
    },

    canSwitchHarness() {
      const { threadId } = selected();
      const { messages, phase, threadId: shown } = stores.conversation.get();
      // The messages say something about the selected thread only if they are its own and have
      // loaded. Until then the answer is no, so a started conversation can't pass for an empty
      // one.
      if (!threadId || threadId !== shown || phase !== "ready") return false;
      return stores.threads.of(threadId).runStatus !== "running" && !messages.some(({ role }) => role === "user");
    },

    async stopSubthread(childThreadId) {
      const { ok } = await api.orchestration.stopChild({ childThreadId });
      if (!ok) throw new Error("Failed to stop child thread");
      // Read after the answer, so the reload is for the thread open now, which may not be the one
      // where the stop was asked for.
      const { threadId } = selected();
      if (threadId) await app.load.orchestration(threadId);
    },
  };
  return controller;
}

/** Deleting a thread takes everything below it along, so one with a sub-thread in use has to stay. */
function splitByUse(threads: Thread[], projectId: string) {
  // Taken from all projects, so an active sub-thread keeps its archived ancestor wherever it is
  // listed.
  const inUse = threads.filter((thread) => !thread.archivedAt).map((thread) => thread.id);
  const removable: Thread[] = [];
  const kept: Thread[] = [];
  for (const thread of threads) {
    if (thread.projectId !== projectId || !thread.archivedAt) continue;
    const family = collectThreadFamily(threads, thread.id);
    // The family includes the thread itself, which is archived here and so never in inUse. An
    // archived thread with one archived and one active sub-thread is kept, while the archived
    // sub-thread is judged by its own family and can go.
    (inUse.some((id) => family.has(id)) ? kept : removable).push(thread);
  }
  return { removable, kept };
}
