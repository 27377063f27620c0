/*
 * Carries what a person writes from the draft to the core, and back again when that fails.
 * Answers, images, naming and the queue come from factories of their own, which are joined here
 * into a single controller. Sending and steering both `take` the draft first, which empties it,
 * then hand the prompt to the queue; on failure `giveBack` restores it. Both keep the id of the
 * thread that was open at the call, so a later change of selection doesn't redirect them.
 */
import { findHarnessDescriptor, resolveHarnessId } from "../../shared/harness/lookups.ts";
import { getDefaultComposerOptions } from "../../shared/harness/options.ts";
import type { ComposerOptions } from "../../shared/records/index.ts";
import type { App, ComposerController, ComposerView } from "../app.ts";
import { mentionableIn } from "../composer/mentionable.ts";
import { planPrompt, writePrompt } from "../composer/prompt.ts";
import { threadsById } from "../state/lookups.ts";
import { createAnswers } from "./composerAnswers.ts";
import { createImages } from "./composerImages.ts";
import { rememberComposer } from "./composerMemory.ts";
import { createNaming } from "./composerNaming.ts";
import { createQueue } from "./composerQueue.ts";

export function createComposer(app: App): ComposerController {
  const { api, log, stores } = app;
  const { catalog, drafts, selection, settings, threads } = stores;
  const queue = createQueue(app);
  const images = createImages(app);
  const findName = createNaming(app);
  /** Threads that were stopped while a prompt was on its way to them. */
  const stopped = new Set<string>();
  let view: ComposerView | undefined;
  const openThread = () => selection.get().threadId;

  // Stores the full set, not just the change: from then on the thread no longer follows its parent
  // or the settings.
  function setOptions(threadId: string, change: ComposerOptions) {
    drafts.patch(threadId, { options: { ...controller.optionsOf(threadId), ...change } });
  }

  /** Takes the thread's draft out of the composer; `giveBack` puts it before whatever was written meanwhile. */
  async function take(threadId: string) {
    // Images still being read belong to this prompt. With none, there is no pause before the draft
    // is emptied, so a second press finds it empty and sends nothing.
    const unread = images.reading(threadId);
    if (unread) await unread;
    const draft = drafts.of(threadId);
    const { text, attachments, files } = draft;
    // Mentioned files alone make no prompt.
    if (!text.trim() && attachments.length === 0) return undefined;
    const { words, prompt } = writePrompt(draft, mentionableIn(stores, threadId));
    drafts.patch(threadId, { text: "", attachments: [], files: [] });
    return {
      words,
      prompt: { ...prompt, options: controller.optionsOf(threadId) },
      // If "First" was taken and "Second" written since, the draft becomes two lines with "First"
      // on top; a file that is in both lists appears once.
      giveBack: () =>
        drafts.patch(threadId, (now) => ({
          text: [text, now.text].filter(Boolean).join("\n"),
          attachments: [...attachments, ...now.attachments],
          files: [...new Set([...files, ...now.files])],
        })),
    };
  }

  if (app.mode.kind === "main" && globalThis.indexedDB) {
    void app.report("Unsent prompts could not be kept: ", rememberComposer(app));
  }

  const controller: ComposerController = {
    ...createAnswers(app, queue),

    // The thread's own choice comes first, then the options of a parent on the same harness, then
    // the defaults. The parent is asked through this same method, so a grandchild without a choice
    // of its own can reach up to its grandparent's.
    optionsOf(threadId) {
      const chosen = drafts.of(threadId).options;
      if (chosen) return chosen;
      const threads = threadsById(catalog.get().threads);
      const thread = threads.get(threadId ?? "");
      const { current } = settings.get();
      if (!thread) return getDefaultComposerOptions(current, current.defaultHarnessId);
      const harnessId = resolveHarnessId(thread);
      // A sub-thread or fork goes on with what its parent was allowed.
      const parent = threads.get(thread.parentThreadId ?? "");
      if (parent && resolveHarnessId(parent) === harnessId) return controller.optionsOf(parent.id);
      return getDefaultComposerOptions(current, harnessId);
    },

    setOptions(change) {
      const threadId = openThread();
      if (threadId) setOptions(threadId, change);
    },

    setText(text, { focus, caret } = {}) {
      const threadId = openThread();
      if (!threadId) return;
      // A caret of 0 also asks for focus, hence the comparison with undefined.
      const takesFocus = focus || caret !== undefined;
      // Before the text changes, so that this can be undone.
      if (takesFocus) view?.focus();
      drafts.patch(threadId, { text });
      if (takesFocus) view?.focus(caret ?? text.length);
    },

    edit: (threadId, text) => drafts.patch(threadId, { text }),

    mentionFile(threadId, path) {
      drafts.patch(threadId, ({ files }) => ({ files: files.includes(path) ? files : [...files, path] }));
    },

    async attach(files) {
      const threadId = openThread();
      const harness = findHarnessDescriptor(app.selection.harnessId());
      if (!harness?.capabilities.includes("attachments")) log(`${harness?.label} takes no images.`);
      else if (threadId) await images.add(threadId, files);
    },

    removeAttachment(threadId, attachmentId) {
      drafts.patch(threadId, ({ attachments }) => ({
        attachments: attachments.filter(({ id }) => id !== attachmentId),
      }));
    },

    focus: () => view?.focus(),

    attachView(attached) {
      view = attached;
      return () => {
        // A new view may attach before the old one leaves; the old one's cleanup must not remove
        // it.
        if (view === attached) view = undefined;
      };
    },

    async send() {
      const threadId = openThread();
      const taken = threadId && (await take(threadId));
      if (!taken) return;
      if (threads.of(threadId).runStatus !== "running") app.conversation.scrollToEnd();
      // Looked up before the prompt goes out. The function that it may return runs only after the
      // send has succeeded, so a failed prompt names nothing.
      const nameThread = findName(threadId, taken.words, taken.prompt.options);
      // Forgets an earlier stop, so that only one made from here on silences a failure.
      stopped.delete(threadId);
      try {
        await queue.send(threadId, taken.prompt);
      } catch (error) {
        taken.giveBack();
        if (!stopped.has(threadId)) log(`Send failed: ${error}`);
        return;
      }
      await nameThread?.();
    },

    async steer() {
      const threadId = openThread();
      if (!threadId) return;
      if (threads.of(threadId).runStatus !== "running") return controller.send();
      const taken = await take(threadId);
      if (taken) app.conversation.scrollToEnd();
      // A false result means that the steer didn't get through, and the text returns to the draft
      // of its thread.
      if (taken && !(await queue.steer(threadId, taken.prompt, "Steer failed"))) taken.giveBack();
    },

    async stop() {
      const threadId = openThread();
      if (!threadId) return;
      // Marked before the call, because the held-up prompt may be refused before the stop is
      // answered.
      stopped.add(threadId);
      const reply = await app.report("Stop failed: ", api.sessions.stop({ threadId }));
      if (reply && !reply.ok) log("Stop failed. Session may already be stopped.");
    },

    sendPrompt: queue.send,
    drainQueue: queue.drain,
    steerQueued: (threadId, prompt) => queue.steerQueued(threadId, prompt.id),
    cancelQueued: queue.cancel,

    async buildPlan(planId) {
      const plan = app.conversation.findPlan(planId);
      if (!plan) return;
      // Comes before the options are read below, so that the prompt carries the coding mode. The
      // mode also stays in force for the thread's later prompts.
      setOptions(plan.threadId, { collaborationMode: "coding" });
      await queue.send(plan.threadId, {
        id: crypto.randomUUID(),
        input: planPrompt(plan),
        attachments: [],
        skills: [],
        options: controller.optionsOf(plan.threadId),
      });
    },

    async summarize() {
      const threadId = openThread();
      if (!threadId) return;
      const reply = await app.report("Thread compact failed: ", api.sessions.compact({ threadId }));
      if (reply && !reply.ok) log("There is nothing to summarize in this thread yet.");
    },

    async review() {
      const threadId = openThread();
      if (!threadId) return log("Open or select a thread before starting review.");
      const reply = await app.report("Thread review failed: ", api.sessions.reviewThread({ threadId }));
      if (reply && !reply.ok) log("Thread review failed to start.");
    },
  };
  return controller;
}
