/*
 * Keeps the answers to the agent's questions in the thread's state and sends them together.
 * Choosing or writing records one answer; submitting checks that none is missing, then answers the
 * waiting request or, without one, sends them as a prompt. The flag `submittingAnswers` keeps a
 * second submission out while one is under way.
 */
import {
  CUSTOM_ANSWER_OPTION,
  collectAnswers,
  formatAnswersPrompt,
  hasUnansweredQuestion,
  type RequestedInputAnswer,
  seedAnswers,
} from "../../shared/questions.ts";
import type { UserInputQuestion } from "../../shared/records/index.ts";
import type { App, ComposerController } from "../app.ts";
import { NO_QUESTIONS, type ThreadUi } from "../state/stores.ts";
import type { PromptQueue } from "./composerQueue.ts";

/** The question that is shown: questions may have gone since its number was stored. */
export const shownQuestion = ({ questions, questionIndex }: ThreadUi): number =>
  Math.max(0, Math.min(questionIndex, questions.length - 1));

type AnswerOperations = Pick<
  ComposerController,
  "chooseAnswer" | "writeAnswer" | "showQuestion" | "submitAnswers" | "dismissQuestions"
>;

export function createAnswers(app: App, queue: PromptQueue): AnswerOperations {
  const { api, log } = app;
  const { selection, threads } = app.stores;
  const openThread = () => selection.get().threadId;

  // Returns the option selected before the change, which lets `chooseAnswer` tell a first choice
  // from a confirmation.
  function record(threadId: string, { id }: UserInputQuestion, change: Partial<RequestedInputAnswer>) {
    const answers = seedAnswers(threads.of(threadId).questions, threads.of(threadId).answers);
    threads.patch(threadId, { answers: { ...answers, [id]: { ...answers[id]!, ...change } } });
    return answers[id]?.selectedOption;
  }

  // The state comes in as it was at the submit, so questions that arrive during the call don't mix
  // with these answers. A refusal returns early and leaves the questions on show.
  async function submit(threadId: string, { questions, answers, inputRequestId: requestId }: ThreadUi) {
    if (requestId) {
      const answersByQuestionId = collectAnswers(questions, answers);
      const { ok } = await api.sessions.submitUserInput({ threadId, requestId, answersByQuestionId });
      if (!ok) return log("Submit requested input failed.");
    } else {
      const options = app.composer.optionsOf(threadId);
      const input = formatAnswersPrompt(questions, answers);
      await queue.send(threadId, { id: crypto.randomUUID(), input, attachments: [], skills: [], options });
    }
    // The agent may have asked something new by now.
    if (threads.of(threadId).questions === questions) threads.patch(threadId, NO_QUESTIONS);
  }

  const operations: AnswerOperations = {
    chooseAnswer(question, label) {
      const threadId = openThread();
      if (!threadId) return;
      const before = record(threadId, question, { selectedOption: label });
      // With "Yes" selected, "No" only moves the selection; "No" again goes on to the next
      // question, or submits on the last. An option selected by the seeding is confirmed by its
      // first choice.
      if (before !== label) return;
      const ui = threads.of(threadId);
      const index = shownQuestion(ui);
      if (index < ui.questions.length - 1) operations.showQuestion(index + 1);
      else void operations.submitAnswers();
    },

    writeAnswer(question, text) {
      const threadId = openThread();
      if (threadId) record(threadId, question, { selectedOption: CUSTOM_ANSWER_OPTION, customValue: text });
    },

    showQuestion(index) {
      const threadId = openThread();
      if (threadId) threads.patch(threadId, { questionIndex: index });
    },

    async submitAnswers() {
      const threadId = openThread();
      const ui = threads.of(threadId);
      if (!threadId || ui.questions.length === 0 || ui.submittingAnswers) return;
      // Questions that nobody has touched may have no stored answer, so they are checked with
      // their seeded one.
      const answers = seedAnswers(ui.questions, ui.answers);
      if (hasUnansweredQuestion(ui.questions, answers)) {
        return log("Please answer all pending questions before sending.");
      }
      // Set before the first wait, so that a second call returns above.
      threads.patch(threadId, { submittingAnswers: true });
      await app.report("Submit requested input failed: ", submit(threadId, { ...ui, answers }));
      threads.patch(threadId, { submittingAnswers: false });
    },

    dismissQuestions() {
      const threadId = openThread();
      // While a request waits for its answer, the questions can't be dismissed.
      if (threadId && !threads.of(threadId).inputRequestId) threads.patch(threadId, NO_QUESTIONS);
    },
  };
  return operations;
}
