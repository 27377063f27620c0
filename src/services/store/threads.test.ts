/*
 * Checks threads, their conversation log and the orchestration records through the public calls of
 * a real repository. Before each test a new store with one project is opened, and the helpers
 * fetch the current repository on every call, so they keep working after a reopen. Database
 * results are compared at once, while the mirrored log files are read only after pending writes
 * have been flushed.
 */
import { existsSync, readFileSync } from "node:fs";
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import type { InstallStatus, MessageAttachment, MessageRole } from "../../shared/records/index.ts";
import { type TemporaryRepository, temporaryRepository } from "./testing.ts";

let temporary: TemporaryRepository;
let projectId: string;
beforeEach(() => {
  temporary = temporaryRepository();
  // Registered before the project is created, so the folder is removed even when that step fails.
  onTestFinished(temporary.remove);
  projectId = temporary.repository.createProject({ name: "App", path: "/app" }).id;
});

/**
 * A function, not a constant: `reopen` puts another repository into `temporary`, and a kept
 * reference would point to the closed one.
 */
const store = () => temporary.repository;
/**
 * Without a parent the field is left out altogether instead of being passed as undefined.
 */
const createThread = (title: string, parentThreadId?: string) =>
  store().createThread({ projectId, title, ...(parentThreadId && { parentThreadId }) });
const titles = (options = {}) =>
  store()
    .listThreads(options)
    .map(({ title }) => title);
/**
 * Takes one digit only: 3 gives "2040-01-01T03:00:00.000Z", but 10 would give the malformed
 * "T010". The far year keeps these times later than those the clock gives to new threads.
 */
const at = (hour: number) => `2040-01-01T0${hour}:00:00.000Z`;

