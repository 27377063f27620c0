/*
 * Runs a whole app against a fake bridge and checks what session events and pages of the log turn
 * into in its stores. Core plays the other side for one thread: it keeps a log, pushes events, or
 * does both, and serves the log page by page. A test may fill the logs first, then opens the
 * window with thread a on show and b behind it, pushes events or calls the controller, and moves
 * fake timers on to let batches and replies through. Events can't be pushed before openWindow,
 * which gives the cores their bridge.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { formatStoredActivity } from "../../shared/activity.ts";
import type {
  MessageEvent,
  MessagePage,
  SessionEvent,
  SessionEventData,
  Thread,
  ThreadRunState,
} from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { listPlans } from "../conversation/plans.ts";
import { createApp } from "../createApp.ts";
import { createFakeBridge, type FakeBridge } from "../testing/fakeBridge.ts";
import { makeProject, makeThread, makeWorkspace } from "../testing/sampleWorld.ts";

/**
 * Shared by all tests and never set back, so timestamps keep rising by a second per tick. What a
 * test's first timestamp is depends on the tests that ran before it.
 */
let clock = Date.parse("2026-01-05T10:00:00Z");

function tick(): string {
  clock += 1000;
  return new Date(clock).toISOString();
}

/** The core's side of a conversation: stores entries and pushes events as the real one does. */
class Core {
  readonly log: MessageEvent[] = [];
  readonly bridge: FakeBridge;
  readonly threadId: string;

  constructor(bridge: FakeBridge, threadId: string) {
    this.bridge = bridge;
    this.threadId = threadId;
  }

  /**
   * Writes to the log without telling the window, which finds the entry only in a page it loads.
   * Places count from 1, so the second entry of thread a is "a-2" with streamSeq 2.
   */
  store(role: MessageEvent["role"], content: string, ts = tick()): MessageEvent {
    const streamSeq = this.log.length + 1;
    const entry = { id: `${this.threadId}-${streamSeq}`, threadId: this.threadId, role, content, ts, streamSeq };
    this.log.push(entry);
    return entry;
  }

  /**
   * Tells the window without writing to the log: a page loaded later knows nothing of this event.
   */
  push(type: SessionEvent["type"], payload: string, data?: SessionEventData, ts = tick()): void {
    this.bridge.push("sessions", "onEvent", { threadId: this.threadId, type, payload, ts, data });
  }

  /**
   * The stored entry travels in data.message, which makes handleEvent show it at once instead of
   * with the next batch.
   */
  prompt(text: string): void {
    this.push("progress", "Prompt stored", { category: "turn", message: this.store("user", text) });
  }

  state = (runState: ThreadRunState) => this.push("progress", "Run state", { category: "turn", runState });
  phase = (phase: SessionEventData["phase"]) => this.push("progress", "Turn", { category: "turn", phase });

  /**
   * The text is all that has been written so far, not an addition, so a later draft of the same
   * item can take the place of an earlier one.
   */
  draft = (itemId: string, text: string) =>
    this.push("progress", "Drafting response...", { category: "assistant_draft", itemId, text });

  /**
   * The event names the log entry it belongs to, and through itemId the draft that it finishes.
   */
  answer(text: string, itemId?: string): void {
    const { id, streamSeq } = this.store("assistant", text);
    this.push("stdout", text, { messageId: id, streamSeq, itemId });
  }

  /**
   * Log entry and event get one and the same timestamp. Unlike an answer, the event carries no
   * place in the log, so payload, data and time are all that the two have in common.
   */
  step(payload: string, data: SessionEventData): void {
    const ts = tick();
    this.store("system", formatStoredActivity({ type: "progress", payload, ts, data }), ts);
    this.push("progress", payload, data, ts);
  }

  command = (name: string) =>
    this.step(`Command completed: ${name}`, { category: "command", itemId: name, command: name, status: "completed" });

