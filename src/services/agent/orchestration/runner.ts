/*
 * Drives a run by its stored state: a pass starts queued children one after another while there is
 * room, then derives the run's status from all its children. When that status changes to an ended
 * one, the parent is prompted with each child's outcome. Nothing is handed from pass to pass;
 * children are read from the repository each time, so a caller first writes a child's new status
 * and then calls `advance`. Passes of one run follow each other, while different runs proceed
 * independently.
 */
import type { OrchestrationChild, OrchestrationRun, OrchestrationStatus } from "../../../shared/records/index.ts";
import { formatParentResumePrompt, summarizeChildOutput } from "../../../shared/subthreads.ts";
import type { Repository } from "../../store/repository.ts";
import { errorMessage } from "../errors.ts";
import { Heartbeats } from "./heartbeats.ts";
import { isActive, type OrchestrationPorts, reportChild, reportRun, rollUpStatus, updateChild } from "./runs.ts";

/**
 * Counts per run, so two runs together may have six children at work.
 */
const MAX_ACTIVE_CHILDREN = 3;

/** Takes runs from their queued children to the prompt that tells the parent what came out. */
export class Runner {
  readonly #ports: OrchestrationPorts;
  readonly #repository: Repository;
  readonly #heartbeats: Heartbeats;
  readonly #onStart: (child: OrchestrationChild) => void;
  /** Per run the end of its chain of passes, which must not overlap. */
  readonly #passes = new Map<string, Promise<void>>();
  /** Runs whose parent has been told of their end. */
  readonly #told = new Set<string>();
  #closed = false;

  /** `onStart` hears of each child before its agent says anything. */
  constructor(ports: OrchestrationPorts, onStart: (child: OrchestrationChild) => void) {
    this.#ports = ports;
    this.#repository = ports.repository;
    this.#onStart = onStart;
    this.#heartbeats = new Heartbeats(ports);
  }

  /** Starts queued children until enough of them run, then brings the run's state up to date. */
  advance(runId: string): Promise<void> {
    // Overlapping passes could both find the same queued child and start it twice, so each waits
    // for the one before.
    const pass = (this.#passes.get(runId) ?? Promise.resolve()).then(async () => {
      while (!this.#closed) {
        // Read again in every round, because children may end, be stopped or be added while one is
        // being started.
        const children = this.#repository.listOrchestrationChildren(runId);
        const next = children.find((child) => child.status === "queued");
        const active = children.filter((child) => child.status === "running").length;
        // With two running and two queued, one more starts and the loop ends at three; the other
        // waits for the `advance` that follows a child's end. A child that fails to start leaves
        // room for the next at once.
        if (!next || active >= MAX_ACTIVE_CHILDREN) break;
        await this.#startChild(next);
      }
      if (!this.#closed) await this.#refresh(runId);
    });
    // The caller sees the error of its own pass, but the chain keeps this version that never
    // rejects, so one failed pass doesn't block later ones.
    const settled = pass
      .catch(() => {})
      .then(() => {
        // Only the last pass may remove the entry; otherwise a new pass would start beside one
        // that still waits.
        if (this.#passes.get(runId) === settled) this.#passes.delete(runId);
      });
    this.#passes.set(runId, settled);
    return pass;
  }

  async #startChild(queued: OrchestrationChild): Promise<void> {
    const { title, prompt, runId } = queued;
    const run = this.#repository.getOrchestrationRun(runId);
    const parent = run && this.#repository.getThread(run.parentThreadId);
    const project = parent && this.#repository.getProject(parent.projectId);
    if (!parent || !project) {
      updateChild(this.#repository, queued, "failed", parent ? "Project not found" : "Parent thread not found");
      return;
    }
    const thread =
      (queued.childThreadId && this.#repository.getThread(queued.childThreadId)) ||
      this.#repository.createThread({
        projectId: project.id,
        title,
        harnessId: parent.harnessId,
        parentThreadId: parent.id,
      });
    // The thread is stored before anything is sent, because session events find their child by it.
    // `queued` may still lack it, so the steps below use the returned child.
    const child = this.#repository.updateOrchestrationChild({ id: queued.id, childThreadId: thread.id });
    updateChild(this.#repository, child, "running", "");
    // The child runs with the options of the parent's live agent; without one it fails rather than
    // start with other permissions.
    const options = this.#ports.liveOptions(parent.id);
    if (!options) {
      const reason = "Parent Codex session is not running; cannot inherit parent permissions";
      updateChild(this.#repository, child, "failed", reason);
      const payload = `Child failed to start: ${title} (parent session unavailable)`;
      reportChild(this.#ports, child, payload, "orchestration_child_failed");
      return;
    }
    // Events of untracked threads are dropped, so a turn that ended before `sendInput` returned
    // would be missed if this came later.
    this.#onStart(child);
    reportChild(this.#ports, child, `Child started: ${title}`, "orchestration_child_started");
    try {
      if (!(await this.#ports.sendInput(thread.id, prompt, options))) {
        throw new Error("The first prompt could not be sent.");
      }
      this.#heartbeats.start(runId);
    } catch (error) {
      // Somebody may have stopped it while it started.
      if (this.#closed || this.#repository.getOrchestrationChildById(child.id)?.status !== "running") return;
      updateChild(this.#repository, child, "failed", errorMessage(error));
      reportChild(this.#ports, child, `Child failed to start: ${title}`, "orchestration_child_failed");
    }
  }

  async #refresh(runId: string): Promise<void> {
    const run = this.#repository.getOrchestrationRun(runId);
    const status = rollUpStatus(this.#repository, runId);
    // One failed and two completed children give "failed", but only once none is running or
    // queued. An unchanged status ends here, so repeated passes report nothing twice.
    if (!run || !status || status === run.status) return;
    this.#repository.updateOrchestrationRunStatus(runId, status);
    reportRun(this.#ports, runId, `Orchestration ${status}`, "orchestration_status", { status });
    // A retry at work makes the run active again, and its next end is news to the parent.
    if (isActive(status)) this.#told.delete(runId);
    else await this.#resumeParent(run, status);
  }

  async #resumeParent(run: OrchestrationRun, status: OrchestrationStatus): Promise<void> {
    if (this.#told.has(run.id)) return;
    // Marked before sending; a resume that fails is reported, not repeated.
    this.#told.add(run.id);
    const report = (payload: string, category: string) => reportRun(this.#ports, run.id, payload, category, { status });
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

  /**
   * Takes the last assistant message that isn't blank. A child that never got a thread has no log,
   * and its error tells what happened.
   */
  #outcomeOf({ title, status, childThreadId, lastError }: OrchestrationChild) {
    const log = childThreadId
      ? this.#repository.listMessages({ threadId: childThreadId, userPromptCount: 1 }).events
      : [];
    const answer = log.findLast(({ role, content }) => role === "assistant" && content.trim() !== "");
    return { title, status, childThreadId, summary: summarizeChildOutput(answer?.content), error: lastError };
  }

  /** The application quits: runs stay as they are. */
  close(): void {
    // A pass under way starts no further child and leaves the run's status alone.
    this.#closed = true;
    this.#heartbeats.close();
  }
}
