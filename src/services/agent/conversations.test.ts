/*
 * Runs whole conversations against a scripted model and compares two records of them: the thread's
 * own log and what the agent still remembers when it is next asked. Forks, compactions and reviews
 * each touch both records, and the tests check where the two agree and where they differ on
 * purpose. Held promises keep a reply open, so that a step can be taken in the middle of a run.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ModelReply } from "../../../test/support/modelServer.ts";
import { startSessions } from "../../../test/support/sessions.ts";

const REVIEW_NOTE = expect.stringContaining("<user_action>");

test("a fork remembers what its log holds: steering, dropped prompts and reviews are no turns like the others", async () => {
  const held = Promise.withResolvers<void>();
  // "Two" stays open until it has been steered. "Four" never gets an answer, so its run can end
  // only by being stopped, and the prompt queued behind it is never reached.
  const replies: Record<string, ModelReply> = {
    Two: ["Working", { wait: held.promise }],
    Four: { wait: new Promise(() => {}) },
  };
  const { manager, newThread, ask, idle, heard, remembered, log, repository } = await startSessions(
    ({ prompt }) => replies[prompt] ?? `Re: ${prompt.slice(0, 20)}`,
  );
  const { id } = newThread();
  await ask(id, "One");
  await manager.sendInput(id, "Two");
  await heard("Working");
  await manager.steerInput(id, "Two and a half");
  held.resolve();
  await idle(id);
  expect(await manager.reviewThread(id, " Look ")).toBe(true);
  await idle(id);
  await ask(id, "Three");
  await manager.sendInput(id, "Four");
  await manager.sendInput(id, "Never sent");
  await heard(
    (event) =>
      event.data?.category === "turn" && event.payload === "Turn started" && log(id).includes("user: Never sent"),
  );
  await new Promise((resolve) => setTimeout(resolve, 100));
  manager.stop(id);

  // Undefined when no message has that text; forkThread then gets no cut position.
  const cutAt = (text: string) =>
    repository.listMessagesForFork({ threadId: id }).find((entry) => entry.content === text)?.streamSeq;
  // Each case names the prompt to cut at and what the agent must remember. "Never sent" is in the
  // log but in none of these lists, because no turn ever took it up.
  for (const [cut, memory] of [
    ["One", ["One"]],
    ["Two and a half", ["One", "Two", "Two and a half"]],
    ["Three", ["One", "Two", "Two and a half", REVIEW_NOTE, "Three"]],
    ["", ["One", "Two", "Two and a half", REVIEW_NOTE, "Three", "Four"]],
  ] as const) {
    const fork = await manager.forkThread(id, cutAt(cut));
    expect(fork).toMatchObject({ title: "Thread (fork)", parentThreadId: id, status: "created" });
    // The cut includes the prompt itself but not the answer to it.
    if (cut) expect(log(fork!.id).at(-1)).toBe(`user: ${cut}`);
    await ask(fork!.id, "Go on");
    // Stopping "Four" leaves the agent a note about the broken turn, which is not what is compared
    // here.
    expect(remembered().filter((text) => !text.startsWith("<turn_aborted>"))).toEqual([...memory, "Go on"]);
  }
});

test("a fork from before a compaction doesn't know what was summed up", async () => {
  const { manager, newThread, ask, idle, remembered, repository } = await startSessions(() => "Fine");
  const { id } = newThread();
  await ask(id, "One");
  await ask(id, "Two");
  await manager.compactThread(id);
  await idle(id);
  await ask(id, "Three");
  const summary = expect.stringMatching(/^Another language model/);
  // The compaction ran between "Two" and "Three". A cut at "Two" therefore still carries the
  // summary, while a cut at "One" has no trace of it.
  for (const [cut, memory] of [
    ["One", ["One"]],
    ["Two", ["One", "Two", summary]],
  ] as const) {
    const { streamSeq } = repository.listMessagesForFork({ threadId: id }).find((entry) => entry.content === cut)!;
    const fork = await manager.forkThread(id, streamSeq);
    await ask(fork!.id, "Go on");
    expect(remembered()).toEqual([...memory, "Go on"]);
  }
});

test("a fork whose agent has lost its records leaves nothing behind; one that was never asked has none", async () => {
  const { manager, newThread, ask, home, repository, project, folder, log } = await startSessions(() => "Fine");
  expect(await manager.forkThread("unknown")).toBeNull();
  const fresh = newThread();
  // Started but never asked: there is no conversation to copy, and the fork must still be able to
  // begin one.
  await manager.start(fresh, folder);
  const fork = await manager.forkThread(fresh.id);
  await ask(fork!.id, "Hi");
  expect(log(fork!.id)).toEqual(["user: Hi", "assistant: Fine"]);

  manager.stop(fork!.id);
  // Takes away the agent's records while the repository still knows the thread.
  rmSync(join(home.path, "sessions"), { recursive: true });
  await expect(manager.forkThread(fork!.id)).rejects.toThrow(/rollout/);
  // The two are the fresh thread and its first fork; a row left by the failed fork would make
  // three.
  expect(repository.listThreads({ projectId: project.id })).toHaveLength(2);
});

test("a conversation is compacted with and without a live agent, and never breaks off a run", async () => {
  const held = Promise.withResolvers<void>();
  const world = await startSessions(({ prompt }) => (prompt === "Two" ? [{ wait: held.promise }, "Done"] : "Fine"));
  const { id } = world.newThread();
  expect(await world.manager.compactThread(id)).toBe(false);
  await world.ask(id, "One");
  expect(await world.manager.compactThread(id)).toBe(true);
  expect(world.manager.getRunState(id)).toBe("running");
  await world.idle(id);
  expect(world.log(id).slice(-2)).toEqual(["Context compaction started", "Context compaction finished"]);

  await world.manager.sendInput(id, "Two");
  // The run is still held here, so this must answer before the compaction begins. Waiting for the
  // beginning would hang the test, as the reply is released only on the next line.
  expect(await world.manager.compactThread(id)).toBe(true);
  held.resolve();
  await world.idle(id);
  expect(world.log(id).slice(-3)).toEqual([
    "assistant: Done",
    "Context compaction started",
    "Context compaction finished",
  ]);

  // After a restart no agent is live, so the compaction has to resume the conversation with a
  // client of its own.
  await world.restart();
  expect(await world.manager.compactThread(id)).toBe(true);
  await world.ask(id, "Three");
  // compactThread answers once the compaction has begun. "Three" is thus stored while it still
  // runs, but gets its reply only afterwards.
  expect(world.log(id).slice(-4)).toEqual([
    "Context compaction started",
    "user: Three",
    "Context compaction finished",
    "assistant: Fine",
  ]);
  // Three compactions have run, yet one summary is left: a new one takes the place of the last.
  expect(world.remembered().filter((text) => /^Another language model/.test(text))).toHaveLength(1);
  expect(world.errors).toEqual([]);
});

test("there is nothing to compact before the first prompt, and stopping calls a compaction off", async () => {
  const { manager, newThread, ask, folder, log, model } = await startSessions(() => "Fine");
  const thread = newThread();
  await manager.start(thread, folder);
  expect(await manager.compactThread(thread.id)).toBe(false);
  manager.stop(thread.id);
  expect(await manager.compactThread(thread.id)).toBe(false);

  await ask(thread.id, "One");
  manager.stop(thread.id);
  // Not awaited, so that the stop below comes before the compaction has begun.
  const compacting = manager.compactThread(thread.id);
  expect(manager.stop(thread.id)).toBe(true);
  // Being called off counts as true, not as a failure.
  expect(await compacting).toBe(true);
  await ask(thread.id, "Two");
  expect(log(thread.id)).not.toContain("Context compaction started");
  // One request each for "One" and "Two"; a compaction would have added a third.
  expect(model.requests).toHaveLength(2);
});

test("a commit is reviewed in its thread", async () => {
  const finding = {
    overall_explanation: "Sound work",
    findings: [],
    overall_correctness: "ok",
    overall_confidence_score: 1,
  };
  const { manager, newThread, idle, log, model } = await startSessions([JSON.stringify(finding)]);
  const { id } = newThread();
  expect(await manager.reviewCommit(id, "HEAD", "Start")).toBe(true);
  await idle(id);
  expect(model.requests[0]?.prompt).toContain("HEAD");
  // A review opens with this report, not with a prompt from the user.
  expect(log(id)[0]).toBe("Starting code review...");
  expect(log(id).some((entry) => entry.startsWith("assistant: ") && entry.includes("Sound work"))).toBe(true);
});
