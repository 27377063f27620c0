import type { HarnessId } from "./harness.ts";

export type ThreadStatus = "created" | "running" | "stopped" | "exited" | "error";

/** Whether the agent of a thread is at work right now. The core alone knows; pages and the web client show it. */
export type ThreadRunState = "idle" | "running" | "awaiting_input";

export interface Thread {
  id: string;
  projectId: string;
  parentThreadId?: string;
  title: string;
  harnessId: HarnessId;
  /** The same value as `harnessId`. */
  provider: HarnessId;
  status: ThreadStatus;
  createdAt: string;
  /** In lists: the time of the newest prompt or answer. */
  updatedAt: string;
  archivedAt?: string;
  color?: string;
  pinnedAt?: string;
  /** Filled in by the core when it hands threads out; absent in the store's own records. */
  runState?: ThreadRunState;
}

/** The latest agent process of a thread; `ptyPid` is -1 for an agent driven through the app-server. */
export interface ThreadSession {
  threadId: string;
  ptyPid: number;
  cwd: string;
  envHash: string;
  startedAt: string;
  stoppedAt?: string;
}

export type MessageRole = "user" | "assistant" | "system";

export interface MessageAttachment {
  name: string;
  mimeType: string;
  dataUrl: string;
  size: number;
}

/** One entry of a thread's conversation log. */
export interface MessageEvent {
  id: string;
  threadId: string;
  role: MessageRole;
  content: string;
  attachments?: MessageAttachment[];
  ts: string;
  streamSeq: number;
}

/** A page of a log, counted in user prompts, in ascending order. */
export interface MessagePage {
  events: MessageEvent[];
  hasMore: boolean;
  nextBeforeStreamSeq?: number;
}

export interface ThreadMetadataSuggestion {
  title: string;
  description: string;
}

export interface SkillReference {
  name: string;
  path: string;
}

export interface SkillInfo {
  name: string;
  path: string;
  description: string;
  enabled: boolean;
  /** "repo", "user", "system" or "admin". */
  scope: string;
}