  /**
   * Goes back to the third-last prompt below the cursor and takes everything from there. With
   * eight prompts at places 1, 3 to 15, the first page starts at 11 and gives 11 as cursor; the
   * next has 1 to 9 left and starts at 5; the last finds two prompts, so at(-3) is undefined and
   * it takes the rest from 0.
   */
  page(before = Number.POSITIVE_INFINITY, prompts = 3): MessagePage {
    const older = this.log.filter((entry) => entry.streamSeq < before);
    const starts = older.filter((entry) => entry.role === "user").map((entry) => entry.streamSeq);
    const first = starts.at(-prompts) ?? 0;
    const events = older.filter((entry) => entry.streamSeq >= first);
    return starts.length > prompts ? { events, hasMore: true, nextBeforeStreamSeq: first } : { events, hasMore: false };
  }
}

let bridge: FakeBridge;
let app: App;
let a: Core;
let b: Core;
let calls: string[];

/**
 * Builds the app around the cores of beforeEach and returns once thread a is loaded. Overrides for
 * a and b, such as a runState, stand for what the core says about a thread at startup.
 */
async function openWindow(threads: Partial<Record<"a" | "b", Partial<Thread>>> = {}): Promise<void> {
  const cores = { a, b };
  bridge = createFakeBridge({
    workspaces: { list: () => [makeWorkspace("default", "Default")] },
    projects: { list: () => [makeProject("p")] },
    threads: {
      list: () => [makeThread("a", "p", 0, threads.a), makeThread("b", "p", 1000, threads.b)],
      // The page size asked for isn't passed on: Core.page has its own default of 3, the same as
      // PAGE_PROMPTS. The cast only satisfies the type checker, for b is looked up here too.
      events: ({ threadId, beforeStreamSeq }) => cores[threadId as "a"].page(beforeStreamSeq),
      fork: ({ id }) => makeThread(`${id}-fork`, "p"),
    },
    sessions: { start: () => ({}) as never },
  });
  // The cores had to exist before the bridge, so that tests could fill their logs. Object.assign
  // gets past the readonly field.
  for (const core of [a, b]) Object.assign(core, { bridge });
  const storage = { getItem: () => null, setItem() {}, removeItem() {} };
  app = createApp({ mode: { kind: "main", settingsTab: "general" }, api: bridge.api, storage });
  calls = [];
  // Stands in for a method and writes down its call, as "chime" or, with a thread id, "drain b".
  const note = (name: string) => (id?: string) => void calls.push(id ? `${name} ${id}` : name);
  // Replaced before the app starts loading, so that calls made during startup are recorded too.
  // The model names its thread, which shows whose options an agent was started with.
  Object.assign(app.sound, { completed: note("chime"), attention: note("attention") });
  Object.assign(app.composer, { optionsOf: (id: string) => ({ model: `model of ${id}` }), drainQueue: note("drain") });
  Object.assign(app.readiness, { codexSignInNeeded: note("sign in") });
  void app.load.start();
  await settle();
}

/**
 * Moves no time: it lets pending promises go on and runs timers that are already due.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
/**
 * The same 60 ms as the controller's BATCH_MS, so that a waiting batch gets its turn.
 */
const flush = () => vi.advanceTimersByTimeAsync(60);
const conversation = () => app.stores.conversation.get();
const texts = () => conversation().messages.map((message) => message.content);
const steps = () => conversation().activity.map((entry) => entry.title);
const requests = (channel: string) => bridge.requests.filter((request) => request.channel === channel);

beforeEach(() => {
  // performance.now and queueMicrotask stay real; the controller uses both to time its batches.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  a = new Core(undefined as never, "a");
  b = new Core(undefined as never, "b");
});

// The batch timer is a fake one, so it has to be cleared before the real timers are back.
afterEach(() => {
  app.conversation.dispose();
  vi.useRealTimers();
});

const question = { id: "q", header: "Store", question: "Which one?", options: [{ label: "Old" }] };
const asked: SessionEventData = {
  category: "user_input_request",
  phase: "awaiting_user_input",
  requestId: "r",
  questions: [question],
};
const answered: SessionEventData = { category: "user_input_request", phase: "completed", requestId: "r" };
/**
 * Compared with toMatchObject, so fields that aren't named here may have any value.
 */
const calm = { runStatus: "idle", awaitingInput: false, finished: false, completionFlash: false, questions: [] };

