import type { App } from "../app.ts";
import { type ComposerDraft, EMPTY_DRAFT, EMPTY_THREAD, type QueuedPrompt } from "../state/stores.ts";

const WRITE_DELAY = 250;
const STORE = "composer";
const LATE = "vantorel.lateDrafts";

/** A draft, field by field, and the queue: each is written only when it has changed, images above all. */
interface Kept extends ComposerDraft {
  queue: QueuedPrompt[];
}
type Key = [threadId: string, field: keyof Kept];
const NOTHING: Kept = { ...EMPTY_DRAFT, queue: EMPTY_THREAD.queue };
const draftFields = ["text", "files", "options", "attachments"] as const;

const settled = <Result>(request: IDBRequest<Result>) =>
  new Promise<Result>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

function openDatabase(): Promise<IDBDatabase> {
  const request = indexedDB.open("vantorel-composer", 1);
  request.onupgradeneeded = () => request.result.createObjectStore(STORE);
  return settled(request);
}

/** Keeps what a person has written and queued over a reload and a restart. */
export async function rememberComposer({ stores }: App): Promise<void> {
  const { catalog, drafts, threads } = stores;
  const database = await openDatabase();
  const changed = new Map<string, Key>();
  let isWaiting = false;

  const latest = ([id, field]: Key) => (field === "queue" ? threads.of(id).queue : drafts.of(id)[field]);

  function write() {
    isWaiting = false;
    const batch = [...changed.values()].map((key) => ({ key, value: latest(key) }));
    const transaction = database.transaction(STORE, "readwrite");
    for (const { key, value } of batch) {
      const isEmpty = !value || (value as { length?: number }).length === 0;
      if (isEmpty) transaction.objectStore(STORE).delete(key);
      else transaction.objectStore(STORE).put(value, key);
    }
    transaction.oncomplete = () => {
      for (const { key, value } of batch) if (latest(key) === value) changed.delete(key.join());
    };
  }

  /** A page on its way out can't wait for a database. Images may be more than the small storage holds. */
  function leave() {
    const late = [...changed.values()].map((key) => [key, latest(key)] as const);
    for (const some of [late, late.filter(([[, field]]) => field === "text")]) {
      try {
        if (some.length > 0) localStorage.setItem(LATE, JSON.stringify(some));
        return;
      } catch {
        // Once more with the words alone.
      }
    }
  }

  function note(...key: Key) {
    changed.set(key.join(), key);
    if (!isWaiting) setTimeout(write, WRITE_DELAY);
    isWaiting = true;
  }

  async function restore() {
    const store = database.transaction(STORE).objectStore(STORE);
    const [keys, values] = await Promise.all([settled(store.getAllKeys()), settled(store.getAll())]);
    const late: [Key, never][] = JSON.parse(localStorage.getItem(LATE) ?? "[]");
    localStorage.removeItem(LATE);
    const known = new Set(catalog.get().threads.map((thread) => thread.id));
    const found = new Map<string, Partial<Kept>>();
    const entries = [...(keys as Key[]).map((key, index) => [key, values[index]] as const), ...late];
    for (const [[id, field], value] of entries) {
      if (known.has(id)) found.set(id, { ...found.get(id), [field]: value ?? NOTHING[field] });
    }
    // What has gone with its thread is deleted, what came late is written.
    for (const [key] of entries) if (!known.has(key[0])) note(...key);
    for (const [key] of late) note(...key);
    for (const [id, kept] of found) giveBack(id, { ...NOTHING, ...kept });
  }

  function giveBack(id: string, { queue, ...draft }: Kept) {
    // Nobody knows whether the core took what was in flight: the person sees, and decides.
    const unsure = queue.filter((prompt) => prompt.inFlight);
    drafts.patch(id, (now) => ({
      ...draft,
      text: [...unsure.map((prompt) => prompt.input), draft.text, now.text].filter(Boolean).join("\n"),
    }));
    threads.patch(id, (now) => ({ queue: [...queue.filter((prompt) => !prompt.inFlight), ...now.queue] }));
  }

  drafts.subscribe((now, before) => {
    for (const id in now) {
      if (now[id] === before[id]) continue;
      for (const field of draftFields) if (now[id]![field] !== before[id]?.[field]) note(id, field);
    }
  });
  threads.subscribe((now, before) => {
    for (const id in now) {
      if (now[id] !== before[id] && now[id]!.queue !== (before[id] ?? EMPTY_THREAD).queue) note(id, "queue");
    }
  });
  addEventListener("pagehide", leave);

  if (catalog.get().loaded) return restore();
  await new Promise<void>((resolve) => {
    const stop = catalog.subscribe(({ loaded }) => {
      if (!loaded) return;
      stop();
      resolve();
    });
  });
  return restore();
}
