import { harnessHasCapability } from "../../../shared/harness/lookups.ts";
import type { OrchestrationChild, SubthreadPolicy, SubthreadProposal, Thread } from "../../../shared/records/index.ts";
import { parseSubthreadFeedback, parseSubthreadProposal } from "../../../shared/subthreads.ts";
import type { Repository } from "../../store/repository.ts";
import type { AgentTurn } from "../codexRuns.ts";
import { errorMessage } from "../errors.ts";
import type { NewSessionEvent } from "../events.ts";
import { Runner } from "./runner.ts";
import { isActive, type OrchestrationPorts, reportChild, reportRun, rollUpStatus, updateChild } from "./runs.ts";

const PROGRESS_MS = 20_000;
/** A streaming child reports progress by the word; noting it now and then is enough. */
const CHECKIN_MS = 5_000;

/**
 * Splits large tasks: an agent proposes sub-threads in its answer, they run side by side, and when none is left the
 * agent is told what came out.
 */
export class Orchestration {
  readonly #ports: OrchestrationPorts;
  readonly #repository: Repository;
  readonly #runner: Runner;
  /** The threads of children that this process started. */
  readonly #tracked = new Set<string>();
  readonly #lastCheckin = new Map<string, number>();
  readonly #lastProgress = new Map<string, number>();

  constructor(ports: OrchestrationPorts) {
    this.#ports = ports;
    this.#repository = ports.repository;
    this.#runner = new Runner(ports, ({ childThreadId }) => this.#tracked.add(childThreadId!));
  }

  /** The agents of an earlier process are gone: what ran or waited then is stopped, without telling anybody. */
  recover(): void {
    const repository = this.#repository;
    const runs = repository
      .listThreads({ includeArchived: true })
      .flatMap((thread) => repository.listOrchestrationRuns(thread.id))
      .filter((run) => run.status === "running" || run.status === "queued");
    for (const run of runs) {
      for (const { id, status } of repository.listOrchestrationChildren(run.id)) {
        if (status !== "running" && status !== "queued") continue;
        const lastError = "The application was closed while this sub-thread was at work.";
        repository.updateOrchestrationChild({ id, status: "stopped", lastError });
      }
      repository.updateOrchestrationRunStatus(run.id, rollUpStatus(repository, run.id) ?? "stopped");
    }
  }

  // What parents say

  /** Called with every finished answer of a thread: it may hold feedback for sub-threads, or propose new ones. */
  async onAnswer(threadId: string, answer: string, turn: AgentTurn): Promise<void> {
    const feedback = parseSubthreadFeedback(answer);
    const proposal = parseSubthreadProposal(answer);
    if (feedback.length === 0 && !proposal) return;
    const thread = this.#repository.getThread(threadId);
    if (!thread || !harnessHasCapability(thread.harnessId, "subthreads")) return;
    const children = new Set(
      this.#repository
        .listOrchestrationRuns(threadId)
        .flatMap((run) => this.#repository.listOrchestrationChildren(run.id))
        .map((child) => child.childThreadId),
    );
    for (const update of feedback) {
      if (children.has(update.childThreadId)) await this.#sendFeedback(threadId, update.childThreadId, update.feedback);
    }
    if (proposal) await this.#createRun(thread, proposal, turn);
  }

  async #sendFeedback(parentId: string, childThreadId: string, feedback: string): Promise<void> {
    const text = `Feedback from parent orchestration:\n${feedback}`;
    const sent = await this.#ports.sendInput(childThreadId, text).catch(() => false);
    const payload = sent ? "Sent follow-up feedback to child" : "Failed to send feedback to child";
    const category = sent ? "orchestration_feedback_sent" : "orchestration_feedback_failed";
    this.#ports.emit(parentId, `${payload} ${childThreadId}`, { category, childThreadId });
  }

  async #createRun(parent: Thread, proposal: SubthreadProposal, turn: AgentTurn): Promise<void> {
    const policy = this.#policyFor(parent);
    const status = policy === "auto" ? "queued" : "proposed";
    const run = this.#repository.createOrchestrationRun({ parentThreadId: parent.id, proposal, policy, status });
    for (const { key, title, prompt } of proposal.tasks) {
      this.#repository.createOrchestrationChild({ runId: run.id, taskKey: key, title, prompt, status });
    }
    const taskCount = proposal.tasks.length;
    const payload =
      policy === "auto" ? `Auto-spawning ${taskCount} sub-threads` : `${taskCount} sub-threads wait for your approval`;
    reportRun(this.#ports, run.id, payload, "orchestration_proposal", { policy, taskCount });
    if (policy !== "auto") return;
    await this.#runner.advance(run.id);
    await this.#pauseParent(run.id, turn);
  }

