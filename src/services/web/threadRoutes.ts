/*
 * Maps method and path to handlers for a single thread, which they receive as a record rather than
 * an id. Changes to the record go to the repository, are announced through `onThreadsChanged` and
 * come back joined with the run state. Requests to the agent go to the session manager and are
 * answered with `ok` alone. Some of its methods are optional, and a missing one gives 501.
 */
import type { Thread } from "../../shared/records/index.ts";
import type { Routes } from "./api.ts";
import { failure, json, polled, unavailable } from "./replies.ts";
import { asHarnessId, asPrompt, asQueryNumber, asThreadStatus, readJsonBody } from "./requests.ts";

/**
 * `status` counts only for success: `outcome(false, 202)` still answers 409.
 */
const outcome = (ok: boolean, status = 200) => json(ok ? status : 409, { ok });
const noInput = failure(400, "input is required.");

export const threadRoutes: Routes<Thread> = {
  "GET /threads/:id": ({ sessionManager }, thread) => json(200, { thread: sessionManager.withRunState(thread) }),

  async "PATCH /threads/:id"({ onThreadsChanged, repository, request, sessionManager }, { id }) {
    const { title, color, harnessId, provider, status, pinned } = await readJsonBody(request);
    // Members of the wrong type become undefined instead of failing the request: `pinned: "yes"`
    // is dropped, while `pinned: false` is passed on.
    const thread = repository.updateThread({
      id,
      title: typeof title === "string" ? title : undefined,
      color: typeof color === "string" ? color : undefined,
      harnessId: asHarnessId(harnessId) ?? asHarnessId(provider),
      status: asThreadStatus(status),
      pinned: typeof pinned === "boolean" ? pinned : undefined,
    });
    onThreadsChanged?.();
    return json(200, { thread: sessionManager.withRunState(thread) });
  },

  "GET /threads/:id/messages"({ polledReads, query, request }, { id: threadId }) {
    // Text that is no finite number counts as absent, so "abc" asks for the same page as no
    // parameter.
    const beforeStreamSeq = asQueryNumber(query.get("beforeStreamSeq"));
    const userPromptCount = asQueryNumber(query.get("userPromptCount"));
    // Put off until `polled` needs it: when the browser already holds this version, no page is
    // read or turned into JSON.
    const read = () => polledReads.page({ threadId, beforeStreamSeq, userPromptCount });
    return polled(request, read, polledReads.pageVersion(threadId));
  },

  async "POST /threads/:id/archive"({ onThreadsChanged, repository, request, sessionManager }, { id }) {
    const { archived } = await readJsonBody(request);
    // No conversion here: the text "false" would count as true, so anything but a boolean is
    // refused.
    if (typeof archived !== "boolean") return failure(400, "archived must be a boolean.");
    const thread = repository.archiveThread(id, archived);
    onThreadsChanged?.();
    return json(200, { thread: sessionManager.withRunState(thread) });
  },

  async "POST /threads/:id/prompt"({ request, sessionManager }, { id }) {
    const prompt = asPrompt(await readJsonBody(request));
    // Blank input passes when there is at least one attachment.
    if (!prompt) return noInput;
    const { input, options, attachments, skills } = prompt;
    return outcome(await sessionManager.sendInput(id, input, options, attachments, skills), 202);
  },

  async "POST /threads/:id/steer"({ request, sessionManager }, { id }) {
    // Tested before the body is read, so a missing method gives 501 whatever was sent.
    if (!sessionManager.steerInput) return unavailable("Steer");
    const prompt = asPrompt(await readJsonBody(request));
    if (!prompt) return noInput;
    // `options` in the body have no effect here; only a prompt takes them.
    return outcome(await sessionManager.steerInput(id, prompt.input, prompt.attachments, prompt.skills), 202);
  },

  "POST /threads/:id/stop": ({ sessionManager }, { id }) =>
    sessionManager.stop ? outcome(sessionManager.stop(id)) : unavailable("Stop"),

  "POST /threads/:id/compact": async ({ sessionManager }, { id }) =>
    sessionManager.compactThread ? outcome(await sessionManager.compactThread(id)) : unavailable("Compact"),

  async "POST /threads/:id/review"({ request, sessionManager }, { id }) {
    if (!sessionManager.reviewThread) return unavailable("Review");
    const { instructions } = await readJsonBody(request);
    // Instructions are optional: anything but a text starts the review without them.
    const text = typeof instructions === "string" ? instructions : undefined;
    return outcome(await sessionManager.reviewThread(id, text));
  },
};
