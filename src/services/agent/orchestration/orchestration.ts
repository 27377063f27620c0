import type {
  ComposerOptions,
  OrchestrationChild,
  OrchestrationRun,
  OrchestrationStatus,
  SessionEventData,
  SubthreadPolicy,
  SubthreadProposal,
  Thread,
} from "../../../shared/records/index.ts";
import {
  formatParentResumePrompt,
  parseSubthreadFeedback,
  parseSubthreadProposal,
  summarizeChildOutput,
} from "../../../shared/subthreads.ts";
import type { Repository } from "../../store/repository.ts";
import type { AgentTurn } from "../codexRuns.ts";
import { errorMessage } from "../errors.ts";
import type { NewSessionEvent } from "../events.ts";
import { harnessHasCapability } from "../harness/definitions.ts";
import { Heartbeats } from "./heartbeats.ts";

/** What sub-threads need of the sessions that they run in. */
export interface OrchestrationPorts {
  repository: Repository;
  emit(threadId: string, payload: string, data: SessionEventData): void;
  /** The options of a thread's live Codex agent; nothing when there is none. */
  liveOptions(threadId: string): ComposerOptions | undefined;
  start(thread: Thread, cwd: string, options: ComposerOptions): Promise<unknown>;
  /** Without options a live agent keeps its own. */
  sendInput(threadId: string, input: string, options?: ComposerOptions): Promise<boolean>;
  stop(threadId: string): boolean;
  inBackground(name: string, work: Promise<unknown>): void;
}

const MAX_ACTIVE_CHILDREN = 3;
const PROGRESS_MS = 20_000;
/** A streaming child reports progress by the word; noting it now and then is enough. */
const CHECKIN_MS = 5_000;

/** The state of a run is the first of these that one of its children has. */
const STATUS_ORDER: OrchestrationStatus[] = [
  "running",
  "queued",
  "failed",
  "stopped",
  "completed",
  "canceled",
  "proposed",
];
const ACTIVE: ReadonlySet<OrchestrationStatus> = new Set(["running", "queued", "proposed"]);

const now = () => new Date().toISOString();

/**
 * Splits large tasks: an agent proposes sub-threads in its answer, they run side by side, and when none is left the
 * agent is told what came out.
 */
export class Orchestration {
  readonly #ports: OrchestrationPorts;
  readonly #repository: Repository;
  readonly #heartbeats: Heartbeats;
  /** The threads of children that this process started, with their runs. */
  readonly #runOfChild = new Map<string, string>();
  /** Per run the end of its chain of spawn passes, which must not overlap. */
  readonly #spawning = new Map<string, Promise<void>>();
  readonly #lastProgress = new Map<string, number>();
  readonly #lastCheckin = new Map<string, number>();
  /** Runs whose parent has been told of their end. */
  readonly #resumed = new Set<string>();
  #closed = false;

