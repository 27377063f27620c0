/**
 * Describes work that a thread splits among child threads: a proposal lists the tasks, a run wraps
 * the proposal with a policy and a status, and child records point back to their run by id. Runs
 * and children share one set of statuses.
 */
export type SubthreadPolicy = "manual" | "ask" | "auto";

export type OrchestrationStatus = "proposed" | "queued" | "running" | "completed" | "failed" | "stopped" | "canceled";

export interface SubthreadTask {
  key: string;
  title: string;
  prompt: string;
  expectedOutput?: string;
}

export interface SubthreadProposal {
  reason: string;
  parentGoal: string;
  tasks: SubthreadTask[];
}

export interface SubthreadFeedback {
  childThreadId: string;
  feedback: string;
}

/** One proposal of a thread, split into child threads that run in parallel. */
export interface OrchestrationRun {
  id: string;
  parentThreadId: string;
  proposal: SubthreadProposal;
  policy: SubthreadPolicy;
  status: OrchestrationStatus;
  createdAt: string;
  updatedAt: string;
}

/**
 * Carries its own title, prompt and status beside the task's key. The thread id is optional, so a
 * child can be recorded without a thread.
 */
export interface OrchestrationChild {
  id: string;
  runId: string;
  taskKey: string;
  childThreadId?: string;
  title: string;
  prompt: string;
  status: OrchestrationStatus;
  lastCheckinAt?: string;
  lastError?: string;
  retryOfChildId?: string;
  createdAt: string;
  updatedAt: string;
}

export interface OrchestrationRunDetail {
  run: OrchestrationRun;
  children: OrchestrationChild[];
}
