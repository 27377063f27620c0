/*
 * Builds what the client sends when it starts, resumes or forks a thread and when it starts or
 * steers a turn, from the caller's options and input alone. Model, folder, approval policy and
 * sandbox go out with the thread and again with each turn, so a change to one of them concerns
 * both threadParams and turnParams.
 */
import type { Params } from "./connection.ts";
import type { CodexInputItem, CodexRequestOptions } from "./types.ts";

/** Tells every agent how to propose work that can run side by side. */
export const SUBTHREAD_PROPOSAL_INSTRUCTIONS = [
  "When a task is large and can be split into independent parallel workstreams, proactively emit one machine-readable proposal block.",
  "Prefer this for tasks expected to touch multiple files, multiple concerns, implementation + tests/docs, or any work that can be done concurrently.",
  "Do not emit this for clearly single-threaded or tiny tasks.",
  "Format exactly as XML-like tags with JSON content:",
  '<subthread_proposal_v1>{"reason":"...","parentGoal":"...","tasks":[{"key":"...","title":"...","prompt":"...","expectedOutput":"..."}]}</subthread_proposal_v1>',
  "Use at most 8 tasks. Keep keys unique and lowercase. Do not emit this block for small tasks.",
].join("\n");

/** What starting, resuming and forking a thread have in common. */
export function threadParams(options: CodexRequestOptions): Params {
  // A missing model is sent as null; undefined would vanish from the JSON.
  return {
    cwd: options.workingDirectory,
    model: options.model ?? null,
    sandbox: options.sandboxMode,
    approvalPolicy: options.approvalPolicy,
    config: { features: { collaboration_modes: true, js_repl: true }, web_search: options.webSearchMode },
  };
}

export function personality(options: CodexRequestOptions): "pragmatic" | null {
  return options.collaborationMode === "plan" ? "pragmatic" : null;
}

export function turnParams(threadId: string, input: CodexInputItem[], options: CodexRequestOptions): Params {
  return {
    threadId,
    input: wireInput(input),
    approvalPolicy: options.approvalPolicy,
    model: options.model ?? null,
    effort: options.modelReasoningEffort,
    summary: "auto",
    sandboxPolicy: sandboxPolicy(options),
    personality: personality(options),
    cwd: options.workingDirectory,
  };
}

/**
 * Only images change shape. Anything that is neither text nor image goes by type, name and path,
 * so a new kind of input without these needs a case of its own.
 */
export function wireInput(input: CodexInputItem[]): Params[] {
  return input.map((item) => {
    switch (item.type) {
      case "text":
        return { type: "text", text: item.text };
      case "local_image":
        return { type: "localImage", path: item.path };
      default:
        return { type: item.type, name: item.name, path: item.path };
    }
  });
}

/**
 * A thread is given its sandbox by mode name, a turn by this object. networkAccessEnabled counts
 * only in the default case, where the working folder is the one writable root listed.
 */
function sandboxPolicy(options: CodexRequestOptions): Params {
  switch (options.sandboxMode) {
    case "danger-full-access":
      return { type: "dangerFullAccess" };
    case "read-only":
      return { type: "readOnly", access: { type: "fullAccess" } };
    default:
      return {
        type: "workspaceWrite",
        networkAccess: options.networkAccessEnabled,
        writableRoots: [options.workingDirectory],
      };
  }
}
