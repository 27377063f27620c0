/*
 * Runs whole conversations through a SessionManager against scripted model replies and checks what
 * comes out on every side: live events, the stored log, files in the working folder and the
 * requests the model received. A test hands startSessions either a list of replies or a function
 * that picks one per request, opens a thread and sends prompts. Because runs go on in the
 * background, it then waits with ask, idle or heard before it asserts. Replies that hang on an
 * unresolved promise keep a turn open, so that a test can steer, queue, stop or quit in the middle
 * of it.
 */
import { existsSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ModelReply } from "../../../test/support/modelServer.ts";
import { git } from "../../../test/support/repositories.ts";
import { CODING, startSessions } from "../../../test/support/sessions.ts";

/** Answers "Re: PROMPT", after `first` have been used up. */
const echoing = (...first: ModelReply[]) => {
  const left = [...first];
  // Replies are used up in the order of requests, whatever the prompt says, so a retry or a
  // compaction request takes one too. Only the last line of the prompt is echoed: "context\nTwo"
  // gives "Re: Two".
  return ({ prompt }: { prompt: string }): ModelReply => left.shift() ?? `Re: ${prompt.split("\n").at(-1)}`;
};

test("a prompt runs a command, changes a file and gets an answer, and all of it is stored", async () => {
  const patch = "*** Begin Patch\n*** Update File: a.txt\n@@\n-one\n+two\n*** End Patch";
  // One prompt uses up all three replies, because the model is asked again after each tool call
  // until it answers with text alone.
  const { manager, newThread, ask, log, events, heard, folder } = await startSessions([
    { call: "exec_command", arguments: { cmd: "cat a.txt" } },
    { patch },
    { say: ["Chan", "ged [1fr] ", "\n\n| 1 | 2 |"] },
  ]);
  const thread = newThread();
  await ask(thread.id, " Change it ");
  // Waits for the event that already carries a diff, since the file statistics below are checked
  // on that same event.
  const change = await heard((event) => event.data?.files?.[0]?.diff);
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("two\n");
  expect(change).toMatchObject({ payload: "Updated 1 file", data: { category: "file_change" } });
  expect(change.data?.files).toMatchObject([
    {
      path: join(folder, "a.txt"),
      kind: "update",
      diffSource: "git_diff_worktree",
      diffStats: { added: 1, removed: 1 },
    },
  ]);

  const entries = log(thread.id);
  expect(entries[0]).toBe("user: Change it");
  expect(entries).toContain("Command completed: cat a.txt");
  // The pieces are joined with their inner spacing intact, and "[1fr]" must survive although it
  // resembles the tail of a terminal colour code.
  expect(entries).toContain("assistant: Changed [1fr] \n\n| 1 | 2 |");
  // Drafts, turn marks and run states are live events only; storing them would fill the
  // conversation with noise on reload.
  expect(entries.some((entry) => /Drafting|Turn|Run state/.test(entry))).toBe(false);

  const drafts = events.filter((event) => event.data?.category === "assistant_draft").map((event) => event.data?.text);
  // Each draft holds the whole text so far, not just the new piece: "Chan", then "Chan" + "ged
  // [1fr] ".
  expect(drafts.slice(0, 2)).toEqual(["Chan", "Changed [1fr] "]);
  const stored = events.find((event) => event.data?.message)?.data?.message;
  expect(stored).toMatchObject({ role: "user", content: "Change it", streamSeq: 1 });
  const answer = events.find((event) => event.type === "stdout");
  // Sequence numbers start at 1 and have no gaps here, so an entry at index 2 of the log has
  // streamSeq 3.
  expect(answer?.data?.streamSeq).toBe(entries.indexOf(`assistant: ${answer?.payload}`) + 1);
  // Events without a run state drop out through the empty array, which leaves exactly one change
  // to running and one back to idle.
  expect(events.flatMap((event) => event.data?.runState ?? [])).toEqual(["running", "idle"]);
  expect(manager.withRunState(thread).runState).toBe("idle");
});

