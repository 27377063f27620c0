/*
 * Keeps one interval per run, and at each beat reports the running children without a recent
 * check-in to the parent. A run's interval ends itself at the first beat that finds no child
 * running, so callers need not stop it.
 */
import { pluralize } from "../../../shared/text.ts";
import { type OrchestrationPorts, reportRun } from "./runs.ts";

const HEARTBEAT_MS = 90_000;

/** Tells the parent of a run when children have been silent for long. Nothing happens to them. */
export class Heartbeats {
  readonly #ports: OrchestrationPorts;
  readonly #timers = new Map<string, NodeJS.Timeout>();

  constructor(ports: OrchestrationPorts) {
    this.#ports = ports;
  }

  /** Starts the run's heartbeat anew. */
  start(runId: string): void {
    clearInterval(this.#timers.get(runId));
    // Unreferenced, so a waiting heartbeat doesn't keep the process alive.
    this.#timers.set(runId, setInterval(() => this.#beat(runId), HEARTBEAT_MS).unref());
  }

  #beat(runId: string): void {
    const { repository } = this.#ports;
    const running = repository.listOrchestrationChildren(runId).filter((child) => child.status === "running");
    if (running.length === 0) {
      clearInterval(this.#timers.get(runId));
      this.#timers.delete(runId);
      return;
    }
    const silentSince = Date.now() - HEARTBEAT_MS;
    // Negated on purpose: a missing check-in parses to NaN, for which every comparison is false,
    // and so counts as silent.
    const silent = running.filter(({ lastCheckinAt }) => !(Date.parse(lastCheckinAt ?? "") > silentSince));
    if (silent.length === 0) return;
    const lastCheckinAt = new Date().toISOString();
    // The report counts as a check-in, so a child is next reported after another full period of
    // silence.
    for (const { id } of silent) repository.updateOrchestrationChild({ id, lastCheckinAt });
    const payload = `Heartbeat: ${pluralize(silent.length, "sub-thread", "sub-threads")} still running`;
    reportRun(this.#ports, runId, payload, "orchestration_heartbeat", { runningCount: running.length });
  }

  close(): void {
    for (const timer of this.#timers.values()) clearInterval(timer);
    this.#timers.clear();
  }
}
