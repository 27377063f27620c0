import type { MessageEvent, ThreadRunState } from "./thread.ts";

export type SessionEventType = "stdout" | "stderr" | "status" | "progress" | "exit";

export type SessionEventPhase = "running" | "completed" | "interrupted" | "stopped" | "failed" | "awaiting_user_input";

export interface UserInputQuestion {
  id: string;
  header: string;
  question: string;
  options: { label: string; description?: string }[];
}

/** A file that the agent changed, with its diff or the reason why there is none. */
export interface FileChangeEntry {
  path: string;
  kind: string;
  diff?: string;
  diffSource?: "git_diff_worktree" | "git_diff_cached" | "git_diff_head" | "git_diff_no_index" | "file_snapshot";
  diffStats?: { added: number; removed: number };
  diffTruncated?: boolean;
  diffError?: string;
}

export interface TodoItem {
  text: string;
  completed: boolean;
}

/** Details of a session event; what is there depends on the category. */
export interface SessionEventData {
  provider?: string;
  /**
   * What the step is: "command", "file_read", "file_change", "tool_call", "reasoning", "plan", "web_search",
   * "user_input_request", "assistant_message", "orchestration_..." and so on. "turn", "thread" and
   * "assistant_draft" are never stored and never shown as activity.
   */
  category?: string;
  phase?: SessionEventPhase;
  eventType?: string;
  itemType?: string;
  itemId?: string;
  status?: string;
  text?: string;
  final?: boolean;
  command?: string;
  commandIntent?: "read" | "write" | "other";
  outputPreview?: string;
  outputTail?: string;
  exitCode?: number;
  files?: FileChangeEntry[];
  server?: string;
  tool?: string;
  questions?: UserInputQuestion[];
  allowCustomOption?: boolean;
  requestId?: string;
  query?: string;
  path?: string;
  todos?: TodoItem[];
  threadId?: string;
  turnId?: string;
  usage?: { input_tokens?: number; output_tokens?: number } | null;
  authRequired?: boolean;
  skill?: string;
  runId?: string;
  childThreadId?: string;
  childId?: string;
  retryOfChildId?: string;
  policy?: string;
  taskCount?: number;
  runningCount?: number;
  /** Category "turn": a user entry was stored, from whichever window, phone or orchestration. */
  message?: MessageEvent;
  /** Category "turn": the thread's run state changed. */
  runState?: ThreadRunState;
  /** On "stdout": the id and position of the assistant entry stored for this text. */
  messageId?: string;
  streamSeq?: number;
}

/** What the core pushes to every window while an agent works. */
export interface SessionEvent {
  threadId: string;
  type: SessionEventType;
  payload: string;
  ts: string;
  data?: SessionEventData;
}

/** A session event as the conversation log keeps it. */
export interface StoredActivity {
  type: SessionEventType;
  payload: string;
  ts: string;
  data?: SessionEventData;
}