test("images and texts of a prompt reach the agent as files that git never sees", async () => {
  const { manager, newThread, idle, model, folder, repository } = await startSessions(["Seen"]);
  const { id } = newThread();
  const png =
    "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";
  // None of these has a MIME type of its own. The second is percent-encoded rather than base64 and
  // declares size 0, yet must still be read. Only two attachments are stored in the end, so the
  // third is left out without failing the prompt.
  const attachments = [
    { name: "my shot.PNG", mimeType: "", dataUrl: png, size: 70 },
    { name: "notes", mimeType: "", dataUrl: "data:,hello%20there", size: 0 },
    { name: "broken", mimeType: "", dataUrl: "data:text/plain;charset=utf-8,x", size: 1 },
  ];
  // An empty input is accepted because there are attachments; a standard sentence takes its place
  // in the request.
  expect(await manager.sendInput(id, "", undefined, attachments)).toBe(true);
  await idle(id);
  const text = model.requests[0]!.prompt;
  expect(text).toContain("Please analyze the attached files.");
  // The prompt names each file as an absolute path in parentheses, in the order of the
  // attachments.
  const [image, note] = [...text.matchAll(/\((\/.+)\)/g)].map((match) => match[1]!);
  // The name keeps its place in the list, the space becomes an underscore and the extension is
  // lower-cased: "my shot.PNG" ends in "-1-my_shot.png".
  expect(image).toMatch(/-1-my_shot\.png$/);
  expect(readFileSync(note!, "utf8")).toBe("hello there");
  expect(git(folder, "status", "--porcelain")).toBe("");
  expect(repository.listMessages({ threadId: id }).events[0]?.attachments).toHaveLength(2);
});

test("a read-only thread changes nothing, however nicely its agent asks", async () => {
  // Asks for the command to be run outside the sandbox. Under the on-request policy this could
  // lead to an approval, which a read-only thread must not get.
  const leave = { sandbox_permissions: "require_escalated", justification: "May I?" };
  const { manager, newThread, idle, folder } = await startSessions([
    { call: "exec_command", arguments: { cmd: "touch made.txt", ...leave } },
    { patch: "*** Begin Patch\n*** Update File: a.txt\n@@\n-one\n+two\n*** End Patch" },
    "Done",
  ]);
  const { id } = newThread();
  await manager.sendInput(id, "Go", { ...CODING, sandboxMode: "read-only", approvalPolicy: "on-request" });
  await idle(id);
  // Both ways of writing are covered, the shell command and the patch, and the run still reaches
  // idle instead of hanging on an approval.
  expect(existsSync(join(folder, "made.txt"))).toBe(false);
  expect(readFileSync(join(folder, "a.txt"), "utf8")).toBe("one\n");
});

test("a question waits for its answer", async () => {
  const options = [
    { label: "Red", description: "r" },
    { label: "Blue", description: "b" },
  ];
  const question = { id: "colour", header: "Colour", question: "Which?", options };
  const { manager, newThread, idle, heard, model } = await startSessions([
    { call: "request_user_input", arguments: { questions: [question] } },
    "Blue it is",
  ]);
  const { id } = newThread();
  await manager.sendInput(id, "Paint", { collaborationMode: "plan" });
  // The request id exists only in this event, and the answer has to name it.
  const { data } = await heard("Waiting for your input");
  expect(manager.getRunState(id)).toBe("awaiting_input");
  // A wrong id rejects and must leave the real question pending, as the next call still answers
  // it.
  await expect(manager.submitUserInputAnswers(id, "unknown", {})).rejects.toThrow(
    "Pending user-input request not found.",
  );
  expect(await manager.submitUserInputAnswers(id, data!.requestId!, { colour: "Blue" })).toBe(true);
  expect(manager.getRunState(id)).toBe("running");
  await idle(id);
  // A single string is wrapped in a list before it goes back to the model as the tool's output, so
  // "Blue" arrives as ["Blue"].
  expect(model.requests[1]?.toolOutputs).toEqual(['{"answers":{"colour":{"answers":["Blue"]}}}']);
});