describe("threads", () => {
  it("are listed by their newest prompt or answer", () => {
    const [a, b, c] = ["a", "b", "c"].map((title) => createThread(title));
    const say = (thread: typeof a, role: MessageRole, hour: number) =>
      store().appendMessage({ threadId: thread!.id, role, content: "", ts: at(hour) });
    // The order tells the rules apart. Thread a counts with 3, though its last entry says 1; b
    // counts with 2; the system entry at 9 doesn't lift c, which would otherwise come first.
    say(a, "user", 3);
    say(a, "assistant", 1);
    say(b, "user", 2);
    say(c, "system", 9);
    expect(titles()).toEqual(["a", "b", "c"]);
    // An empty project id filters nothing. The listing shows the time of the newest prompt or
    // answer, while reading the thread by itself still gives its own `updatedAt`.
    expect(store().listThreads({ projectId: "" })[0]?.updatedAt).toBe(at(3));
    expect(store().getThread(a!.id)?.updatedAt).toBe(a!.updatedAt);
    expect(titles({ projectId: "other" })).toEqual([]);
  });

  it("keep what an update leaves out", () => {
    const { id } = createThread("old");
    // An empty title is a value and gets stored, the color is trimmed, and `provider` alone sets
    // `harnessId` as well.
    const pinned = store().updateThread({ id, title: "", color: " red ", pinned: true, provider: "gemini" });
    expect(pinned).toMatchObject({
      title: "",
      color: "red",
      harnessId: "gemini",
      provider: "gemini",
      status: "created",
    });
    // Pinning a pinned thread again must keep the first `pinnedAt`: the comparison allows only the
    // status and `updatedAt` to differ.
    const again = store().updateThread({ id, status: "stopped", pinned: true });
    expect(again).toEqual({ ...pinned, status: "stopped", updatedAt: again.updatedAt });
    // A blank color clears the field, in contrast to one that is left out; the cleared fields are
    // absent from the record, not merely empty.
    const cleared = store().updateThread({ id, color: " ", pinned: false });
    expect(cleared).not.toHaveProperty("color");
    expect(cleared).not.toHaveProperty("pinnedAt");
    expect(() => store().updateThread({ id: "unknown" })).toThrow("Thread not found");
  });

  it("read an unknown agent as codex and leave it stored", () => {
    // The cast lets through an agent id that the type doesn't know, as a stored record might hold.
    const { id } = store().createThread({ projectId, title: "", harnessId: "future" as "codex" });
    expect(store().updateThread({ id, title: "x" })).toMatchObject({ harnessId: "codex", provider: "codex" });
  });

  it("are archived and deleted with all that was split off from them", () => {
    const parent = createThread("parent");
    const child = createThread("child", parent.id);
    const grandchild = createThread("grandchild", child.id);
    createThread("stranger");
    store().updateThread({ id: child.id, pinned: true });
    // The pin blocks archiving only for the thread that is named: archiving the parent right after
    // succeeds and takes the pinned child along.
    expect(() => store().archiveThread(child.id, true)).toThrow("Pinned threads must be unpinned before archiving");
    store().archiveThread(parent.id, true);
    expect([titles(), titles({ includeArchived: true }).length]).toEqual([["stranger"], 4]);
    store().archiveThread(parent.id, false);
    expect(titles()).toHaveLength(4);

    store().appendMessage({ threadId: grandchild.id, role: "user", content: "hello" });
    const { threadDir } = store().getThreadStoragePaths(grandchild.id);
    // Both sides are sorted because the order within a family is not part of what is tested.
    expect(store().listThreadFamily(parent.id).sort()).toEqual([parent.id, child.id, grandchild.id].sort());
    store().deleteThread(parent.id);
    expect(titles()).toEqual(["stranger"]);
    expect(store().listMessagesForFork({ threadId: grandchild.id })).toEqual([]);
    // Deleting empties the log in the store, yet the thread's folder is still on the disk
    // afterwards.
    expect(existsSync(threadDir)).toBe(true);
    expect(() => store().deleteThread(parent.id)).toThrow("Thread not found");
  });

  it("follow their agent process", () => {
    const { id } = createThread("talk");
    const session = { threadId: id, ptyPid: 1, cwd: "/app", envHash: "h" };
    const status = () => store().getThread(id)?.status;
    // Stopping a thread that has no session creates none, but still marks the thread as stopped.
    store().stopSession(id);
    expect([store().getSession(id), status()]).toEqual([null, "stopped"]);
    store().startSession(session);
    store().stopSession(id);
    expect(store().getSession(id)?.stoppedAt).toBeDefined();
    // A restart replaces the thread's session: the new process id is in, and `stoppedAt` from the
    // earlier run is gone.
    const restarted = store().startSession({ ...session, ptyPid: 2 });
    expect(restarted).toEqual({ ...session, ptyPid: 2, startedAt: restarted.startedAt });
    expect(status()).toBe("running");
    store().setThreadErrored(id);
    expect(status()).toBe("error");
    expect(() => store().startSession({ ...session, threadId: "unknown" })).toThrow("FOREIGN KEY");
  });

  it("remember the agent's own id for the conversation", () => {
    const { id } = createThread("talk");
    store().setProviderThreadId(id, "codex", "first");
    // The id is kept per thread and agent, so the second call replaces the first, and asking for
    // another agent gives null.
    store().setProviderThreadId(id, "codex", "second");
    expect([store().getProviderThreadId(id, "codex"), store().getProviderThreadId(id, "gemini")]).toEqual([
      "second",
      null,
    ]);
    store().clearProviderThreadId(id, "codex");
    expect(store().getProviderThreadId(id, "codex")).toBeNull();
  });
});

