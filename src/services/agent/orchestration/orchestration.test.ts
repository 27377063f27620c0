/*
 * Plays whole orchestrations through real sessions against a scripted model, whose answer function
 * picks each reply by the prompt it gets. A parent's reply proposes sub-threads, their prompts
 * come back to the same function, and so does the parent's follow-up with the results. The tests
 * wait for announced events before they look at records and logs, since the work goes on in the
 * background.
 */
import { expect, test } from "vitest";
import type { ModelReply, ModelRequest } from "../../../../test/support/modelServer.ts";
import { startSessions } from "../../../../test/support/sessions.ts";
import { parseOrchestrationCompletion } from "../../../shared/subthreads.ts";

/**
 * A model reply with a proposal in it. Each child is prompted with "Do" and its title, which is
 * how the answer functions tell the children apart.
 */
const propose = (...titles: string[]) => {
  const tasks = titles.map((title) => ({ key: title, title, prompt: `Do ${title}` }));
  const proposal = { reason: "Large", parentGoal: "Everything", tasks };
  return `Splitting.\n<subthread_proposal_v1>${JSON.stringify(proposal)}</subthread_proposal_v1>`;
};
/**
 * A reply that waits for this never ends by itself: the turn lasts until something stops it.
 */
const never = new Promise(() => {});

test("sub-threads run three at a time, a failed one frees its place, and the parent takes up what came out", async () => {
  // Holds the first children until three are at work together. Without it quick replies might
  // never overlap, and the highest count would prove nothing. Once open it stays open, so the
  // later children pass straight through.
  const gate = Promise.withResolvers<void>();
  let atOnce = 0;
  let most = 0;
  const answer = async ({ prompt }: ModelRequest): Promise<ModelReply> => {
    // The parent's turn stays open after its proposal, so it can go on only if the orchestration
    // pauses it.
    if (prompt === "Build") return [propose("a", "b", "c", "d", "e"), { wait: never }];
    if (prompt.startsWith("Sub-thread orchestration")) return "All done";
    most = Math.max(most, ++atOnce);
    if (atOnce === 3) gate.resolve();
    await gate.promise;
    atOnce--;
    return prompt === "Do b" ? { fail: "No luck", status: 400 } : `Did ${prompt}`;
  };
  const { manager, newThread, heard, idle, log, repository, model, errors } = await startSessions(answer);
  const { id } = newThread();
  await manager.sendInput(id, "Build", { collaborationMode: "coding", sandboxMode: "read-only" });
  await heard("Sub-threads finished, resuming parent synthesis");
  await heard("All done");
  await idle(id);
  expect(most).toBe(3);

  const { run, children } = manager.getOrchestrationRun(manager.listOrchestrationRuns(id)[0]!.id)!;
  // One failed child makes the whole run failed, although the other four complete and the parent
  // still gets their results.
  expect(run.status).toBe("failed");
  expect(children.map((child) => child.status)).toEqual(["completed", "failed", "completed", "completed", "completed"]);
  // The results reach the parent as a user message. Parsing that text back checks what the agent
  // was really told, not just what was stored.
  const told = log(id)
    .find((entry) => entry.startsWith("user: Sub-thread"))!
    .slice("user: ".length);
  expect(
    parseOrchestrationCompletion(told)?.outcomes.map(({ title, summary, error }) => [title, summary, error]),
  ).toEqual([
    ["a", "Did Do a", undefined],
    ["b", "No assistant output captured.", expect.stringContaining("No luck")],
    ...["c", "d", "e"].map((title) => [title, `Did Do ${title}`, undefined]),
  ]);
  expect(log(id)).toContain("Paused parent turn until sub-threads complete");
  // The run's state is announced when it changes, not once for each of the five children.
  expect(log(id).filter((entry) => entry.startsWith("Orchestration "))).toEqual([
    "Orchestration running",
    "Orchestration failed",
  ]);
  // A child works with its parent's permissions.
  const asked = model.requests.find((request) => request.prompt === "Do a")!;
  expect(JSON.stringify(asked.body.input)).toContain("sandbox_mode` is `read-only");
  expect(repository.getThread(children[0]!.childThreadId!)).toMatchObject({ title: "a", parentThreadId: id });
  expect(errors).toEqual([]);
});