// Each row has a title, the events, the state expected of thread b, and the exact calls in order,
// so a second chime or drain fails as well.
test.each<[string, (core: Core) => void, object, string[]]>([
  [
    "a run that goes well",
    (core) => {
      // The idle state says that the run is over, not how it went. That comes from the phase
      // before it, and "completed" has to outlast the idle.
      core.state("running");
      core.phase("running");
      core.phase("completed");
      core.state("idle");
    },
    { ...calm, runStatus: "completed", finished: true, completionFlash: true },
    ["chime", "drain b"],
  ],
  [
    "a run that fails for want of a sign-in",
    (core) => {
      core.state("running");
      core.push("stderr", "Codex run failed: 401", { phase: "failed", authRequired: true });
      core.state("idle");
    },
    { ...calm, runStatus: "failed" },
    ["sign in", "drain b"],
  ],
  [
    "a run that is stopped while the agent waits for an answer",
    (core) => {
      // Idle without a completed phase means no chime, but the queue still moves on. The "stopped"
      // status that follows must not drain it a second time.
      core.state("running");
      core.push("progress", "Waiting", asked);
      core.state("awaiting_input");
      core.state("idle");
      core.push("status", "Session stopped", { phase: "stopped" });
    },
    calm,
    ["attention", "drain b"],
  ],
  [
    "an answered question is no end of the run",
    (core) => {
      // The question arrives twice and may call for attention once. The run goes on before the
      // answer is announced, and neither event may count as its end, which would drain the queue.
      core.state("running");
      core.push("progress", "Waiting", asked);
      core.push("progress", "Waiting", asked);
      core.state("awaiting_input");
      core.state("running");
      core.push("progress", "User input received", answered);
    },
    { ...calm, runStatus: "running" },
    ["attention"],
  ],
  [
    "questions without a request outlive the run, for they are answered by a prompt",
    (core) => {
      // Without a requestId no run waits for the answer, so the end of the run leaves the
      // questions standing. The prompt queue clears them once a prompt is delivered.
      core.state("running");
      core.push("progress", "Waiting", { ...asked, requestId: undefined });
      core.phase("completed");
      core.state("idle");
    },
    { runStatus: "completed", questions: [question] },
    ["attention", "chime", "drain b"],
  ],
  [
    "a new run takes the mark of the last one away",
    (core) => {
      core.state("running");
      core.phase("completed");
      core.state("idle");
      core.state("running");
    },
    { runStatus: "running", finished: false },
    ["chime", "drain b"],
  ],
])("what events mean for a thread in the background: %s", async (_, play, expected, expectedCalls) => {
  // No timer is moved after the events: run states follow each event directly, and only the
  // timeline waits for a batch.
  await openWindow();
  play(b);
  expect(app.stores.threads.of("b")).toMatchObject(expected);
  expect(calls).toEqual(expectedCalls);
});

test("opening a thread loads one page, starts the agent with the thread's own options, and clears its mark", async () => {
  a.store("user", "Hello");
  a.store("assistant", "Hi\n\n---\n`w-[320px]`");
  await openWindow();
  expect(texts()).toEqual(["Hello", "Hi\n\n---\n`w-[320px]`"]);
  expect(requests("threads:events")).toHaveLength(1);
  expect(requests("sessions:start").map((request) => request.payload)).toEqual([
    { threadId: "a", options: { model: "model of a" } },
  ]);
  app.stores.threads.patch("b", { finished: true });
  app.selection.openThread("p", "b");
  expect(app.stores.threads.of("b").finished).toBe(false);
  // Nothing has settled since the click, so b's page can't have come yet and a's messages must
  // already be gone.
  expect(conversation()).toMatchObject({ threadId: "b", phase: "loading", messages: [] });
});

