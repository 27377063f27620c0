import type {
  ComposerOptions,
  MessageAttachment,
  OrchestrationRun,
  OrchestrationRunDetail,
  SkillInfo,
  SkillReference,
  Thread,
  ThreadMetadataSuggestion,
  ThreadRunState,
  ThreadSession,
} from "../../shared/records/index.ts";
import { compactThread } from "./compaction.ts";
import { type AgentCore, createAgentCore, type SessionManagerSetup } from "./core.ts";
import { forkThread } from "./fork.ts";
import { disposeThreads, shutdown, startThread, stopThread } from "./lifecycle.ts";
import { sendInput, steerInput, submitUserInputAnswers } from "./prompts.ts";
import { startReview } from "./review.ts";
import { suggestCommitMessage } from "./tasks/commitMessage.ts";
import { type MergeFile, type MergeResolution, resolveMergeConflicts } from "./tasks/mergeConflicts.ts";
import { listSkills, setSkillEnabled } from "./tasks/skills.ts";
import { generateThreadMetadata } from "./tasks/threadMetadata.ts";

/**
 * Runs the agents of all threads. Operations answer false or null when there is nothing to do and reject on real
 * failures; what goes wrong inside a run is told in the conversation.
 */
export class SessionManager {
  readonly #core: AgentCore;

  constructor(setup: SessionManagerSetup) {
    this.#core = createAgentCore(setup);
    this.#core.orchestration.recover();
  }

  // Run state

  getRunState(threadId: string): ThreadRunState {
    return this.#core.states.get(threadId);
  }

  /** A thread of the store as pages get it. */
  withRunState(thread: Thread): Thread {
    return { ...thread, runState: this.getRunState(thread.id) };
  }

  hasActiveAgentSessionInProject(projectId: string): boolean {
    const { runtimes, repository } = this.#core;
    return runtimes.threadIds().some((threadId) => repository.getThread(threadId)?.projectId === projectId);
  }

  // Runtimes

  /** Other options than the live agent's replace it when it is idle, else they wait for its next run. */
  start(thread: Thread, projectPath: string, options?: ComposerOptions): Promise<ThreadSession> {
    return startThread(this.#core, thread, projectPath, options);
  }

  /** Ends the thread's agent with whatever it does. False when there is none. */
  stop(threadId: string): boolean {
    return stopThread(this.#core, threadId);
  }

  /** False when the thread has no live agent; only terminals have a size. */
  resize(threadId: string, columns: number, rows: number): boolean {
    const runtime = this.#core.runtimes.get(threadId);
    if (runtime?.kind === "pty") runtime.resize(columns, rows);
    return runtime !== undefined;
  }

  /** Call it before the rows of threads are deleted: ends their agents, and those of everything split off from them. */
  disposeThreads(threadIds: string[]): void {
    disposeThreads(this.#core, threadIds);
  }

  /** The same for all threads of a project. */
  disposeProject(projectId: string): void {
    const threads = this.#core.repository.listThreads({ projectId, includeArchived: true });
    this.disposeThreads(threads.map((thread) => thread.id));
  }

  /** Call it when the application quits, before the store is closed. Threads keep the status that they have. */
  shutdown(): Promise<void> {
    return shutdown(this.#core);
  }

  // Prompts

  /** True once the prompt is stored and on its way; false when it could not be sent and the caller should keep it. */
  sendInput(
    threadId: string,
    input: string,
    options?: ComposerOptions,
    attachments?: MessageAttachment[],
    skills?: SkillReference[],
  ): Promise<boolean> {
    return sendInput(this.#core, { threadId, input, attachments, skills }, options);
  }

  steerInput(
    threadId: string,
    input: string,
    attachments?: MessageAttachment[],
    skills?: SkillReference[],
  ): Promise<boolean> {
    return steerInput(this.#core, { threadId, input, attachments, skills });
  }

  submitUserInputAnswers(
    threadId: string,
    requestId: string,
    answersByQuestionId: Record<string, string | string[]>,
  ): Promise<boolean> {
    return submitUserInputAnswers(this.#core, threadId, requestId, answersByQuestionId);
  }

  // Conversations

  compactThread(threadId: string): Promise<boolean> {
    return compactThread(this.#core, threadId);
  }

  forkThread(threadId: string, upToStreamSeq?: number): Promise<Thread | null> {
    return forkThread(this.#core, threadId, upToStreamSeq);
  }

  reviewThread(threadId: string, instructions?: string): Promise<boolean> {
    const text = instructions?.trim() || "Review this thread and provide key findings.";
    return startReview(this.#core, threadId, { type: "custom", instructions: text });
  }

  reviewCommit(threadId: string, sha: string, title?: string): Promise<boolean> {
    return startReview(this.#core, threadId, { type: "commit", sha, title: title ?? null });
  }

  // Skills and small jobs

  listSkills(projectId?: string): Promise<SkillInfo[]> {
    return listSkills(this.#core.repository, projectId);
  }

  setSkillEnabled(path: string, enabled: boolean): Promise<boolean> {
    return setSkillEnabled(this.#core.repository, path, enabled);
  }

  generateThreadMetadata(
    threadId: string,
    input: string,
    options?: ComposerOptions,
  ): Promise<ThreadMetadataSuggestion | null> {
    return generateThreadMetadata(this.#core.repository, threadId, input, options);
  }

  suggestCommitMessage(folder: string, files: string[], diff: string): Promise<string | null> {
    return suggestCommitMessage(this.#core.repository, folder, files, diff);
  }

  resolveMergeConflicts(folder: string, files: MergeFile[]): Promise<MergeResolution | null> {
    return resolveMergeConflicts(this.#core.repository, folder, files);
  }

  // Sub-threads

  listOrchestrationRuns(parentThreadId: string): OrchestrationRun[] {
    return this.#core.repository.listOrchestrationRuns(parentThreadId);
  }

  getOrchestrationRun(runId: string): OrchestrationRunDetail | null {
    const run = this.#core.repository.getOrchestrationRun(runId);
    return run && { run, children: this.#core.repository.listOrchestrationChildren(runId) };
  }

  /** Without keys all proposed tasks are approved. */
  approveOrchestrationProposal(runId: string, selectedTaskKeys?: string[]): Promise<boolean> {
    return this.#core.orchestration.approve(runId, selectedTaskKeys);
  }

  stopOrchestrationChild(childThreadId: string): Promise<boolean> {
    return this.#core.orchestration.stopChild(childThreadId);
  }

  retryOrchestrationChild(childRowId: string): Promise<boolean> {
    return this.#core.orchestration.retryChild(childRowId);
  }
}
