/*
 * Answers the requests that the agent sends over the connection, at once or later. An approval is
 * decided on the spot by the setup's callback, with its details gathered from the request and the
 * turn's open item. A question asked during a turn is parked in a map and announced as an event;
 * its reply comes later, from `submitAnswers` or, with empty answers, from `withdrawQuestions`.
 */
import { asObject, asString } from "../../../shared/loose.ts";
import { fallbackAnswers, parseUserInputQuestions } from "../../../shared/questions.ts";
import type { Connection, Params } from "./connection.ts";
import { changedFiles } from "./items.ts";
import type { Turn } from "./turn.ts";
import type { Answers, ApprovalRequest, CodexClientSetup } from "./types.ts";

type Id = string | number;

/** Answers what the agent asks: leave to go on, questions for the user, tools that we don't have. */
export class ServerRequests {
  readonly #setup: CodexClientSetup;
  readonly #connection: Connection;
  /** Questions that wait for the user: their requests by the id under which they were announced. */
  readonly #questions = new Map<string, Id>();

  constructor(setup: CodexClientSetup, connection: Connection) {
    this.#setup = setup;
    this.#connection = connection;
  }

  /** `folder` is where the agent works. */
  handle(id: Id, method: string, params: Params, turn: Turn | undefined, folder: string): void {
    switch (method) {
      case "item/commandExecution/requestApproval":
      case "execCommandApproval":
        this.#answerApproval(id, readApproval("command", params, turn, folder));
        break;
      case "item/fileChange/requestApproval":
      case "applyPatchApproval":
        this.#answerApproval(id, readApproval("file_change", params, turn, folder));
        break;
      case "item/tool/requestUserInput":
      case "tool/requestUserInput":
        this.#ask(id, params, turn);
        break;
      case "item/tool/call": {
        const text = "Dynamic tool calls are not supported in this desktop session.";
        this.#connection.answer(id, { result: { success: false, contentItems: [{ type: "inputText", text }] } });
        break;
      }
      default:
        this.#connection.answer(id, {
          error: { code: -32601, message: `Unsupported server request method: ${method}` },
        });
    }
  }

  submitAnswers(requestId: string, answers: Answers): void {
    const id = this.#questions.get(requestId);
    // Compared with undefined, not tested for truth, because 0 is a valid id.
    if (id === undefined) throw new Error("Pending user-input request not found.");
    // Deleted before the reply, so a second submission under the same id throws instead of
    // answering twice.
    this.#questions.delete(requestId);
    this.#connection.answer(id, { result: { answers } });
  }

  /** The agent stops waiting for answers when its turn ends, and never says so. */
  withdrawQuestions(turn: Turn): void {
    for (const [requestId, id] of this.#questions) {
      this.#connection.answer(id, { result: { answers: {} } });
      turn.emit({ type: "user_input.withdrawn", request_id: requestId });
    }
    this.#questions.clear();
  }

  #answerApproval(id: Id, request: Omit<ApprovalRequest, "threadId">): void {
    try {
      // Without a callback the result is undefined and becomes a decline. A callback that throws
      // ends in the catch, so the agent gets an error reply rather than none.
      const accepted = this.#setup.decideApproval?.({ ...request, threadId: this.#setup.threadId }) ?? false;
      this.#connection.answer(id, { result: { decision: accepted ? "accept" : "decline" } });
    } catch (error) {
      const message = error instanceof Error ? error.message : String(error);
      this.#connection.answer(id, { error: { code: -32000, message } });
    }
  }

  #ask(id: Id, params: Params, turn: Turn | undefined): void {
    const questions = parseUserInputQuestions(params.questions, { fillMissing: true });
    // Without a turn there is no callback to announce the questions to, so the fallback goes out
    // at once and nothing is parked.
    if (!turn) {
      this.#connection.answer(id, { result: { answers: fallbackAnswers(questions) } });
      return;
    }
    // Events carry the id as text, the reply needs the original: request 7 is announced as "7" and
    // answered as 7. Stored before the event, so that a listener may answer from within it.
    this.#questions.set(String(id), id);
    turn.emit({ type: "user_input.requested", request_id: String(id), questions });
  }
}

/** A request names the item that waits for leave, and often nothing more: the rest stands in the item. */
function readApproval(kind: ApprovalRequest["kind"], params: Params, turn: Turn | undefined, folder: string) {
  const item = turn?.openItem(params.itemId);
  // An argument list is joined for reading only: ["git", "status"] becomes "git status", and
  // arguments that contain spaces lose their bounds.
  const command = Array.isArray(params.command) ? params.command.join(" ") : params.command;
  // An open item takes precedence; `fileChanges`, keyed by path, counts only when the turn has
  // none.
  const files = item ? changedFiles(item) : Object.keys(asObject(params.fileChanges) ?? {});
  const root = asString(params.grantRoot);
  return {
    kind,
    command: kind === "command" ? (asString(command) ?? asString(item?.command) ?? "") : "",
    cwd: asString(params.cwd) ?? asString(item?.cwd) ?? folder,
    files: root ? [...files, root] : files,
  };
}
