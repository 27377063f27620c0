/*
 * Walks one run with two children through three beats on a fake clock, which drives both the
 * interval and the dates compared with it. The repository is a real temporary one, and the reports
 * are collected in place of events.
 */
import { afterEach, expect, test, vi } from "vitest";
import { temporaryRepository } from "../../store/testing.ts";
import { Heartbeats } from "./heartbeats.ts";
import type { OrchestrationPorts } from "./runs.ts";

afterEach(() => void vi.useRealTimers());

test("the parent hears of children that have been silent for long, until none is at work", async () => {
  vi.useFakeTimers();
  const { repository, userData, remove } = temporaryRepository();
  const project = repository.createProject({ name: "p", path: userData });
  const parentThreadId = repository.createThread({ projectId: project.id, title: "t" }).id;
  const proposal = { reason: "", parentGoal: "", tasks: [] };
  const { id: runId } = repository.createOrchestrationRun({ parentThreadId, proposal, policy: "auto" });
  const [a, b] = ["a", "b"].map((title) =>
    repository.createOrchestrationChild({ runId, taskKey: title, title, prompt: title, status: "running" }),
  );
  const told: unknown[] = [];
  const emit: OrchestrationPorts["emit"] = (_, payload, data) => told.push([payload, data.runningCount]);
  const heartbeats = new Heartbeats({ repository, emit } as OrchestrationPorts);

  heartbeats.start(runId);
  vi.advanceTimersByTime(60_000);
  repository.updateOrchestrationChild({ id: a!.id, lastCheckinAt: new Date().toISOString() });
  vi.advanceTimersByTime(30_000);
  // At 90 s a check-in must be later than 0 s: a's at 60 s is, so only b is silent. The second
  // number still counts both as running.
  expect(told).toEqual([["Heartbeat: 1 sub-thread still running", 2]]);
  vi.advanceTimersByTime(90_000);
  // At 180 s the limit is 90 s. The beat itself stamped b at exactly 90 s, which is not later, so
  // b is silent again along with a.
  expect(told[1]).toEqual(["Heartbeat: 2 sub-threads still running", 2]);

  for (const child of [a, b]) repository.updateOrchestrationChild({ id: child!.id, status: "completed" });
  vi.advanceTimersByTime(90_000);
  // The beat at 270 s finds no child running and ends its own timer.
  expect(vi.getTimerCount()).toBe(0);
  expect(told).toHaveLength(2);
  vi.useRealTimers();
  await remove();
});