  constructor(ports: OrchestrationPorts) {
    this.#ports = ports;
    this.#repository = ports.repository;
    this.#heartbeats = new Heartbeats(ports.repository, (runId, payload, category, data) =>
      this.#milestone(runId, payload, category, data),
    );
  }

  /** The agents of an earlier process are gone: what ran or waited then is stopped, without telling anybody. */
  recover(): void {
    for (const { id } of this.#repository.listThreads({ includeArchived: true })) {
      for (const run of this.#repository.listOrchestrationRuns(id)) {
        if (run.status !== "running" && run.status !== "queued") continue;
        for (const child of this.#repository.listOrchestrationChildren(run.id)) {
          if (child.status !== "running" && child.status !== "queued") continue;
          const lastError = "The application was closed while this sub-thread was at work.";
          this.#repository.updateOrchestrationChild({ id: child.id, status: "stopped", lastError });
        }
        const status = this.#rollUp(run.id);
        if (status) this.#repository.updateOrchestrationRunStatus(run.id, status);
      }
    }
  }

  /** Called with every finished answer of a thread: it may hold feedback for sub-threads, or propose new ones. */
  async onAnswer(threadId: string, answer: string, turn: AgentTurn): Promise<void> {
    const feedback = parseSubthreadFeedback(answer);
    const proposal = parseSubthreadProposal(answer);
    if (feedback.length === 0 && !proposal) return;
    const thread = this.#repository.getThread(threadId);
    if (!thread || !harnessHasCapability(thread, "subthreads")) return;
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
    this.#ports.emit(
      parentId,
      sent ? `Sent follow-up feedback to child ${childThreadId}` : `Failed to send feedback to child ${childThreadId}`,
      { category: sent ? "orchestration_feedback_sent" : "orchestration_feedback_failed", childThreadId },
    );
  }

  async #createRun(parent: Thread, proposal: SubthreadProposal, turn: AgentTurn): Promise<void> {
    const policy = this.#policyFor(parent);
    const status = policy === "auto" ? "queued" : "proposed";
    const run = this.#repository.createOrchestrationRun({ parentThreadId: parent.id, proposal, policy, status });
    for (const { key, title, prompt } of proposal.tasks) {
      this.#repository.createOrchestrationChild({ runId: run.id, taskKey: key, title, prompt, status });
    }
    const taskCount = proposal.tasks.length;
    const count = `${taskCount} sub-threads`;
    this.#milestone(
      run.id,
      policy === "auto" ? `Auto-spawning ${count}` : `${count} wait for your approval`,
      "orchestration_proposal",
      { policy, taskCount },
    );
    if (policy !== "auto") return;
    await this.#spawn(run.id);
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
      if (!ACTIVE.has(run.status)) throw new Error("No sub-thread is at work.");
      await turn.interrupt();
      this.#milestone(runId, "Paused parent turn until sub-threads complete", "orchestration_parent_paused");
    } catch (error) {
      const payload = `Could not pause parent turn: ${errorMessage(error)}`;
      this.#milestone(runId, payload, "orchestration_parent_pause_failed");
    }
  }

  // Starting children

  /** Starts queued children until enough of them run. Done when the run's state is up to date. */
  #spawn(runId: string): Promise<void> {
    const pass = (this.#spawning.get(runId) ?? Promise.resolve()).then(async () => {
      while (!this.#closed) {
        const children = this.#repository.listOrchestrationChildren(runId);
        const next = children.find((child) => child.status === "queued");
        const active = children.filter((child) => child.status === "running").length;
        if (!next || active >= MAX_ACTIVE_CHILDREN) break;
        await this.#startChild(next);
      }
      if (!this.#closed) await this.#refresh(runId);
    });
    const settled = pass
      .catch(() => {})
      .then(() => {
        if (this.#spawning.get(runId) === settled) this.#spawning.delete(runId);
      });
    this.#spawning.set(runId, settled);
    return pass;
  }

  async #startChild(child: OrchestrationChild): Promise<void> {
    const run = this.#repository.getOrchestrationRun(child.runId);
    const parent = run && this.#repository.getThread(run.parentThreadId);
    const project = parent && this.#repository.getProject(parent.projectId);
    if (!parent || !project) {
      this.#update(child, "failed", parent ? "Project not found" : "Parent thread not found");
      return;
    }
    const thread =
      (child.childThreadId && this.#repository.getThread(child.childThreadId)) ||
      this.#repository.createThread({
        projectId: project.id,
        title: child.title,
        harnessId: parent.harnessId,
        parentThreadId: parent.id,
      });
    this.#repository.updateOrchestrationChild({ id: child.id, childThreadId: thread.id });
    const started = { ...child, childThreadId: thread.id };
    this.#update(started, "running", "");
    const options = this.#ports.liveOptions(parent.id);
    if (!options) {
      this.#update(started, "failed", "Parent Codex session is not running; cannot inherit parent permissions");
      const payload = `Child failed to start: ${child.title} (parent session unavailable)`;
      this.#childMilestone(started, payload, "orchestration_child_failed");
      return;
    }
    this.#runOfChild.set(thread.id, child.runId);
    this.#childMilestone(started, `Child started: ${child.title}`, "orchestration_child_started");
    try {
      await this.#ports.start(thread, project.path, options);
      const sent = await this.#ports.sendInput(thread.id, child.prompt, options);
      if (!sent) throw new Error("The first prompt could not be sent.");
      this.#heartbeats.start(child.runId);
    } catch (error) {
      // Somebody may have stopped it while it started.
      if (this.#closed || this.#repository.getOrchestrationChildById(child.id)?.status !== "running") return;
      this.#update(started, "failed", errorMessage(error));
      this.#childMilestone(started, `Child failed to start: ${child.title}`, "orchestration_child_failed");
    }
  }

  // Following children

  /** Hears every session event before the windows do. */
  onSessionEvent({ threadId, type, payload, data }: NewSessionEvent): void {
    const runId = this.#runOfChild.get(threadId);
    if (!runId || type === "stdout") return;
    const isEnd = data?.category === "turn" && data.phase === "completed";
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
    } else {
      const lastError = type === "stderr" ? payload : undefined;
      this.#repository.updateOrchestrationChild({ id: child.id, lastCheckinAt: now(), lastError });
    }
  }

  #noteProgress(child: OrchestrationChild): void {
    this.#update(child, child.status === "queued" ? "running" : undefined);
    const last = this.#lastProgress.get(child.id);
    if (last !== undefined && Date.now() - last <= PROGRESS_MS) return;
    this.#lastProgress.set(child.id, Date.now());
    this.#childMilestone(child, `Progress: ${child.title}`, "orchestration_child_progress");
  }

  #finish(child: OrchestrationChild, status: "completed" | "failed" | "stopped", lastError?: string): void {
    this.#update(child, status, lastError);
    this.#childMilestone(child, `Child ${status}: ${child.title}`, `orchestration_child_${status}`);
    this.#ports.inBackground("Sub-threads", this.#spawn(child.runId));
  }

  #update(child: OrchestrationChild, status?: OrchestrationStatus, lastError?: string): void {
    this.#repository.updateOrchestrationChild({ id: child.id, status, lastError, lastCheckinAt: now() });
  }

  // The run and its parent

  #rollUp(runId: string): OrchestrationStatus | undefined {
    const present = new Set(this.#repository.listOrchestrationChildren(runId).map((child) => child.status));
    return STATUS_ORDER.find((status) => present.has(status));
  }

  async #refresh(runId: string): Promise<void> {
    const run = this.#repository.getOrchestrationRun(runId);
    const status = this.#rollUp(runId);
    if (!run || !status || status === run.status) return;
    this.#repository.updateOrchestrationRunStatus(runId, status);
    this.#milestone(runId, `Orchestration ${status}`, "orchestration_status", { status });
    if (ACTIVE.has(status)) this.#resumed.delete(runId);
    else await this.#resumeParent(run, status);
  }

  async #resumeParent(run: OrchestrationRun, status: OrchestrationStatus): Promise<void> {
    if (this.#resumed.has(run.id)) return;
    this.#resumed.add(run.id);
    const report = (payload: string, category: string) => this.#milestone(run.id, payload, category, { status });
    try {
      const prompt = formatParentResumePrompt({
        status,
        goal: run.proposal.parentGoal,
        outcomes: this.#repository.listOrchestrationChildren(run.id).map((child) => this.#outcomeOf(child)),
      });
      const sent = await this.#ports.sendInput(run.parentThreadId, prompt);
      if (sent) report("Sub-threads finished, resuming parent synthesis", "orchestration_resume_parent");
      else report("Sub-threads finished but parent resume could not be started", "orchestration_resume_failed");
    } catch (error) {
      report(`Parent resume failed: ${errorMessage(error)}`, "orchestration_resume_failed");
    }
  }

  #outcomeOf({ title, status, childThreadId, lastError }: OrchestrationChild) {
    const log = childThreadId
      ? this.#repository.listMessages({ threadId: childThreadId, userPromptCount: 1 }).events
      : [];
    const answer = log.findLast(({ role, content }) => role === "assistant" && content.trim() !== "");
    return { title, status, childThreadId, summary: summarizeChildOutput(answer?.content), error: lastError };
  }

  #milestone(runId: string, payload: string, category: string, data: SessionEventData = {}): void {
    const run = this.#repository.getOrchestrationRun(runId);
    if (run) this.#ports.emit(run.parentThreadId, payload, { category, runId, ...data });
  }

  #childMilestone({ id, runId, childThreadId }: OrchestrationChild, payload: string, category: string): void {
    this.#milestone(runId, payload, category, { childThreadId, childId: id });
  }

  // What the user does

  async approve(runId: string, selectedTaskKeys: string[] = []): Promise<boolean> {
    if (!this.#repository.getOrchestrationRun(runId)) return false;
    const selected = selectedTaskKeys.map((key) => key.trim());
    for (const child of this.#repository.listOrchestrationChildren(runId)) {
      if (child.status !== "proposed") continue;
      const wanted = selected.length === 0 || selected.includes(child.taskKey);
      this.#update(child, wanted ? "queued" : "canceled");
    }
    this.#repository.updateOrchestrationRunStatus(runId, "queued");
    await this.#spawn(runId);
    return true;
  }

  async stopChild(childThreadId: string): Promise<boolean> {
    const child = this.#repository.getOrchestrationChildByThreadId(childThreadId);
    if (!child) return false;
    this.#ports.stop(childThreadId);
    this.#update(child, "stopped");
    await this.#spawn(child.runId);
    return true;
  }

  async retryChild(childId: string): Promise<boolean> {
    const old = this.#repository.getOrchestrationChildById(childId);
    if (!old) return false;
    const { runId, taskKey, title, prompt } = old;
    const retry = { runId, taskKey, title, prompt, status: "queued", retryOfChildId: old.id } as const;
    const child = this.#repository.createOrchestrationChild(retry);
    const data = { childId: child.id, retryOfChildId: old.id };
    this.#milestone(runId, `Retry queued: ${title}`, "orchestration_retry", data);
    await this.#spawn(runId);
    return true;
  }

  /** Threads are about to be deleted: a run whose parent stays goes on without them. */
  forget(threadIds: Set<string>): void {
    for (const threadId of threadIds) {
      const runId = this.#runOfChild.get(threadId);
      this.#runOfChild.delete(threadId);
      const run = runId && this.#repository.getOrchestrationRun(runId);
      const child = this.#repository.getOrchestrationChildByThreadId(threadId);
      if (!run || !child || threadIds.has(run.parentThreadId) || !ACTIVE.has(child.status)) continue;
      this.#finish(child, "stopped", "The thread was deleted.");
    }
  }

  /** The application quits: runs stay as they are, for `recover`. */
  close(): void {
    this.#closed = true;
    this.#heartbeats.close();
    this.#runOfChild.clear();
  }
}