test("input joins the turn in flight, prompts wait for its end", async () => {
  // Holds the first reply open after "Working", so that the turn is surely still running when the
  // next two inputs arrive.
  const held = Promise.withResolvers<void>();
  const { manager, newThread, idle, heard, remembered, log } = await startSessions(
    echoing(["Working", { wait: held.promise }]),
  );
  const { id } = newThread();
  // Before the first run there is no agent to steer, which answers false. After a run the agent is
  // there but idle, and the same call rejects, as the end of this test shows.
  await expect(manager.steerInput(id, "Too early")).resolves.toBe(false);
  await manager.sendInput(id, "First");
  await heard((event) => event.type === "stdout");
  expect(await manager.steerInput(id, "Also this")).toBe(true);
  await manager.sendInput(id, "Second");
  held.resolve();
  await idle(id);
  expect(remembered()).toEqual(["First", "Also this", "Second"]);
  // Inputs are logged when they are sent, answers when they arrive. "Second" therefore stands
  // before the answer to "Also this", although its own turn starts only after that answer.
  expect(log(id)).toEqual([
    "user: First",
    "assistant: Working",
    "user: Also this",
    "user: Second",
    "assistant: Re: Also this",
    "assistant: Re: Second",
  ]);
  await expect(manager.steerInput(id, "Too late")).rejects.toThrow("Cannot steer: no active turn.");
  expect(log(id).at(-1)).toBe("assistant: Re: Second");
});

test("stopping ends the run and what waits behind it, keeps what was said, and the next prompt takes it up", async () => {
  // The second reply says its two pieces 50 ms apart and then never ends, so only stop can finish
  // that run.
  const { manager, newThread, ask, heard, remembered, log, repository, errors, events } = await startSessions(
    echoing("Fine", [{ say: ["Half an ", "answer"], pace: 50 }, { wait: new Promise(() => {}) }]),
  );
  const { id } = newThread();
  await ask(id, "One");
  await manager.sendInput(id, "Two");
  await manager.sendInput(id, "Three");
  await heard((event) => event.data?.text === "Half an ");
  expect(manager.stop(id)).toBe(true);
  expect(manager.getRunState(id)).toBe("idle");
  // The stop is announced before the idle state, and both have been sent by the time stop returns.
  expect(events.slice(-2).map(({ data }) => data?.phase ?? data?.runState)).toEqual(["stopped", "idle"]);
  expect(repository.getThread(id)?.status).toBe("stopped");
  expect(manager.stop(id)).toBe(false);
  await ask(id, "Four");
  // "Three" was still queued when the run was stopped, so it never reached the agent. The log
  // below keeps it all the same, because it was stored on sending.
  expect(remembered()).toEqual(["One", "Two", "Four"]);
  expect(log(id)).toEqual([
    "user: One",
    "assistant: Fine",
    "user: Two",
    "user: Three",
    "assistant: Half an",
    "Codex app server session stopped",
    "user: Four",
    "assistant: Re: Four",
  ]);
  expect(errors).toEqual([]);
});

test("other options wait until the agent is idle, and none are taken for a prompt that names none", async () => {
  const held = Promise.withResolvers<void>();
  const { manager, newThread, idle, ask, heard, model, folder, log } = await startSessions(
    echoing(["Working", { wait: held.promise }]),
  );
  const thread = newThread();
  // The request's input carries the whole conversation, with the sandbox notes of earlier turns,
  // so the last match is the one in force.
  const sandbox = () =>
    JSON.stringify(model.requests.at(-1)?.body.input)
      .match(/sandbox_mode` is `[a-z-]+/g)
      ?.at(-1);
  await manager.sendInput(thread.id, "First", { ...CODING, sandboxMode: "read-only" });
  await heard((event) => event.type === "stdout");
  // Asks for another model in the middle of a turn. The turn has to finish undisturbed, which the
  // unchanged log below confirms.
  await manager.start(thread, folder, { ...CODING, model: "gpt-5.3-codex", sandboxMode: "read-only" });
  held.resolve();
  await idle(thread.id);
  expect(log(thread.id)).toEqual(["user: First", "assistant: Working"]);
  // Names no options, so the ones left waiting by start apply: the new model, still read-only.
  await ask(thread.id, "Second");
  expect(model.requests.at(-1)?.body.model).toBe("gpt-5.3-codex");
  expect(sandbox()).toContain("read-only");
  await ask(thread.id, "Third", CODING);
  expect(sandbox()).toContain("workspace-write");
});