describe("conversation log", () => {
  const attachment = { name: "a.png", mimeType: "image/png", dataUrl: "data:image/png;base64,QQ==", size: 1 };
  let threadId: string;
  // Runs after the outer hook, which has to create the store and the project first.
  beforeEach(() => {
    threadId = createThread("talk").id;
  });

  const append = (role: MessageRole, content = "", more = {}) =>
    store().appendMessage({ threadId, role, content, ...more });
  // Reduces a page to its sequence numbers and keeps its other fields, so that one comparison
  // covers the range and the cursor together.
  const page = (options = {}) => {
    const { events, ...rest } = store().listMessages({ threadId, ...options });
    return { ...rest, seqs: events.map(({ streamSeq }) => streamSeq) };
  };

  it("goes on numbering after a restart and mirrors every entry", async () => {
    // The second attachment has no usable data URL and is dropped without failing the message. In
    // the next entry nothing usable remains, so the `attachments` field is missing there.
    const first = append("user", "with picture", { attachments: [attachment, { ...attachment, dataUrl: "x" }] });
    const bare = append("assistant", "two\nlines", { attachments: [{}] as MessageAttachment[], ts: at(1) });
    expect(first).toMatchObject({ streamSeq: 1, attachments: [attachment] });
    expect(bare).toEqual({ id: bare.id, threadId, role: "assistant", content: "two\nlines", ts: at(1), streamSeq: 2 });
    await temporary.reopen();
    const third = append("system", "after");
    const all = [first, bare, third];
    expect(third.streamSeq).toBe(3);
    expect(store().listMessagesForFork({ threadId })).toEqual(all);
    await store().flushPendingFileWrites();
    const { eventsPath } = store().getThreadStoragePaths(threadId);
    // Compared as text, so the key order counts too. The line break in "two\nlines" is escaped by
    // the JSON, which keeps each entry on one line.
    expect(readFileSync(eventsPath, "utf8")).toBe(all.map((entry) => `${JSON.stringify(entry)}\n`).join(""));
  });

  it("is paged in prompts, from the newest on", () => {
    // Prompts at 3, 5, 7, 9 and 11; the log begins before the first one.
    for (const role of "ssususususus") append(role === "u" ? "user" : "system");
    // A page holds two prompts by default and starts at the older one: the prompts 9 and 11 give 9
    // to 12. Its start is the cursor for the next page.
    expect(page()).toEqual({ seqs: [9, 10, 11, 12], hasMore: true, nextBeforeStreamSeq: 9 });
    expect(page({ beforeStreamSeq: 9 })).toEqual({ seqs: [5, 6, 7, 8], hasMore: true, nextBeforeStreamSeq: 5 });
    // Only the prompt at 3 is left, so the page reaches back to 1 and includes the entries before
    // it.
    expect(page({ beforeStreamSeq: 5 })).toEqual({ seqs: [1, 2, 3, 4], hasMore: false });
    expect(page({ beforeStreamSeq: 1 })).toEqual({ seqs: [], hasMore: false });
    expect(page({ threadId: "unknown" })).toEqual({ seqs: [], hasMore: false });
    // Zero still gives one prompt, 2.7 is cut to two, NaN falls back to the default, and 20
    // exceeds the five prompts and gives the whole log.
    for (const [userPromptCount, start] of [
      [0, 11],
      [2.7, 9],
      [Number.NaN, 9],
      [20, 1],
    ] as const) {
      expect(page({ userPromptCount }).seqs[0]).toBe(start);
    }
  });

  it("is copied into a fork, with its turns", async () => {
    const [asked, steered] = ["question", "more"].map((content) =>
      append("user", content, { attachments: [attachment] }),
    );
    // Only the first prompt gets a turn; the second stays without one, which the fork has to
    // reproduce.
    store().setMessageTurn(asked!.id, "turn-1");
    append("assistant", "answer", { ts: at(1) });
    append("user", "not copied", { turnId: "turn-2" });
    const fork = createThread("fork", threadId);
    // The limit 3.9 is cut to 3, so the fourth entry stays behind.
    const copies = store().copyMessagesForFork({ fromThreadId: threadId, toThreadId: fork.id, upToStreamSeq: 3.9 });
    const source = store().listMessagesForFork({ threadId, upToStreamSeq: 3 });
    expect(copies).toEqual(source.map((entry, index) => ({ ...entry, id: copies[index]!.id, threadId: fork.id })));
    // Three copies and three sources with six different ids: no copy reuses the id of its source.
    expect(new Set([...copies, ...source].map(({ id }) => id)).size).toBe(6);
    expect(store().listMessagesForFork({ threadId: fork.id })).toEqual(copies);
    // Only prompts are listed, so the copied answer at 3 doesn't appear.
    expect(store().listMessageTurns(fork.id)).toEqual([
      { messageId: copies[0]!.id, streamSeq: 1, turnId: "turn-1" },
      { messageId: copies[1]!.id, streamSeq: 2 },
    ]);
    expect(store().listMessageTurns(threadId)).toMatchObject([{}, { messageId: steered!.id }, { turnId: "turn-2" }]);
    await store().flushPendingFileWrites();
    const lines = readFileSync(store().getThreadStoragePaths(fork.id).eventsPath, "utf8").trimEnd().split("\n");
    expect(lines.map((line) => JSON.parse(line))).toEqual(copies);
    expect(() => store().copyMessagesForFork({ fromThreadId: threadId, toThreadId: "unknown" })).toThrow("FOREIGN KEY");
  });

  it("keeps the agent's output in order, whatever happens to the files meanwhile", async () => {
    const pieces = Array.from({ length: 50 }, (_, index) => `piece ${index};`);
    for (const piece of pieces) {
      store().appendPtyLog(threadId, piece);
      // Pauses after pieces 9, 19, 29, 39 and 49, so that file work may run between appends and
      // not only after the last one.
      if (piece.endsWith("9;")) await new Promise(setImmediate);
    }
    await store().flushPendingFileWrites();
    expect(readFileSync(store().getThreadStoragePaths(threadId).ptyLogPath, "utf8")).toBe(pieces.join(""));
    // This id names the database file as if it were a folder. No assertion follows: the test fails
    // if the append throws or the flush rejects.
    store().appendPtyLog("../tamsel.db/no-folder", "lost");
    await store().flushPendingFileWrites();
  });
});

