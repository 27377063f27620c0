import { type PageStorage, readStoredState, writeStoredState } from "../state/storage.ts";
import { EMPTY_PROJECT, EMPTY_THREAD, type Selection, type Stores } from "../state/stores.ts";

const WRITE_DELAY = 250;

function mapValues<In, Out>(map: Record<string, In>, make: (value: In) => Out | undefined): Record<string, Out> {
  const entries = Object.entries(map).map(([id, value]) => [id, make(value)] as const);
  return Object.fromEntries(entries.filter((entry): entry is [string, Out] => entry[1] !== undefined));
}

/** Puts what the last window left behind into the stores. The selection has to wait for the lists: it is the answer. */
export function restoreState({ threads, projects }: Stores, storage: PageStorage): Selection {
  const { projectId, workspaceId, threadLabels, openProjects } = readStoredState(storage);
  threads.set(mapValues(threadLabels, (label) => ({ ...EMPTY_THREAD, label })));
  projects.set(mapValues(openProjects, (open) => ({ ...EMPTY_PROJECT, open })));
  return { projectId, workspaceId, threadId: null };
}

/** Keeps the storage current, from the first lists on, until the answer is called. For the main window alone. */
export function storeState({ catalog, selection, threads, projects }: Stores, storage: PageStorage): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;

  function write() {
    clearTimeout(timer);
    timer = undefined;
    if (!catalog.get().loaded) return;
    writeStoredState(storage, {
      ...selection.get(),
      threadLabels: mapValues(threads.get(), ({ label }) => label || undefined),
      openProjects: mapValues(projects.get(), ({ open }) => (open ? undefined : false)),
    });
  }

  const writeSoon = () => {
    timer ??= setTimeout(write, WRITE_DELAY);
  };
  const subscriptions = [selection, threads, projects].map((store) => store.subscribe(writeSoon));
  globalThis.addEventListener?.("pagehide", write);
  return () => {
    write();
    globalThis.removeEventListener?.("pagehide", write);
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}
