// Questions that an agent asks during a run: reading them, and the answers that a person gives.
import { asList, asObject, asString } from "./loose.ts";
import type { UserInputQuestion } from "./records/index.ts";

interface QuestionReading {
  /** Begins the ids of questions that have none: "PREFIXquestion_1". */
  idPrefix?: string;
  /** The agent waits for an answer to each question, so one without a text or a label gets a stand-in. */
  fillMissing?: boolean;
}

/** Reads a list of questions. Without `fillMissing`, questions without a text and options without a label are left out. */
export function parseUserInputQuestions(
  value: unknown,
  { idPrefix = "", fillMissing = false }: QuestionReading = {},
): UserInputQuestion[] {
  const entries = asList(value).map(asObject);
  const questions: UserInputQuestion[] = [];
  for (const [index, entry] of (fillMissing ? entries.filter(Boolean) : entries).entries()) {
    const question = asString(entry?.question) ?? (fillMissing ? "Please choose an option." : undefined);
    if (!entry || !question) continue;
    questions.push({
      id: asString(entry.id) ?? `${idPrefix}question_${index + 1}`,
      header: asString(entry.header) ?? `Question ${index + 1}`,
      question,
      options: asList(entry.options).flatMap((option) => readOption(asObject(option), fillMissing)),
    });
  }
  return questions;
}

function readOption(option: Record<string, unknown> | undefined, fillMissing: boolean): UserInputQuestion["options"] {
  const label = asString(option?.label) ?? (option && fillMissing ? "Continue" : undefined);
  const description = asString(option?.description);
  return label ? [{ label, ...(description ? { description } : {}) }] : [];
}

export function sameQuestion(a: UserInputQuestion, b: UserInputQuestion): boolean {
  return (
    a.id === b.id &&
    a.header === b.header &&
    a.question === b.question &&
    a.options.length === b.options.length &&
    a.options.every(
      (option, index) =>
        option.label === b.options[index]!.label && option.description === b.options[index]!.description,
    )
  );
}

/** Merges by id: a known question is replaced in its place, a new one goes to the end. */
export function upsertQuestions(current: UserInputQuestion[], incoming: UserInputQuestion[]): UserInputQuestion[] {
  if (incoming.length === 0) return current;
  const merged = [...current];
  for (const question of incoming) {
    const known = merged.findIndex((candidate) => candidate.id === question.id);
    if (known < 0) merged.push(question);
    else merged[known] = question;
  }
  return merged;
}

/** As `selectedOption`: the answer is the person's own text. */
export const CUSTOM_ANSWER_OPTION = "__custom__";

export interface RequestedInputAnswer {
  selectedOption: string;
  customValue: string;
}

type RequestedInputAnswers = Readonly<Record<string, RequestedInputAnswer>>;

/** Each question starts with its first option chosen. Gives the same map back when nothing was missing or left over. */
export function seedAnswers(questions: UserInputQuestion[], answers: RequestedInputAnswers): RequestedInputAnswers {
  const ids = new Set(questions.map((question) => question.id));
  if (Object.keys(answers).length === ids.size && questions.every(({ id }) => Object.hasOwn(answers, id)))
    return answers;
  return Object.fromEntries(
    questions.map(({ id, options }) => [
      id,
      (Object.hasOwn(answers, id) ? answers[id] : undefined) ?? {
        selectedOption: options[0]?.label ?? CUSTOM_ANSWER_OPTION,
        customValue: "",
      },
    ]),
  );
}

/** What will be sent for a question; an empty text means that it isn't answered yet. */
function answerText(answer: RequestedInputAnswer | undefined): string {
  if (!answer) return "";
  return (answer.selectedOption === CUSTOM_ANSWER_OPTION ? answer.customValue : answer.selectedOption).trim();
}

export function hasUnansweredQuestion(questions: UserInputQuestion[], answers: RequestedInputAnswers): boolean {
  return questions.some((question) => !answerText(answers[question.id]));
}

/** The answers as the core takes them for a request with an id. */
export function collectAnswers(
  questions: UserInputQuestion[],
  answers: RequestedInputAnswers,
): Record<string, string[]> {
  return Object.fromEntries(questions.map((question) => [question.id, [answerText(answers[question.id])]]));
}

/** The answers as a prompt, for an agent that asked without waiting. */
export function formatAnswersPrompt(questions: UserInputQuestion[], answers: RequestedInputAnswers): string {
  const lines = questions.map((question) => `- ${question.header}: ${answerText(answers[question.id])}`);
  return ["Answers to requested questions:", ...lines].join("\n");
}

/** What an agent is told when nobody can be asked: each question's first option. */
export function fallbackAnswers(questions: UserInputQuestion[]): Record<string, { answers: string[] }> {
  return Object.fromEntries(questions.map(({ id, options }) => [id, { answers: [options[0]?.label ?? "Continue"] }]));
}
