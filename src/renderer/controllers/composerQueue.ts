import { composerOptionsKey } from "../../shared/harness/options.ts";
import type { App } from "../app.ts";
import { NO_QUESTIONS, type QueuedPrompt, type ThreadUi } from "../state/stores.ts";

const isBusy = ({ runStatus, queue }: ThreadUi) => runStatus === "running" || queue.some((prompt) => prompt.inFlight);

export type PromptQueue = ReturnType<typeof createQueue>;

/**
 * The prompts on their way to each thread's agent. A prompt stands in the queue until the core has taken it, and one at
 * a time is in flight: what is in flight is never sent again, and what fails is never lost.
 */
export function createQueue(app: App) {
  const { api, log } = app;
  const { threads } = app.stores;
  /** Per thread, the options with which its agent was started last. */
  const started = new Map<string, string>();

  const find = (threadId: string, promptId: string) => threads.of(threadId).queue.find(({ id }) => id === promptId);

  function mark(threadId: string, promptId: string, inFlight: boolean) {
    if (!find(threadId, promptId)) return;
    threads.patch(threadId, ({ queue }) => ({
      queue: queue.map((prompt) => (prompt.id === promptId ? { ...prompt, inFlight } : prompt)),
    }));
  }

  function remove(threadId: string, promptId: string) {
    if (!find(threadId, promptId)) return;
    threads.patch(threadId, ({ queue }) => ({ queue: queue.filter(({ id }) => id !== promptId) }));
  }

  async function deliver(threadId: string, { input, attachments, skills, options }: QueuedPrompt) {
    const { questions } = threads.of(threadId);
    threads.patch(threadId, { sending: true });
    try {
      const key = composerOptionsKey(options);
      if (started.get(threadId) !== key) {
        await api.sessions.start({ threadId, options });
        started.set(threadId, key);
      }
      const { ok } = await api.sessions.sendInput({ threadId, input, attachments, skills, options });
      if (!ok) throw new Error("The thread was stopped, or its project's folder is gone.");
    } finally {
      threads.patch(threadId, { sending: false });
    }
    app.conversation.showLocalPrompt(threadId, input, attachments);
    // Questions that no run waits for are answered by any prompt.
    const ui = threads.of(threadId);
    if (ui.questions === questions && questions.length > 0 && !ui.inputRequestId) threads.patch(threadId, NO_QUESTIONS);
  }

  /** Adds to the run under way. False, and a line in the log, when the core refuses. */
  async function steer(threadId: string, { input, attachments, skills }: QueuedPrompt, failure: string) {
    const reply = await app.report(`${failure}: `, api.sessions.steer({ threadId, input, attachments, skills }));
    if (reply?.ok) app.conversation.showLocalPrompt(threadId, input, attachments);
    else if (reply) log(`${failure}.`);
    return Boolean(reply?.ok);
  }

  const queue = {
    steer,

    async send(threadId: string, prompt: QueuedPrompt) {
      if (isBusy(threads.of(threadId))) {
        threads.patch(threadId, ({ queue }) => ({ queue: [...queue, prompt] }));
        return;
      }
      // Ahead of those that a failure has left waiting.
      threads.patch(threadId, ({ queue }) => ({ queue: [{ ...prompt, inFlight: true }, ...queue] }));
      try {
        await deliver(threadId, prompt);
      } finally {
        remove(threadId, prompt.id);
      }
      // Its run may have ended before the answer came.
      queue.drain(threadId);
    },

    drain(threadId: string) {
      const ui = threads.of(threadId);
      const [next] = ui.queue;
      if (!next || isBusy(ui)) return;
      mark(threadId, next.id, true);
      deliver(threadId, next).then(
        () => {
          remove(threadId, next.id);
          queue.drain(threadId);
        },
        (error) => {
          mark(threadId, next.id, false);
          log(`Queued send failed: ${error}`);
        },
      );
    },

    async steerQueued(threadId: string, promptId: string) {
      if (threads.of(threadId).runStatus !== "running") return log("Steer is only available while a run is active.");
      const prompt = find(threadId, promptId);
      if (!prompt || prompt.inFlight) return;
      mark(threadId, promptId, true);
      if (await steer(threadId, prompt, "Queued steer failed")) remove(threadId, promptId);
      else mark(threadId, promptId, false);
      // The run may have ended meanwhile, and left the queue alone.
      queue.drain(threadId);
    },

    cancel(threadId: string, promptId: string) {
      if (!find(threadId, promptId)?.inFlight) remove(threadId, promptId);
    },
  };
  return queue;
}