test("an answer is written in batches, and its row stays the same when it is finished", async () => {
  a.store("user", "Go");
  await openWindow();
  let updates = 0;
  app.stores.conversation.subscribe(() => updates++);
  for (const text of ["On", "One", "One t", "One two"]) a.draft("item", text);
  a.command("npm test");
  // Four drafts and a command wait together, then reach the store in a single update.
  expect(updates).toBe(0);
  await flush();
  expect(updates).toBe(1);
  expect(conversation().drafts).toMatchObject([{ id: "item", content: "One two" }]);
  expect(steps()).toEqual(["Command completed: npm test"]);
  const before = conversation();
  a.answer("One two three", "item");
  await flush();
  expect(conversation().drafts).toEqual([]);
  // The prompt is entry 1, the command 2 and the answer 3. draftId keeps the link to the draft's
  // row.
  expect(conversation().messages.at(-1)).toMatchObject({ id: "a-3", streamSeq: 3, draftId: "item" });
  // What didn't change is the very same object: nothing renders it again.
  expect(conversation().activity).toBe(before.activity);
  expect(conversation().messages[0]).toBe(before.messages[0]);
});

// A table is held back until the line below its header is complete, and a plan from the first
// letters of its tag. The last row makes sure that a lone "<" or "|" in a sentence holds nothing
// back.
test.each([
  ["Look:\n\n| a | b |\n|--", "Look:"],
  ["Look:\n\n| a | b |\n|--|--|\n| 1", "Look:\n\n| a | b |\n|--|--|\n| 1"],
  ["Plan: <propo", "Plan: "],
  ["Plan: <proposed_plan>\n# A", "Plan: "],
  ["a < b | c", "a < b | c"],
])("of %j, what can be read already shows", async (written, shown) => {
  await openWindow();
  a.draft("item", written);
  await flush();
  expect(conversation().drafts[0]?.content).toBe(shown);
});

test("two parts of one answer are written side by side, and what a turn left behind goes with the next", async () => {
  await openWindow();
  a.draft("words", "I have read the code.");
  a.draft("plan", "<proposed_plan>\n# Move\n</proposed_plan>");
  // More text for the first draft must change it in place, not move it behind the plan.
  a.draft("words", "I have read the code. This is how:");
  await flush();
  expect(conversation().drafts.map((draft) => draft.id)).toEqual(["words", "plan"]);
  a.answer("I have read the code. This is how:", "words");
  // No answer ever came for the "plan" draft, so it is the new turn that clears it.
  a.push("progress", "Turn started", { category: "turn", eventType: "turn.started" });
  await flush();
  expect(conversation().drafts).toEqual([]);
});

test("events that arrive while the page is on its way show once, in order", async () => {
  await openWindow();
  const page = Promise.withResolvers<MessagePage>();
  bridge.answer({ threads: { events: () => page.promise } });
  app.selection.openThread("p", "b");
  b.prompt("Test it");
  b.push("progress", "Look", { category: "reasoning", itemId: "thought", text: "Look" });
  b.step("Looking closer", { category: "reasoning", itemId: "thought", text: "Looking closer" });
  b.command("npm test");
  b.answer("Half");
  // Taken halfway: the page holds entries 1 to 4, up to "Half", while the window has events for
  // all six. The first four must not show twice, and the last two must not get lost.
  const stored = b.page();
  b.command("npm run build");
  b.answer("Done");
  // The batch comes due while the page is still loading, and has to leave its events waiting.
  await flush();
  expect(texts()).toEqual([]);
  page.resolve(stored);
  await settle();
  expect(texts()).toEqual(["Test it", "Half", "Done"]);
  expect(steps()).toEqual(["Looking closer", "Command completed: npm test", "Command completed: npm run build"]);
});

test("a page that comes after its thread was left shows nowhere, and starts no agent", async () => {
  a.store("user", "In a");
  b.store("user", "In b");
  await openWindow();
  const late = Promise.withResolvers<MessagePage>();
  bridge.answer({ threads: { events: ({ threadId }) => (threadId === "b" ? late.promise : a.page()) } });
  app.selection.openThread("p", "b");
  b.answer("From b");
  app.selection.openThread("p", "a");
  await settle();
  // By now a is open again. b's page must neither show nor start b's agent, so both starts belong
  // to a.
  late.resolve(b.page());
  await flush();
  expect(texts()).toEqual(["In a"]);
  expect(requests("sessions:start").map(({ payload }) => (payload as { threadId: string }).threadId)).toEqual([
    "a",
    "a",
  ]);
});

