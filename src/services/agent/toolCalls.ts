import { asList, asObject, asString, parseJson } from "../../shared/loose.ts";
import { parseUserInputQuestions } from "../../shared/questions.ts";
import type { UserInputQuestion } from "../../shared/records/index.ts";

const READING = ["read", "open", "search", "find", "glob", "list", "grep"];
const WRITING = ["edit", "write", "patch", "replace", "create", "delete"];

/** Guesses from a tool's name what a call of it does; reading words win. */
export function classifyToolIntent(tool: string): "read" | "write" | "other" {
  const name = tool.toLowerCase();
  if (READING.some((word) => name.includes(word))) return "read";
  return WRITING.some((word) => name.includes(word)) ? "write" : "other";
}

/** Whether a call of the tool is a question to the user. */
export function isUserInputRequestTool(tool: string): boolean {
  const name = tool.trim().toLowerCase();
  return name === "request_user_input" || name.endsWith(".request_user_input");
}

/** The questions of such a call. Tool servers differ in where they put them, and some send their input as JSON text. */
export function readToolQuestions(item: { id: string; [member: string]: unknown }): UserInputQuestion[] {
  const input = [item.input, item.arguments, item.params, item.parameters]
    .map((value) => asObject(typeof value === "string" ? parseJson(value) : value))
    .find((value) => value !== undefined);
  const questions = Array.isArray(input?.questions) ? input.questions : asList(item.questions);
  return parseUserInputQuestions(questions, { idPrefix: `${asString(item.id) ?? "request"}_` });
}