describe("orchestration", () => {
  const proposal = { reason: "big", parentGoal: "all", tasks: [{ key: "k", title: "t", prompt: "p" }] };

  it("keeps what a child update leaves out", () => {
    const parent = createThread("parent");
    const run = store().createOrchestrationRun({ parentThreadId: parent.id, proposal, policy: "auto" });
    expect(run).toMatchObject({ proposal, policy: "auto", status: "proposed" });
    const task = { runId: run.id, taskKey: "k", title: "t", prompt: "p" };
    const child = store().createOrchestrationChild({ ...task, status: "queued" });
    // Repeats the task key within the same run, so a retry is a second child beside the first and
    // not a replacement.
    const retry = store().createOrchestrationChild({ ...task, retryOfChildId: child.id });
    store().updateOrchestrationChild({ id: child.id, childThreadId: "thread", lastCheckinAt: at(1), lastError: "no" });
    // The empty `lastError` overwrites "no", while `childThreadId` and `lastCheckinAt`, which are
    // left out, keep their values.
    const updated = store().updateOrchestrationChild({ id: child.id, status: "running", lastError: "" });
    const expected = { status: "running", childThreadId: "thread", lastCheckinAt: at(1), lastError: "" };
    expect(updated).toEqual({ ...child, ...expected, updatedAt: updated.updatedAt });
    expect(store().listOrchestrationChildren(run.id)).toEqual([updated, retry]);
    expect(store().getOrchestrationChildByThreadId("thread")).toEqual(updated);
    expect(store().updateOrchestrationRunStatus(run.id, "completed").status).toBe("completed");
    expect(() => store().updateOrchestrationRunStatus("unknown", "failed")).toThrow("Orchestration run not found");
    expect(() => store().updateOrchestrationChild({ id: "unknown" })).toThrow("Orchestration child not found");
    // Deleting the parent thread takes the run and its children along; later lookups give null
    // instead of throwing.
    store().deleteThread(parent.id);
    expect([store().getOrchestrationRun(run.id), store().getOrchestrationChildById(child.id)]).toEqual([null, null]);
  });
});

// Nothing is read back: the test passes as long as neither write throws.
it("accepts the journals of the doctor and of approvals", () => {
  const flags = { nodeOk: true, npmOk: false, gitOk: true, rgOk: true, codexOk: true, opencodeOk: false };
  const status: InstallStatus = { ...flags, geminiOk: false, cursorOk: false, readyHarnessIds: [], details: [] };
  store().saveInstallCheck(status);
  store().savePermissionDecision({ commandHash: "h", riskLevel: "high", approved: true });
});