test("a run that fails is told in the conversation, and the next one works", async () => {
  const { newThread, ask, events, log, repository } = await startSessions(
    echoing(
      { fail: "401 Unauthorized: Missing bearer or basic authentication", status: 401 },
      { fail: "Something broke", status: 400 },
    ),
  );
  const { id } = newThread();
  await ask(id, "One");
  const failure = events.findLast((event) => event.type === "stderr");
  expect(failure?.payload).toMatch(/^Codex run failed: .*401 Unauthorized/);
  // A failed login gets its own category and flag, while the 400 after it is a plain runtime
  // error.
  expect(failure?.data).toMatchObject({ phase: "failed", category: "auth", authRequired: true });
  expect(repository.getThread(id)?.status).toBe("error");
  await ask(id, "Two");
  expect(events.findLast((event) => event.type === "stderr")?.data).toMatchObject({ category: "runtime_error" });
  await ask(id, "Three");
  expect(log(id).at(-1)).toBe("assistant: Re: Three");
});

test("a conversation that outgrew the model is compacted, and the prompt tried again", async () => {
  // Four requests are made: "Fine" answers One, the failure meets Two, "Summary" answers the
  // compaction, and the echo answers the second try at Two. The prompt is logged once although it
  // is sent twice.
  const { newThread, ask, log } = await startSessions(
    echoing(
      "Fine",
      { fail: "Your input exceeds the context window of this model.", code: "context_length_exceeded" },
      "Summary",
    ),
  );
  const { id } = newThread();
  await ask(id, "One");
  await ask(id, "Two");
  expect(log(id).slice(2)).toEqual(["user: Two", "Context compacted, retrying your prompt...", "assistant: Re: Two"]);
});

test("threads run side by side, quitting keeps what was said, and after it the agents remember", async () => {
  const cut: ModelReply = [{ say: ["Half", " said"], pace: 30 }, { wait: new Promise(() => {}) }];
  // The reply depends on the prompt here, since three threads ask at once and the order of their
  // requests is not fixed.
  const world = await startSessions(({ prompt }) => (prompt === "C1" ? cut : `Re: ${prompt}`));
  const [one, two, three] = [world.newThread(), world.newThread(), world.newThread()];
  // C1 is only sent, not waited for, because its reply never ends.
  await Promise.all([world.ask(one.id, "A1"), world.ask(two.id, "B1"), world.manager.sendInput(three.id, "C1")]);
  await world.heard((event) => event.data?.text === "Half said");
  expect(world.manager.hasActiveAgentSessionInProject(world.project.id)).toBe(true);
  await world.restart();
  expect(world.repository.getThread(one.id)?.status).toBe("running");
  expect(world.manager.hasActiveAgentSessionInProject(world.project.id)).toBe(false);
  // The half answer was never completed by the model, so quitting itself has to store the last
  // draft.
  expect(world.log(three.id)).toEqual(["user: C1", "assistant: Half said"]);
  await world.ask(one.id, "A2");
  expect(world.remembered()).toEqual(["A1", "A2"]);
  await world.ask(two.id, "B2");
  expect(world.remembered()).toEqual(["B1", "B2"]);
});

test("deleting a thread ends its agent and those split off from it, and late events go nowhere", async () => {
  const { manager, newThread, heard, repository, events, errors, folder } = await startSessions(() => [
    { say: ["Go", "ing"], pace: 20 },
    { call: "exec_command", arguments: { cmd: "sleep 1; touch late.txt" } },
  ]);
  const parent = newThread();
  const child = newThread({ parentThreadId: parent.id });
  await manager.sendInput(child.id, "Go");
  await heard("Running command");
  // Only the parent is named; the busy agent belongs to its child and is found through
  // parentThreadId.
  manager.disposeThreads([parent.id]);
  repository.deleteThread(parent.id);
  const count = events.length;
  // Outlasts the command's sleep of one second, so a command that survived would have made
  // late.txt by now.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(events.length).toBe(count);
  expect(errors).toEqual([]);
  expect(existsSync(join(folder, "late.txt"))).toBe(false);
});

