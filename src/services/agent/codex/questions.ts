import { asList, asObject, asString } from "../../../shared/loose.ts";
import type { UserInputQuestion } from "../../../shared/records/index.ts";
import type { Params } from "./connection.ts";

export type Answers = Record<string, { answers: string[] }>;

/** The questions of a request, with something to show wherever the agent left a gap. */
export function readQuestions(params: Params): UserInputQuestion[] {
  return records(params.questions).map((question, index) => ({
    id: asString(question.id) ?? `question_${index + 1}`,
    header: asString(question.header) ?? `Question ${index + 1}`,
    question: asString(question.question) ?? "Please choose an option.",
    options: records(question.options).map((option) => {
      const description = asString(option.description);
      return { label: asString(option.label) ?? "Continue", ...(description && { description }) };
    }),
  }));
}

/** The first option of each question: what the agent gets when nobody is there to answer. */
export function fallbackAnswers(questions: UserInputQuestion[]): Answers {
  return Object.fromEntries(questions.map(({ id, options }) => [id, { answers: [options[0]?.label ?? "Continue"] }]));
}

function records(value: unknown): Params[] {
  return asList(value)
    .map(asObject)
    .filter((entry) => entry !== undefined);
}