  /** No tree of agents grows by itself: what a sub-thread proposes always waits for the user. */
  #policyFor(parent: Thread): SubthreadPolicy {
    const { subthreadPolicyOverride } = this.#repository.getProjectSettings(parent.projectId);
    const policy = subthreadPolicyOverride ?? this.#repository.getSettings().subthreadPolicyDefault;
    const isChild = this.#repository.getOrchestrationChildByThreadId(parent.id) !== null;
    return isChild && policy === "auto" ? "ask" : policy;
  }

  /**
   * Breaks off the turn that made the proposal. By now it may have ended and the next prompt run, which is none of our
   * business, or all children may have failed and the parent gone on.
   */
  async #pauseParent(runId: string, turn: AgentTurn): Promise<void> {
    const run = this.#repository.getOrchestrationRun(runId);
    if (!run) return;
    try {
      if (!turn.pending) throw new Error("The turn has already ended.");
      if (!isActive(run.status)) throw new Error("No sub-thread is at work.");
      await turn.interrupt();
      const payload = "Paused parent turn until sub-threads complete";
      reportRun(this.#ports, runId, payload, "orchestration_parent_paused");
    } catch (error) {
      const payload = `Could not pause parent turn: ${errorMessage(error)}`;
      reportRun(this.#ports, runId, payload, "orchestration_parent_pause_failed");
    }
  }

  // What children do

  /** Hears every session event before the windows do. */
  onSessionEvent({ threadId, type, payload, data }: NewSessionEvent): void {
    if (!this.#tracked.has(threadId) || type === "stdout") return;
    const isEnd = type === "progress" && data?.category === "turn" && data.phase === "completed";
    if (type === "progress" && !isEnd) {
      if (Date.now() - (this.#lastCheckin.get(threadId) ?? 0) < CHECKIN_MS) return;
      this.#lastCheckin.set(threadId, Date.now());
    }
    const child = this.#repository.getOrchestrationChildByThreadId(threadId);
    if (!child) return;
    if (isEnd) this.#finish(child, "completed", "");
    else if (type === "progress") this.#noteProgress(child);
    else if (type === "status" && /stopped/i.test(payload)) this.#finish(child, "stopped");
    else if (type === "stderr" && data?.phase === "failed") this.#finish(child, "failed", payload);
    else if (type === "exit") {
      const failed = /code/i.test(payload) && !/code 0/i.test(payload);
      this.#finish(child, failed ? "failed" : "completed", failed ? payload : "");
    } else updateChild(this.#repository, child, undefined, type === "stderr" ? payload : undefined);
  }

  #noteProgress(child: OrchestrationChild): void {
    updateChild(this.#repository, child, child.status === "queued" ? "running" : undefined);
    const last = this.#lastProgress.get(child.id);
    if (last !== undefined && Date.now() - last <= PROGRESS_MS) return;
    this.#lastProgress.set(child.id, Date.now());
    reportChild(this.#ports, child, `Progress: ${child.title}`, "orchestration_child_progress");
  }

  #finish(child: OrchestrationChild, status: "completed" | "failed" | "stopped", lastError?: string): void {
    updateChild(this.#repository, child, status, lastError);
    reportChild(this.#ports, child, `Child ${status}: ${child.title}`, `orchestration_child_${status}`);
    this.#ports.inBackground("Sub-threads", this.#runner.advance(child.runId));
  }

  // What the user does

  /** Without keys all proposed tasks are approved. False for an unknown run. */
  async approve(runId: string, selectedTaskKeys: string[] = []): Promise<boolean> {
    if (!this.#repository.getOrchestrationRun(runId)) return false;
    const selected = selectedTaskKeys.map((key) => key.trim());
    for (const child of this.#repository.listOrchestrationChildren(runId)) {
      if (child.status !== "proposed") continue;
      const wanted = selected.length === 0 || selected.includes(child.taskKey);
      updateChild(this.#repository, child, wanted ? "queued" : "canceled");
    }
    this.#repository.updateOrchestrationRunStatus(runId, "queued");
    await this.#runner.advance(runId);
    return true;
  }

  async stopChild(childThreadId: string): Promise<boolean> {
    const child = this.#repository.getOrchestrationChildByThreadId(childThreadId);
    if (!child) return false;
    this.#ports.stop(childThreadId);
    updateChild(this.#repository, child, "stopped");
    await this.#runner.advance(child.runId);
    return true;
  }

  /** Runs the child's task again in a thread of its own. */
  async retryChild(childId: string): Promise<boolean> {
    const old = this.#repository.getOrchestrationChildById(childId);
    if (!old) return false;
    const { runId, taskKey, title, prompt } = old;
    const retry = { runId, taskKey, title, prompt, status: "queued", retryOfChildId: old.id } as const;
    const child = this.#repository.createOrchestrationChild(retry);
    const data = { childId: child.id, retryOfChildId: old.id };
    reportRun(this.#ports, runId, `Retry queued: ${title}`, "orchestration_retry", data);
    await this.#runner.advance(runId);
    return true;
  }

  /** Threads are about to be deleted: a run whose parent stays goes on without them. */
  forget(threadIds: Set<string>): void {
    for (const threadId of threadIds) {
      if (!this.#tracked.delete(threadId)) continue;
      const child = this.#repository.getOrchestrationChildByThreadId(threadId);
      const run = child && this.#repository.getOrchestrationRun(child.runId);
      if (!run || threadIds.has(run.parentThreadId) || !isActive(child.status)) continue;
      this.#finish(child, "stopped", "The thread was deleted.");
    }
  }

  /** The application quits: runs stay as they are, for `recover`. */
  close(): void {
    this.#runner.close();
    this.#tracked.clear();
  }
}