test("a page that can't be loaded says so and can be asked for again", async () => {
  await openWindow();
  b.store("user", "In b");
  bridge.answer({ threads: { events: () => Promise.reject(new Error("disk full")) } });
  app.selection.openThread("p", "b");
  await settle();
  expect(conversation()).toMatchObject({ phase: "failed", messages: [] });
  expect(app.stores.log.get().lines).toEqual(["Thread startup failed: Error: disk full"]);
  bridge.answer({ threads: { events: () => b.page() } });
  app.selection.openThread("p", "b");
  await settle();
  expect(texts()).toEqual(["In b"]);
});

test("a window that opens during a run finds the run, its question and its end", async () => {
  a.store("user", "Go");
  for (const [payload, data] of Object.entries({ Waiting: asked })) {
    a.store("system", formatStoredActivity({ type: "progress", payload, ts: tick(), data }));
  }
  // The thread's runState says that somebody is awaited; the question itself has to come out of
  // the log. Finding it there plays no attention sound, as the calls at the end show.
  await openWindow({ a: { runState: "awaiting_input" } });
  expect(app.stores.threads.of("a")).toMatchObject({
    runStatus: "running",
    awaitingInput: true,
    inputRequestId: "r",
    questions: [question],
  });
  a.state("running");
  a.push("progress", "User input received", answered);
  a.phase("completed");
  a.state("idle");
  expect(app.stores.threads.of("a")).toMatchObject({ ...calm, runStatus: "completed", completionFlash: true });
  expect(calls).toEqual(["chime", "drain a"]);
});

test("a question is found again above the prompts that came in while it waited", async () => {
  a.store("user", "Go");
  a.store("system", formatStoredActivity({ type: "progress", payload: "Waiting", ts: tick(), data: asked }));
  // The question is entry 2 and these are 3 to 9. The newest page starts at 7, the next at 4, and
  // only the third reaches the question. The two older pages are searched but not shown.
  for (let prompt = 0; prompt < 7; prompt++) a.store("user", `Later ${prompt}`);
  await openWindow({ a: { runState: "awaiting_input" } });
  expect(app.stores.threads.of("a")).toMatchObject({ awaitingInput: true, questions: [question] });
  expect(texts()).toEqual(["Later 4", "Later 5", "Later 6"]);
});

test("a question that was given up with its window's core stays closed", async () => {
  a.store("user", "Go");
  a.store("system", formatStoredActivity({ type: "progress", payload: "Waiting", ts: tick(), data: asked }));
  // Without a runState that awaits input, the unanswered question in the log counts for nothing.
  await openWindow();
  expect(app.stores.threads.of("a")).toMatchObject(calm);
});

test.each<[string, () => void]>([
  [
    "announced before the reply",
    () => {
      a.prompt("Go on");
      // The trailing blank is meant: the log has the text without it, and both must still be taken
      // for the same prompt.
      app.conversation.showLocalPrompt("a", "Go on ", []);
    },
  ],
  [
    "announced after the reply",
    () => {
      app.conversation.showLocalPrompt("a", "Go on ", []);
      a.prompt("Go on");
    },
  ],
  ["sent from a phone", () => a.prompt("Go on")],
])("a prompt shows at once, once, and as the log has it: %s", async (_, send) => {
  a.store("user", "Start");
  await openWindow();
  send();
  expect(texts()).toEqual(["Start", "Go on"]);
  // Whichever came first, the log's id and place win over the random id and the streamSeq 0 of a
  // local prompt.
  expect(conversation().messages.at(-1)).toMatchObject({ id: "a-2", streamSeq: 2 });
});