test("an agent that is stopped while it starts doesn't come up, and one that died is replaced", async () => {
  // The command kills its shell's parent process, which is the app server itself.
  const { manager, newThread, ask, log, remembered, repository, folder, errors } = await startSessions(
    echoing("Fine", { call: "exec_command", arguments: { cmd: "kill -9 $PPID" } }),
  );
  const thread = newThread();
  const sent = manager.sendInput(thread.id, "Too fast");
  // Long enough for the start to get under way, too short for it to finish.
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(manager.stop(thread.id)).toBe(true);
  await expect(sent).rejects.toThrow("stopped while it was starting");
  expect(manager.stop(thread.id)).toBe(false);
  expect(repository.getThread(thread.id)?.status).toBe("stopped");

  await Promise.all([manager.start(thread, folder), manager.start(thread, folder)]);
  // Killing a process outside the sandbox needs full access.
  const options = { ...CODING, sandboxMode: "danger-full-access" } as const;
  await ask(thread.id, "One", options);
  await ask(thread.id, "Die", options);
  expect(log(thread.id).at(-1)).toBe("Codex run failed: Codex app server exited (signal SIGKILL).");
  await ask(thread.id, "Two");
  // "Too fast" never reached an agent, while "Die" did and is remembered by the replacement.
  expect(remembered()).toEqual(["One", "Die", "Two"]);
  expect(errors).toEqual([]);
});

test("looking through many threads leaves few agents, and each thread still remembers", async () => {
  const world = await startSessions(echoing("Fine"));
  const threads = Array.from({ length: 9 }, () => world.newThread());
  await world.ask(threads[0]!.id, "One");
  await world.restart();
  for (const thread of threads) await world.manager.start(thread, world.folder);
  // Node lists one ProcessWrap for each child process that keeps its event loop alive, so this
  // counts the live agents.
  const running = process.getActiveResourcesInfo().filter((resource) => resource === "ProcessWrap");
  expect(running.length).toBeLessThan(7);
  // This thread was started first, with eight others after it, and must remember whether or not
  // its agent is still up.
  await world.ask(threads[0]!.id, "Two");
  expect(world.remembered()).toEqual(["One", "Two"]);
  expect(world.errors).toEqual([]);
});

test("no agent starts in a folder that is gone, and the prompt stays with its writer", async () => {
  const { manager, newThread, folder, log } = await startSessions();
  renameSync(folder, `${folder}-moved`);
  // Puts the folder back even when an assertion fails.
  onTestFinished(() => renameSync(`${folder}-moved`, folder));
  const { id } = newThread();
  await expect(manager.sendInput(id, "Hi")).rejects.toThrow(`The folder ${folder} does not exist.`);
  // The folder is checked before the prompt is stored; otherwise the log would show a message that
  // no agent ever got.
  expect(log(id)).toEqual([]);
  expect(manager.hasActiveAgentSessionInProject(newThread().projectId)).toBe(false);
});

test("thoughts are shown as they grow and stored once; full access for a skill lasts one prompt", async () => {
  const { manager, newThread, idle, ask, events, log, model, repository, project } = await startSessions(
    echoing([{ think: ["Hm", ", well", ", yes"] }, "Fine"]),
  );
  const { id } = newThread();
  const sandbox = () =>
    JSON.stringify(model.requests.at(-1)?.body.input)
      .match(/sandbox_mode` is `[a-z-]+/g)
      ?.at(-1);
  repository.setProjectSettings({ projectId: project.id, lastDetectedPreviewUrl: "http://localhost:3000/" });
  // Passes no options, so the full access seen below comes from the skill alone.
  await manager.sendInput(id, "Browse", undefined, [], [{ name: "playwright-interactive", path: "/skills/p" }]);
  await idle(id);
  expect(sandbox()).toContain("danger-full-access");
  expect(model.requests[0]?.prompt).toContain("Browse\n\nDetected preview URL: http://localhost:3000/\n");
  // Each growth of the thought is an event of its own, but the log holds just the final text.
  expect(events.filter((event) => event.data?.category === "reasoning").length).toBeGreaterThan(2);
  expect(log(id).filter((entry) => entry.startsWith("Hm"))).toEqual(["Hm, well, yes"]);
  await ask(id, "Go on");
  expect(sandbox()).toContain("workspace-write");
});