// Two levels deep: the user's thread gets "outer" started without being asked, but what "outer"
// proposes stays at "proposed" until it is approved.
test("what a sub-thread proposes waits for the user, who may choose, stop and retry", async () => {
  const answer = ({ prompt }: ModelRequest): ModelReply => {
    if (prompt === "Build") return propose("outer");
    if (prompt === "Do outer") return [propose("x", "y"), { wait: never }];
    return prompt === "Do y" ? { wait: never } : "Fine";
  };
  const { manager, newThread, heard, log } = await startSessions(answer);
  const { id } = newThread();
  await manager.sendInput(id, "Build");
  // The event belongs to the thread that made the proposal, which is the sub-thread and not the
  // one the user wrote to.
  const { threadId: outer, data } = await heard("2 sub-threads wait for your approval");
  const runId = data!.runId!;
  const states = () => manager.getOrchestrationRun(runId)!.children.map((child) => [child.title, child.status]);
  expect(states()).toEqual([
    ["x", "proposed"],
    ["y", "proposed"],
  ]);
  expect(await manager.approveOrchestrationProposal("unknown")).toBe(false);
  // Approving a selection also decides about the rest: x, which was left out, is canceled and
  // can't start later.
  expect(await manager.approveOrchestrationProposal(runId, ["y"])).toBe(true);
  expect(states()).toEqual([
    ["x", "canceled"],
    ["y", "running"],
  ]);

  const child = manager.getOrchestrationRun(runId)!.children[1]!;
  // Stopping takes the id of the child's thread, retrying below the id of its record in the run.
  expect(await manager.stopOrchestrationChild(child.childThreadId!)).toBe(true);
  expect(manager.getRunState(child.childThreadId!)).toBe("idle");
  expect(await manager.retryOrchestrationChild(child.id)).toBe(true);
  // A retry adds a new child with the same title and leaves the stopped one as it was.
  expect(states()).toEqual([
    ["x", "canceled"],
    ["y", "stopped"],
    ["y", "running"],
  ]);
  expect(log(outer)).toContain("Child stopped: y");
});

test("feedback reaches a child, a wrong address harms nobody, and a restart stops what ran", async () => {
  const prompts: string[] = [];
  let child = "";
  const world = await startSessions(({ prompt }: ModelRequest): ModelReply => {
    prompts.push(prompt);
    if (prompt === "Build") return propose("a");
    if (prompt === "Build more") return [propose("b"), { wait: never }];
    if (prompt === "Do b") return { wait: never };
    if (!prompt.startsWith("Sub-thread orchestration")) return "Fine";
    // The parent learns its children's ids from the text of the follow-up prompt alone, so the
    // reply has to find one there as an agent would.
    child = /childThreadId: ([\w-]+)/.exec(prompt)![1]!;
    // The unknown id comes first, so the test fails if it keeps the valid update behind it from
    // being delivered.
    const updates = [
      { childThreadId: "nobody", feedback: "?" },
      { childThreadId: child, feedback: "Better" },
    ];
    return `<subthread_feedback_v1>${JSON.stringify({ updates })}</subthread_feedback_v1>`;
  });
  const { id } = world.newThread();
  await world.manager.sendInput(id, "Build");
  await world.heard("Sent follow-up feedback to child");
  await world.idle(child);
  expect(prompts).toContain("Feedback from parent orchestration:\nBetter");
  // Feedback continues the child's own thread as another user message, which it answers like any
  // other.
  expect(world.log(child).slice(-2)).toEqual(["user: Feedback from parent orchestration:\nBetter", "assistant: Fine"]);

  await world.idle(id);
  // Neither the parent nor b ever finishes here, so the restart surely meets a run that is still
  // going.
  await world.manager.sendInput(id, "Build more");
  await world.heard("Child started: b");
  await world.heard("Paused parent turn");
  await world.restart();
  const [latest] = world.manager.listOrchestrationRuns(id);
  expect(latest?.status).toBe("stopped");
  expect(world.manager.getOrchestrationRun(latest!.id)?.children[0]).toMatchObject({ status: "stopped" });
  expect(world.events).toEqual([]);
});
