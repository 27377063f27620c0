/*
 * Turns session events into the state of each thread's run and plays the sounds that go with it.
 * How a run went is held back in a private map when its phase arrives, and reaches the thread
 * store only when the core reports the run idle. Questions take a path of their own: they are
 * merged into the thread until they are answered, the run is stopped, or a run ends with a request
 * still open.
 */
import { isCodexAuthErrorText } from "../../shared/activity.ts";
import { parseUserInputQuestions, sameQuestion, upsertQuestions } from "../../shared/questions.ts";
import type { SessionEvent, SessionEventData } from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { threadsById } from "../state/lookups.ts";
import { NO_QUESTIONS } from "../state/stores.ts";

/** What events mean outside the timeline, for every thread: how its run ended, what its agent asks, marks and sounds. */
export function createRunFollower(app: App) {
  const { catalog, threads, conversation } = app.stores;
  // Holds the latest outcome for a thread until its run is idle. A later "running" removes it, so
  // failed, running, completed ends as completed.
  const outcomes = new Map<string, "completed" | "failed">();
  const isOpen = (threadId: string) => conversation.get().threadId === threadId;

  function closeQuestions(threadId: string) {
    const { awaitingInput, questions, inputRequestId } = threads.of(threadId);
    if (awaitingInput || inputRequestId || questions.length > 0) threads.patch(threadId, NO_QUESTIONS);
  }

  function ask(threadId: string, data: SessionEventData) {
    const { awaitingInput, questions, inputRequestId } = threads.of(threadId);
    // A repeated question must not look like a new one. If two are open and the event brings one
    // of them unchanged, the merged list has the same length and equal entries, and the old array
    // is kept.
    const merged = upsertQuestions(questions, parseUserInputQuestions(data.questions));
    const isNew =
      merged.length !== questions.length || merged.some((question, at) => !sameQuestion(question, questions[at]!));
    // A missing or blank request id leaves the earlier one in place.
    threads.patch(threadId, {
      awaitingInput: true,
      questions: isNew ? merged : questions,
      inputRequestId: data.requestId?.trim() || inputRequestId,
    });
    // `awaitingInput` was read before the patch, so log and sound come only when a thread begins
    // to wait, not with each further question, and not for the thread that is open.
    if (awaitingInput || isOpen(threadId)) return;
    const thread = threadsById(catalog.get().threads).get(threadId);
    app.log(`Thread awaiting input: ${thread?.title ?? threadId}`);
    app.sound.attention();
  }

  function followQuestion(threadId: string, data: SessionEventData) {
    const isAnswered = data.phase === "completed" || data.status === "completed" || data.status === "failed";
    if (isAnswered) closeQuestions(threadId);
    else ask(threadId, data);
  }

  /** The core says that nothing is left to do; the events before told how it went. */
  function endRun(threadId: string) {
    // Taken out as it is read, so a second idle event finds no outcome and plays no second sound.
    const outcome = outcomes.get(threadId);
    outcomes.delete(threadId);
    // Nobody waits for these answers any more. Questions without a request are answered by a prompt.
    if (threads.of(threadId).inputRequestId) closeQuestions(threadId);
    if (outcome) threads.patch(threadId, { runStatus: outcome });
    if (outcome === "completed") {
      threads.patch(threadId, { completionFlash: true, finished: !isOpen(threadId) });
      app.sound.completed();
    }
    // Runs after every end, also a failed or stopped one, and after the status has been set.
    app.composer.drainQueue(threadId);
  }

  return {
    followQuestion,

    // The phase is handled before the run state, so one event that carries both "completed" and
    // "idle" still ends as completed. A question's own "completed" goes to `followQuestion` and
    // never counts as the outcome of the run.
    follow({ threadId, type, payload, data }: SessionEvent) {
      const { category, phase, runState } = data ?? {};
      if (category === "user_input_request") followQuestion(threadId, data!);
      else if (phase === "completed" || phase === "failed") outcomes.set(threadId, phase);
      else if (phase === "running") outcomes.delete(threadId);
      else if (phase === "stopped") {
        // A stopped run leaves no outcome, hence no completion mark and no sound.
        outcomes.delete(threadId);
        closeQuestions(threadId);
      }

      if (runState === "idle") endRun(threadId);
      else if (runState) threads.patch(threadId, { finished: false });

      if (data?.authRequired || (type === "stderr" && isCodexAuthErrorText(payload))) app.readiness.codexSignInNeeded();
    },
  };
}