test("a fork is cut at the prompt's place in the log", async () => {
  a.store("user", "Start");
  await openWindow();
  a.command("ls");
  a.answer("Done");
  // Shown but not stored, so its streamSeq is 0 and there is no place to cut at: forkFrom reports
  // an error and sends no request. Once announced, it is entry 4, after the command and the
  // answer.
  app.conversation.showLocalPrompt("a", "Next", []);
  await app.conversation.forkFrom(conversation().messages.at(-1)!);
  expect(requests("threads:fork")).toEqual([]);
  a.prompt("Next");
  await app.conversation.forkFrom(conversation().messages.at(-1)!);
  expect(requests("threads:fork").map((request) => request.payload)).toEqual([{ id: "a", upToStreamSeq: 4 }]);
  expect(app.stores.selection.get().threadId).toBe("a-fork");
});

test("older pages go in front, one at a time, and none into a thread that was opened anew", async () => {
  for (let turn = 1; turn <= 8; turn++) {
    a.store("user", `Prompt ${turn}`);
    a.store("assistant", `Answer ${turn}`);
  }
  await openWindow();
  expect(texts()[0]).toBe("Prompt 6");
  const newest = conversation().messages[0];
  void app.conversation.loadOlder("a");
  // Returns at once, because the first call has already set loadingOlder. That leaves two
  // requests: the opening page and one older page.
  await app.conversation.loadOlder("a");
  await settle();
  expect(requests("threads:events")).toHaveLength(2);
  expect(texts()[0]).toBe("Prompt 3");
  // Prompts 3 to 5 and their answers are the six entries in front; the old first message moves to
  // index 6 as the very same object.
  expect(conversation().messages[6]).toBe(newest);

  void app.conversation.loadOlder("a");
  app.selection.openThread("p", "b");
  app.selection.openThread("p", "a");
  // The view asks as soon as it is there.
  void app.conversation.loadOlder("a");
  // The page asked for before the switch arrives in a newer activation and is dropped. The last
  // call did nothing either, since hasOlder is false until the new page is there.
  await settle();
  expect(texts()[0]).toBe("Prompt 6");
  expect(app.stores.threads.of("a")).toMatchObject({ hasOlder: true, loadingOlder: false });
  await app.conversation.loadOlder("a");
  await app.conversation.loadOlder("a");
  expect(texts()).toHaveLength(16);
  expect(app.stores.threads.of("a").hasOlder).toBe(false);
});

test("a conversation that grows for hours lets its oldest entries go, and has them again when somebody scrolls up", async () => {
  a.store("user", "Work all night");
  await openWindow();
  for (let step = 1; step <= 2000; step++) {
    a.command(`step ${step}`);
    if (step % 100 === 0) a.answer(`After ${step}`);
    // Entries are let go when a batch is shown, so the batches have to run along the way. No view
    // is attached, which counts as being at the end.
    if (step % 50 === 0) await flush();
  }
  const { messages, activity } = conversation();
  expect(messages.length + activity.length).toBeLessThan(1600);
  expect(activity.at(-1)!.title).toBe("Command completed: step 2000");
  while (app.stores.threads.of("a").hasOlder) await app.conversation.loadOlder("a");
  // The first prompt and 20 answers, one per hundred steps. Together with the steps below, this
  // shows that nothing was lost, doubled or put out of order on the way back.
  expect(texts()).toHaveLength(21);
  expect(steps()).toEqual(Array.from({ length: 2000 }, (_, index) => `Command completed: step ${index + 1}`));
});

test("plans are listed newest first, and found by the id that their card has", async () => {
  await openWindow();
  const todos = [{ text: "- Count by tenant", completed: true }];
  a.step("Plan updated", { category: "plan", todos });
  a.answer("First\n<proposed_plan>\n# Move\n\n- Add a table\n</proposed_plan>\nand\n<proposed_plan>B</proposed_plan>");
  await flush();
  const plans = listPlans(conversation());
  expect(plans.map(({ id, summary }) => [id.replace(/:2026.*/, ""), summary])).toEqual([
    ["proposed:a-2:0", "Move: Add a table"],
    ["proposed:a-2:1", "B"],
    ["todo", "Count by tenant"],
  ]);
  expect(app.conversation.findPlan("proposed:a-2:0")).toMatchObject({
    threadId: "a",
    markdown: "# Move\n\n- Add a table",
  });
  expect(app.conversation.findPlan("proposed:a-2:7")).toBeUndefined();
});
