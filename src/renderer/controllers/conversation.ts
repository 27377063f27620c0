import { parseStoredActivityEvent } from "../../shared/activity.ts";
import type { MessageEvent, MessagePage, SessionEvent } from "../../shared/records/index.ts";
import { cleanConversationText } from "../../shared/terminalText.ts";
import type { App, ConversationController, Plan, TimelineView } from "../app.ts";
import {
  cutPage,
  forgetOldest,
  isStored,
  supersedes,
  withEvents,
  withLocalPrompt,
  withNewestPage,
  withOlderPage,
} from "../conversation/entries.ts";
import { listPlans } from "../conversation/plans.ts";
import { createRunFollower } from "./conversationRuns.ts";

/** Prompts in a page of the log, each with all that followed it. */
const PAGE_PROMPTS = 3;
/** The timeline changes at most this often, however much an agent writes. */
const BATCH_MS = 60;

export function createConversation(app: App): ConversationController {
  const { api, stores } = app;
  const { conversation, threads } = stores;
  const runs = createRunFollower(app);
  /** Events of the open thread that the timeline doesn't show yet. */
  let waiting: SessionEvent[] = [];
  let batch: ReturnType<typeof setTimeout> | undefined;
  let nextBatch = 0;
  let activation = 0;
  let view: TimelineView | undefined;
  let viewedPlans: Plan[] = [];

  function showWaiting() {
    clearTimeout(batch);
    batch = undefined;
    const start = performance.now();
    nextBatch = start + BATCH_MS;
    // While the page is on its way they wait for it.
    if (conversation.get().phase !== "ready") return;
    const events = waiting;
    waiting = [];
    conversation.set((state) => withEvents(state, events));
    letOldestGo();
    // By then the page is drawn. One that takes long, as a table of a thousand rows, leaves time for the person too.
    queueMicrotask(() => {
      nextBatch = Math.max(nextBatch, start + 4 * (performance.now() - start));
    });
  }

  /** Not while somebody reads further up. */
  function letOldestGo() {
    const { threadId } = conversation.get();
    if (!threadId || threads.of(threadId).loadingOlder || !controller.isAtEnd()) return;
    const shorter = forgetOldest(conversation.get());
    if (!shorter) return;
    conversation.set(shorter.conversation);
    threads.patch(threadId, { hasOlder: true, olderCursor: shorter.olderCursor });
  }

  /** The agent still waits for an answer: its questions stand in the log, above all prompts that came in meanwhile. */
  async function restoreQuestions(threadId: string, newest: MessagePage) {
    const isMissing = () => {
      const { awaitingInput, questions } = threads.of(threadId);
      return awaitingInput && questions.length === 0;
    };
    for (let page = newest; isMissing(); ) {
      for (const message of page.events) {
        const data = parseStoredActivityEvent(message)?.data;
        if (data?.category === "user_input_request") runs.followQuestion(threadId, data);
      }
      if (!page.hasMore || !isMissing()) return;
      const beforeStreamSeq = page.nextBeforeStreamSeq;
      page = await api.threads.events({ threadId, beforeStreamSeq, userPromptCount: PAGE_PROMPTS });
    }
  }

  async function open(threadId: string, isCurrent: () => boolean) {
    const page = await api.threads.events({ threadId, userPromptCount: PAGE_PROMPTS }).catch((error) => {
      if (isCurrent()) conversation.set({ phase: "failed" });
      throw error;
    });
    if (!isCurrent()) return;
    controller.applyPage(threadId, page, "replace");
    await api.sessions.start({ threadId, options: app.composer.optionsOf(threadId) });
  }

  const controller: ConversationController = {
    async activate(threadId) {
      const turn = ++activation;
      waiting = [];
      conversation.set({ threadId, phase: threadId ? "loading" : "empty", messages: [], activity: [], drafts: [] });
      if (!threadId) return;
      // Where the last visit had got to in the log says nothing about the page to come.
      threads.patch(threadId, { finished: false, loadingOlder: false, hasOlder: false, olderCursor: undefined });
      await app.report(
        "Thread startup failed: ",
        open(threadId, () => turn === activation),
      );
    },

    applyPage(threadId, given, mode) {
      const page = cutPage(given);
      threads.patch(threadId, { hasOlder: page.hasMore, olderCursor: page.nextBeforeStreamSeq });
      if (conversation.get().threadId !== threadId) return;
      if (mode === "prepend") {
        conversation.set((state) => withOlderPage(state, page));
        return;
      }
      conversation.set((state) => withNewestPage(state, page, waiting));
      waiting = [];
      void app.report("Load questions failed: ", restoreQuestions(threadId, page));
    },

    async loadOlder(threadId) {
      const { hasOlder, loadingOlder, olderCursor: beforeStreamSeq } = threads.of(threadId);
      if (!hasOlder || loadingOlder || beforeStreamSeq === undefined) return;
      const turn = activation;
      threads.patch(threadId, { loadingOlder: true });
      const page = await app.report(
        "Load older history failed: ",
        api.threads.events({ threadId, beforeStreamSeq, userPromptCount: PAGE_PROMPTS }),
      );
      // A thread that was opened anew meanwhile starts from its newest page again.
      if (turn !== activation) return;
      if (page) controller.applyPage(threadId, page, "prepend");
      threads.patch(threadId, { loadingOlder: false });
    },

    handleEvent(event) {
      runs.follow(event);
      if (event.threadId !== conversation.get().threadId || conversation.get().phase === "failed") return;
      if (supersedes(event, waiting.at(-1))) waiting.pop();
      waiting.push(event);
      // A person's own prompt shows at once.
      if (event.data?.message) showWaiting();
      else batch ??= setTimeout(showWaiting, nextBatch - performance.now());
    },

    showLocalPrompt(threadId, input, attachments) {
      if (conversation.get().threadId !== threadId) return;
      showWaiting();
      const prompt: MessageEvent = {
        id: crypto.randomUUID(),
        threadId,
        role: "user",
        content: cleanConversationText(input).trim(),
        attachments,
        ts: new Date().toISOString(),
        streamSeq: 0,
      };
      conversation.set((state) => withLocalPrompt(state, prompt));
      // Wherever they were reading: now they want to see what comes of it.
      view?.scrollToEnd();
    },

    async forkFrom(message) {
      await app.report("Fork thread failed: ", async () => {
        if (!isStored(message)) throw new Error("The prompt is not stored yet.");
        const thread = await api.threads.fork({ id: message.threadId, upToStreamSeq: message.streamSeq });
        app.load.mergeThread(thread);
        app.selection.openThread(thread.projectId, thread.id);
      });
    },

    findPlan: (planId) => [...listPlans(conversation.get()), ...viewedPlans].find((plan) => plan.id === planId),

    openPlanViewer(planId) {
      const plans = listPlans(conversation.get());
      if (!plans.some((plan) => plan.id === planId)) return;
      viewedPlans = plans;
      void app.report("Plan pop-out failed: ", async () => {
        const { openPlanViewer } = await import("../popouts/planViewer.tsx");
        openPlanViewer(app, plans, planId);
      });
    },

    async approveSubthreads(runId) {
      await app.report("Starting sub-threads failed: ", async () => {
        const { ok } = await api.orchestration.approveProposal({ runId });
        if (!ok) throw new Error("The proposal is no longer there.");
      });
    },

    attachView(attached) {
      view = attached;
      return () => {
        if (view === attached) view = undefined;
      };
    },

    isAtEnd: () => view?.isAtEnd() ?? true,
    scrollToEnd: () => view?.scrollToEnd(),
    turnPage: (step) => view?.turnPage(step),

    dispose() {
      clearTimeout(batch);
    },
  };
  return controller;
}
