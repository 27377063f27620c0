import type { CodexThreadOptions, UserInputQuestion } from "../../../shared/records/index.ts";

/** One piece of a prompt. */
export type CodexInputItem =
  | { type: "text"; text: string }
  | { type: "local_image"; path: string }
  | { type: "skill"; name: string; path: string }
  | { type: "mention"; name: string; path: string };

/** A piece of the agent's work. Texts are the agent's own, only trimmed; statuses read "in_progress", "declined" ... */
export type CodexStreamItem =
  | { type: "agent_message"; id: string; text: string }
  | { type: "reasoning"; id: string; text: string }
  | {
      type: "command_execution";
      id: string;
      command: string;
      aggregated_output: string;
      exit_code?: number;
      status: string;
    }
  | { type: "file_change"; id: string; status: string; changes: { path: string; kind: string }[] }
  | {
      type: "mcp_tool_call";
      id: string;
      server: string;
      tool: string;
      arguments: unknown;
      result: unknown;
      error: unknown;
      status: string;
    }
  | { type: "web_search"; id: string; query: string }
  | { type: "image_view"; id: string; path: string }
  | { type: "todo_list"; id: string; items: { text: string; completed: boolean }[] }
  /** The rest keeps its wire name, and so does whatever a later agent adds. */
  | {
      type: "userMessage" | "contextCompaction" | "enteredReviewMode" | "exitedReviewMode" | "collabAgentToolCall";
      id: string;
    };

/** What the callback of a running turn receives, in the order in which the agent reports it. */
export type CodexStreamEvent =
  | { type: "thread.started"; thread_id: string }
  | { type: "turn.started"; turn_id: string }
  | { type: "item.started" | "item.completed"; item: CodexStreamItem }
  /** An "agent_message" or "reasoning" item carries the whole text so far. */
  | { type: "item.updated"; item: CodexStreamItem }
  | { type: "turn.completed"; status: string; usage: null }
  | { type: "turn.failed"; error: { message: string } }
  /** A trouble that the agent gets over by itself. */
  | { type: "error"; message: string }
  | { type: "user_input.requested"; request_id: string; questions: UserInputQuestion[] }
  /** Nobody waits for these answers any more: the turn ended, or the agent withdrew the question. */
  | { type: "user_input.withdrawn"; request_id: string };

/** Per question id what the user answers. */
export type Answers = Record<string, { answers: string[] }>;

/** Called while the agent's words are read: it must neither throw nor take long. */
export type CodexTurnCallback = (event: CodexStreamEvent) => void;

/** What the agent asks leave for. */
export interface ApprovalRequest {
  kind: "command" | "file_change";
  /** Empty for a file change. */
  command: string;
  cwd: string;
  /** The files of a file change as far as they are known, absolute. */
  files: string[];
  /** The local thread, as given at construction. */
  threadId: string;
}

export interface CodexClientSetup {
  /** The program; "codex" on the search path of `env` when absent. */
  executablePath?: string;
  /** The complete environment of the child; the core's own when absent. */
  env?: Record<string, string>;
  /** The local thread on whose behalf the client works, or a label for work that belongs to none. */
  threadId: string;
  /** True lets the agent go ahead. Without it every request is refused. */
  decideApproval?: (request: ApprovalRequest) => boolean;
}

/** `CodexThreadOptions`, of which only the model may be missing: the agent's default is taken then. */
export type CodexRequestOptions = Omit<CodexThreadOptions, "model"> & { model?: string };

export type CodexReviewTarget =
  { type: "commit"; sha: string; title: string | null } | { type: "custom"; instructions: string };

export interface CodexAccountStatus {
  authenticated: boolean;
  requiresOpenaiAuth: boolean;
  accountType?: "apiKey" | "chatgpt";
  email?: string;
  planType?: string;
}

export interface CodexLoginResult {
  success: boolean;
  error?: string;
}

/** How a compaction ended; `error` says why it did not work. */
export interface CompactionEnd {
  error?: string;
}

export interface TurnExtras {
  /** A JSON schema that the final answer has to keep to. */
  outputSchema?: unknown;
  /** Replaces the instructions for the mode, the agent's own and ours; an empty text leaves them out. */
  developerInstructions?: string;
}

/** One codex app-server child. Every operation that sends a request rejects when the request fails. */
export interface CodexClient {
  /** True once the child has ended or `close` was called: no request works any more, make a new client. */
  readonly ended: boolean;
  /** Resolves when the child is gone; at once when there is none. Wait for it before resuming the same thread elsewhere. */
  readonly exited: Promise<void>;

  connect(): Promise<void>;
  /** Ends the child and fails everything outstanding. Returns at once, never throws. */
  close(): void;

  /** Gives the provider thread id. A server error keeps the server's message. */
  startOrResumeThread(existingId: string | undefined, options: CodexRequestOptions): Promise<string>;
  forkThread(providerThreadId: string, options: CodexRequestOptions): Promise<string>;
  /** `turns` is rounded down and at least 1. */
  rollbackThread(providerThreadId: string, turns: number): Promise<void>;
  /**
   * Waits for a turn that runs, which the agent would break off, and resolves when the agent has taken the request. The
   * work itself goes on until `finished` resolves, which never rejects; a turn started meanwhile waits for it. The
   * thread must be loaded in this client (`startOrResumeThread`).
   */
  compactThread(providerThreadId: string): Promise<{ finished: Promise<CompactionEnd> }>;

  /** Resolves when the turn has ended, interrupted turns included; rejects with the agent's message when it failed. */
  runTurn(
    providerThreadId: string,
    input: CodexInputItem[],
    options: CodexRequestOptions,
    onEvent: CodexTurnCallback,
    extras?: TurnExtras,
  ): Promise<void>;
  /** Waits like a turn. */
  startReview(
    providerThreadId: string,
    target: CodexReviewTarget,
    delivery: "inline" | "detached" | undefined,
    onEvent: CodexTurnCallback,
  ): Promise<{ reviewThreadId: string }>;
  steerTurn(input: CodexInputItem[]): Promise<void>;
  interruptTurn(): Promise<void>;
  /** Rejects with "Pending user-input request not found." for an id under which nothing waits. */
  submitUserInputAnswers(requestId: string, answers: Answers): Promise<void>;

  /** The answer of "skills/list" as received. */
  listSkills(folder: string): Promise<unknown>;
  setSkillEnabled(path: string, enabled: boolean): Promise<void>;

  getAccountStatus(refreshToken?: boolean): Promise<CodexAccountStatus>;
  startChatGptLogin(): Promise<{ authUrl: string; loginId?: string }>;
  waitForLoginCompletion(loginId?: string, timeoutMs?: number): Promise<CodexLoginResult>;
  logoutAccount(): Promise<void>;
  listAvailableModels(): Promise<string[]>;
}
