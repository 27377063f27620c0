import type { ComposerOptions } from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { threadsById } from "../state/lookups.ts";

const hasDefaultTitle = (title: string | undefined) => title?.trim().toLowerCase() === "new thread";

/**
 * Asked before a prompt is sent. The answer, called once it is on its way, lets the core find a title and a short label
 * for a thread that has neither; nothing when this isn't the thread's first prompt.
 */
export function createNaming(app: App) {
  const { api, stores } = app;
  const threadOf = (id: string) => threadsById(stores.catalog.get().threads).get(id);
  const wantsTitle = (id: string) =>
    stores.settings.get().current.autoRenameThreadTitles !== false && hasDefaultTitle(threadOf(id)?.title);
  const wantsLabel = (id: string) => !stores.threads.of(id).label?.trim();

  return (threadId: string, words: string, options: ComposerOptions): (() => Promise<void>) | undefined => {
    const { phase, messages, threadId: shown } = stores.conversation.get();
    const isFirst = shown === threadId && phase === "ready" && !messages.some(({ role }) => role === "user");
    const thread = threadOf(threadId);
    if (!isFirst || !thread || !(wantsTitle(threadId) || wantsLabel(threadId))) return undefined;

    return async () => {
      const found = await app.report(
        "Thread metadata generation failed: ",
        api.sessions.generateThreadMetadata({ threadId, input: words || thread.title, options }),
      );
      const title = found?.title?.trim();
      const label = found?.description?.trim();
      // Somebody may have named the thread meanwhile.
      if (title && wantsTitle(threadId)) {
        await app.report("Auto rename failed: ", async () =>
          app.load.mergeThread(await api.threads.update({ id: threadId, title })),
        );
      }
      if (label && threadOf(threadId) && wantsLabel(threadId)) stores.threads.patch(threadId, { label });
    };
  };
}
