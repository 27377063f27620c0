/*
 * Shows one of the agent's pending questions with its options, a field for an own answer, and
 * buttons to move between questions and submit. Which question is shown and what was answered are
 * read from the thread's record; clicks and typing go to the composer controller, and the card
 * renders again from the changed record. It holds no answer state itself. The data-chosen marks on
 * the elements tell the effect below where to put the focus when another question appears.
 */
import { ChevronLeft, ChevronRight, CornerDownLeft, X } from "lucide-react";
import { type KeyboardEvent, useEffect, useRef } from "react";
import { CUSTOM_ANSWER_OPTION, hasUnansweredQuestion, seedAnswers } from "../../shared/questions.ts";
import { Button, classes, IconButton } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { shownQuestion } from "../controllers/composerAnswers.ts";
import { isEditableTarget } from "../input/editable.ts";
import { useRecord } from "../state/store.ts";
import { StopButton } from "./SendButtons.tsx";
import "./question.css";

/** What the agent asks, one question at a time, in place of the text box. */
export function QuestionCard({ threadId }: { threadId: string }) {
  const app = useApp();
  const { composer } = app;
  const ui = useRecord(app.stores.threads, threadId);
  const { questions, submittingAnswers } = ui;
  // The lookup by question id below relies on this having an entry for each question, including
  // those nobody has answered yet.
  const answers = seedAnswers(questions, ui.answers);
  const index = shownQuestion(ui);
  // Needs at least one question. Composer mounts the card only while the list is not empty.
  const question = questions[index]!;
  // The own text is shown only while the custom option is the selected one; with a listed option
  // chosen, the field appears empty.
  const { selectedOption, customValue } = answers[question.id]!;
  const isLast = index === questions.length - 1;
  const card = useRef<HTMLFieldSetElement>(null);

  // The keyboard goes along from question to question, unless somebody writes elsewhere.
  useEffect(() => {
    const { activeElement } = document;
    // An editable element inside the card, such as the answer field, does not count as elsewhere,
    // so the focus can still move on from it.
    const isElsewhere = isEditableTarget(activeElement) && !card.current!.contains(activeElement);
    // If nothing is chosen yet for the question, no element carries the mark and the focus stays
    // where it is.
    if (question.id && !isElsewhere) card.current!.querySelector<HTMLElement>("[data-chosen]")?.focus();
  }, [question.id]);

  // Listens on the whole fieldset, so the arrows work from the options and from the answer field
  // alike. They move only the focus; an option is chosen by pressing it.
  function move(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // Read from the page on each key press, in document order: the options first, then the answer
    // field.
    const steps = [...card.current!.querySelectorAll<HTMLElement>(".question-option, .question-own")];
    // With three options and the field there are four steps: down from the field gives (3 + 1) % 4
    // = 0, the first option, and up from the first gives -1, the field. If the focus is on another
    // button, indexOf is -1 and down leads to the first option.
    steps.at((steps.indexOf(document.activeElement as HTMLElement) + step) % steps.length)?.focus();
  }

  return (
    <fieldset
      ref={card}
      className="question"
      aria-label={question.header}
      onKeyDown={move}
      disabled={submittingAnswers}
    >
      <header className="question-header">
        <h2>
          {question.header}
          {questions.length > 1 && ` (${index + 1}/${questions.length})`}
        </h2>
        {questions.length > 1 && (
          <>
            <IconButton
              size="small"
              label="Previous question"
              tooltipSide="above"
              disabled={index === 0}
              onClick={() => composer.showQuestion(index - 1)}
            >
              <ChevronLeft />
            </IconButton>
            <IconButton
              size="small"
              label="Next question"
              tooltipSide="above"
              disabled={isLast}
              onClick={() => composer.showQuestion(index + 1)}
            >
              <ChevronRight />
            </IconButton>
          </>
        )}
        {!ui.inputRequestId && (
          <IconButton
            size="small"
            label="Dismiss questions"
            description="Write a prompt instead."
            tooltipSide="above"
            onClick={() => composer.dismissQuestions()}
          >
            <X />
          </IconButton>
        )}
      </header>
      <p className="question-text">{question.question}</p>
      {question.options.map(({ label, description }) => (
        <button
          key={label}
          type="button"
          aria-pressed={label === selectedOption}
          data-chosen={label === selectedOption || undefined}
          className={classes("question-option", label === selectedOption && "is-active")}
          onClick={() => composer.chooseAnswer(question, label)}
        >
          <span className="question-mark" aria-hidden="true" />
          <span>{label}</span>
          {description && <span className="question-description">{description}</span>}
        </button>
      ))}
      <footer className="question-footer">
        <input
          key={question.id}
          type="text"
          className="question-own"
          placeholder="Write your own response..."
          aria-label="Your own response"
          data-chosen={selectedOption === CUSTOM_ANSWER_OPTION || undefined}
          value={selectedOption === CUSTOM_ANSWER_OPTION ? customValue : ""}
          onChange={(event) => composer.writeAnswer(question, event.target.value)}
          onKeyDown={(event) => {
            // Enter during composition only confirms the input method's text. A held key is
            // ignored too, or it would run through several questions and on to submitting.
            if (event.key !== "Enter" || event.nativeEvent.isComposing || event.repeat) return;
            // On any question but the last, Enter goes to the next one, so the answers can be
            // written without leaving the keyboard.
            if (isLast) void composer.submitAnswers();
            else composer.showQuestion(index + 1);
          }}
        />
        {ui.runStatus === "running" && <StopButton kind="outline" />}
        <Button
          kind="primary"
          className="send-button"
          busy={submittingAnswers}
          disabled={hasUnansweredQuestion(questions, answers)}
          onClick={() => void composer.submitAnswers()}
        >
          Submit
          <CornerDownLeft />
        </Button>
      </footer>
    </fieldset>
  );
}
