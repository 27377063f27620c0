/*
 * Drives the real app, from `createApp` down to its stores, against a fake bridge in place of the
 * core. Prompts and steers don't resolve by themselves: each lands in `sent` or `steered` and
 * hangs until the test calls its `answer`, so a test decides what happens while one is under way.
 * Run states and questions arrive as pushed session events, and results are read from the drafts,
 * the thread state, the log and the recorded requests. Each test gets a new app in which thread
 * "a" is open.
 */
import { beforeEach, describe, expect, test } from "vitest";
import type { ComposerOptions, SessionEventData, ThreadRunState } from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { createApp } from "../createApp.ts";
import type { ComposerAttachment, QueuedPrompt } from "../state/stores.ts";
import { createFakeBridge, type FakeBridge } from "../testing/fakeBridge.ts";
import { makeProject, makeThread, makeWorkspace } from "../testing/sampleWorld.ts";

interface Reply {
  ok: boolean;
}
interface Sent {
  threadId: string;
  input: string;
  options: ComposerOptions;
  answer(reply: Reply | Error): Promise<void>;
}

let bridge: FakeBridge;
let app: App;
/** Prompts and steers that wait for the core's answer, in the order in which they came. */
let sent: Sent[];
let steered: Sent[];

/**
 * A timer of 0 ms fires after the promise callbacks that are already due, so chains of awaits in
 * the app have run on when this resolves.
 */
const settle = () => new Promise<void>((resolve) => setTimeout(resolve, 0));
const ui = (threadId = "a") => app.stores.threads.of(threadId);
const draft = (threadId = "a") => app.stores.drafts.of(threadId);
const queue = (threadId = "a") => ui(threadId).queue.map(({ input }) => input);
const logged = () => app.stores.log.get().lines;
const asked = (channel: string) =>
  bridge.requests.filter((request) => request.channel === `sessions:${channel}`).map(({ payload }) => payload);

function event(data: SessionEventData, threadId = "a") {
  bridge.push("sessions", "onEvent", { threadId, type: "progress", payload: "", ts: new Date().toISOString(), data });
}
const runState = (state: ThreadRunState, threadId?: string) => event({ category: "turn", runState: state }, threadId);

/**
 * Makes a fake handler whose reply stays open: the call is put into the list together with the
 * function that settles it.
 */
function waitingIn(list: () => Sent[]) {
  return (payload: { threadId: string; input: string; options?: ComposerOptions }) =>
    new Promise<Reply>((resolve, reject) => {
      const answer = (reply: Reply | Error) => {
        if (reply instanceof Error) reject(reply);
        else resolve(reply);
        // Waits for the reply's effects too, so that a test can check them right after `await
        // answer(...)`.
        return settle();
      };
      list().push({ options: {}, ...payload, answer });
    });
}

/** Types and presses Enter. */
async function write(text: string, threadId = "a") {
  // `send` works on the open thread, so `threadId` has to be the selected one. It isn't awaited,
  // since it may not end before the test answers.
  app.composer.edit(threadId, text);
  void app.composer.send();
  await settle();
}

/** The core takes the prompt: its run has begun by the time that the answer arrives. */
async function accept(prompt: Sent) {
  runState("running", prompt.threadId);
  await prompt.answer({ ok: true });
}

beforeEach(async () => {
  sent = [];
  steered = [];
  const threads = ["a", "b"].map((id) => makeThread(id, "project", 0, { title: `Thread ${id}` }));
  bridge = createFakeBridge({
    workspaces: { list: () => [makeWorkspace("default", "Default")] },
    projects: { list: () => [makeProject("project")] },
    threads: {
      list: () => threads,
      events: () => ({ events: [], hasMore: false }),
      update: ({ id, ...values }) => ({ ...threads.find((thread) => thread.id === id)!, ...values }) as never,
    },
    sessions: {
      start: ({ threadId }) => ({ threadId, ptyPid: -1, cwd: "/", envHash: "", startedAt: "" }),
      sendInput: waitingIn(() => sent),
      steer: waitingIn(() => steered),
    },
  });
  const storage = { getItem: () => null, setItem() {}, removeItem() {} };
  app = createApp({ mode: { kind: "main", settingsTab: "general" }, api: bridge.api, storage });
  void app.load.start();
  await settle();
  app.selection.select({ projectId: "project", threadId: "a" });
  await settle();
  app.stores.threads.patch("a", { label: "Known" });
  // Emptied last, so that what loading and selecting asked for isn't counted by `asked`.
  bridge.requests.length = 0;
});

describe("sending", () => {
  test("starts the agent again only when its options have changed", async () => {
    // The numbers are totals so far. The second prompt with unchanged options stays at 1, the new
    // reasoning effort brings the total to 2, and fast mode leaves it there: it only goes along in
    // the prompt's options.
    const steps: [ComposerOptions, number][] = [
      [{}, 1],
      [{}, 1],
      [{ modelReasoningEffort: "high" }, 2],
      [{ modelFastMode: true }, 2],
    ];
    for (const [change, starts] of steps) {
      app.composer.setOptions(change);
      await write("Go on");
      await accept(sent.at(-1)!);
      // Ends the run, or the next prompt would be queued instead of sent.
      runState("idle");
      expect(asked("start"), JSON.stringify(change)).toHaveLength(starts);
    }
    expect(sent.at(-1)!.options).toMatchObject({ modelReasoningEffort: "high", modelFastMode: true });
  });

  test("a second press sends nothing, and what is written meanwhile stays", async () => {
    app.composer.edit("a", "First");
    void app.composer.send();
    // The first call has emptied the draft before it waits for anything, so this one finds nothing
    // to send.
    void app.composer.send();
    await settle();
    app.composer.edit("a", "Second");
    await accept(sent[0]!);
    expect(sent.map(({ input }) => input)).toEqual(["First"]);
    expect(draft().text).toBe("Second");
    expect(queue()).toEqual([]);
  });

  // A reply of `ok: false` and a rejected call must end alike. The text was taken at the press, so
  // it returns above the newer text: "First", a line break, "Second".
  test.each([
    ["refuses", { ok: false }],
    ["fails", new Error("No agent")],
  ])("puts everything back when the core %s, before what was written meanwhile", async (_, reply) => {
    const image = { id: "1", name: "a.png", mimeType: "image/png", dataUrl: "data:image/png;base64,AA==", size: 1 };
    app.stores.drafts.patch("a", { attachments: [{ ...image, previewUrl: "" } satisfies ComposerAttachment] });
    await write("First");
    app.composer.edit("a", "Second");
    expect(draft().attachments).toEqual([]);
    await sent[0]!.answer(reply);
    expect(draft().text).toBe("First\nSecond");
    expect(draft().attachments).toMatchObject([image]);
    expect(queue()).toEqual([]);
    expect(logged().at(-1)).toMatch(/^Send failed: /);
  });

  test("belongs to its thread, whichever is open when the answer comes", async () => {
    await write("For a");
    app.selection.select({ threadId: "b" });
    app.composer.edit("b", "For b");
    await sent[0]!.answer({ ok: false });
    expect([draft("a").text, draft("b").text]).toEqual(["For a", "For b"]);
  });

  test("a prompt that a stop has held up comes back without a complaint", async () => {
    bridge.answer({ sessions: { stop: () => ({ ok: true }) } });
    await write("First");
    await app.composer.stop();
    await sent[0]!.answer({ ok: false });
    expect(draft().text).toBe("First");
    expect(logged()).toEqual([]);
  });
});

describe("the queue", () => {
  test("goes out one prompt a run, each with the options of its time", async () => {
    runState("running");
    await write("One");
    // "One" was queued with the mode "plan"; this change must reach only the prompts written after
    // it.
    app.composer.setOptions({ collaborationMode: "coding" });
    await write("Two");
    expect(queue()).toEqual(["One", "Two"]);
    expect(sent).toEqual([]);
    runState("idle");
    await settle();
    expect(sent).toHaveLength(1);
    await accept(sent[0]!);
    expect(queue()).toEqual(["Two"]);
    runState("idle");
    await settle();
    expect(sent.map(({ input, options }) => [input, options.collaborationMode])).toEqual([
      ["One", "plan"],
      ["Two", "coding"],
    ]);
  });

  // "Two" is queued because "One" has no answer yet. The run's end comes before that answer and no
  // other follows, so the answer itself has to set the queue going.
  test("goes on when a run has ended before its prompt was answered for", async () => {
    await write("One");
    await write("Two");
    runState("running");
    runState("idle");
    await sent[0]!.answer({ ok: true });
    expect(sent.map(({ input }) => input)).toEqual(["One", "Two"]);
  });

  test("keeps a prompt that could not be sent, and tries it once a run", async () => {
    runState("running");
    await write("One");
    runState("idle");
    await settle();
    await sent[0]!.answer(new Error("No agent"));
    // The failed prompt isn't sent again at once: its next try comes with the end of the next run.
    expect(queue()).toEqual(["One"]);
    expect(logged()).toEqual(["Queued send failed: Error: No agent"]);
    // Somebody sends another prompt: it goes first, and the waiting one after its run.
    await write("Two");
    await accept(sent[1]!);
    runState("idle");
    await settle();
    expect(sent.map(({ input }) => input)).toEqual(["One", "Two", "One"]);
  });

  // The idle event would otherwise send the queued prompt, but while its steer is unanswered it
  // must wait, or the agent could get it twice. The reply decides: `ok: true` leaves nothing to
  // send, while a refusal or an error sends "One" as an ordinary prompt.
  test.each([
    ["taken: it is not sent again", { ok: true }, []],
    ["refused: it is the next prompt", { ok: false }, ["One"]],
    ["failed: it is the next prompt", new Error("No turn"), ["One"]],
  ])("a run ends while a steer is under way, which is then %s", async (_, reply, expected) => {
    runState("running");
    await write("One");
    const prompt = ui().queue[0]!;
    void app.composer.steerQueued("a", prompt);
    // Neither a second steer nor a cancel has an effect on a prompt that is already on its way.
    void app.composer.steerQueued("a", prompt);
    app.composer.cancelQueued("a", prompt.id);
    runState("idle");
    await settle();
    expect(sent).toEqual([]);
    await steered[0]!.answer(reply);
    expect(steered).toHaveLength(1);
    expect(sent.map(({ input }) => input)).toEqual(expected);
  });

  test("a steer that comes too late goes back into the composer", async () => {
    runState("running");
    app.composer.edit("a", "Also this");
    void app.composer.steer();
    await settle();
    runState("idle");
    await steered[0]!.answer(new Error("No turn"));
    expect(draft().text).toBe("Also this");
    expect(logged()).toEqual(["Steer failed: Error: No turn"]);
  });

  test("takes a plan, to be built in coding mode", async () => {
    const plan = {
      id: "p",
      threadId: "b",
      source: "proposed",
      ts: "",
      summary: "",
      markdown: "Do:\n```\nx\n```",
    } as const;
    // The plan belongs to "b" while "a" is open, so the mode and the prompt must follow the plan's
    // thread.
    app.conversation.findPlan = () => plan;
    runState("running", "b");
    await app.composer.buildPlan("p");
    expect(ui("b").queue).toMatchObject([
      { options: { collaborationMode: "coding" } },
    ] satisfies Partial<QueuedPrompt>[]);
    // The markdown has a fence of three backticks, so the one around it needs four to stay open
    // until the end.
    expect(queue("b")[0]).toContain("\n````markdown\nDo:\n```\nx\n```\n````");
    expect(app.composer.optionsOf("b").collaborationMode).toBe("coding");
    expect(app.composer.optionsOf("a").collaborationMode).toBe("plan");
  });
});

test("a sub-thread is allowed no more than its parent, unless somebody says so", async () => {
  app.stores.drafts.patch("a", { options: { model: "gpt-5.4", sandboxMode: "read-only" } });
  app.load.mergeThread(makeThread("child", "project", 0, { parentThreadId: "a" }));
  app.load.mergeThread(makeThread("other", "project", 0, { parentThreadId: "a", harnessId: "gemini" }));
  // "child" shares its parent's harness and takes over its options; "other" runs on a different
  // one and gets the defaults of that harness instead of the parent's model.
  expect(app.composer.optionsOf("child").sandboxMode).toBe("read-only");
  expect(app.composer.optionsOf("other").model).toBe("gemini-2.5-pro");
});

describe("answers", () => {
  const question = (id: string, ...labels: string[]) => ({
    id,
    header: `About ${id}`,
    question: "Which?",
    options: labels.map((label) => ({ label })),
  });
  const first = question("first", "Yes", "No");
  const second = question("second");
  const ask = (requestId?: string, questions = [first, second]) =>
    event({ category: "user_input_request", phase: "awaiting_user_input", requestId, questions });

  test("go out together, once, and clear only the questions that they answer", async () => {
    runState("running");
    ask("request-1");
    app.composer.chooseAnswer(first, "No");
    // The first choice only marks "No"; choosing it again confirms it and moves on.
    expect(ui().questionIndex).toBe(0);
    app.composer.chooseAnswer(first, "No");
    expect(ui().questionIndex).toBe(1);
    await app.composer.submitAnswers();
    expect(logged()).toEqual(["Please answer all pending questions before sending."]);

    const { promise, resolve } = Promise.withResolvers<Reply>();
    bridge.answer({ sessions: { submitUserInput: () => promise } });
    app.composer.writeAnswer(second, " Both ");
    void app.composer.submitAnswers();
    void app.composer.submitAnswers();
    event({ category: "user_input_request", phase: "completed", requestId: "request-1" });
    // A new set of questions replaces the first while its answers are on their way; the late `ok:
    // true` must not clear it.
    ask("request-2", [first]);
    resolve({ ok: true });
    await settle();
    expect(asked("submitUserInput")).toEqual([
      { threadId: "a", requestId: "request-1", answersByQuestionId: { first: ["No"], second: ["Both"] } },
    ]);
    expect(ui()).toMatchObject({ questions: [first], inputRequestId: "request-2", submittingAnswers: false });
  });

  test("stay when the core refuses them", async () => {
    bridge.answer({ sessions: { submitUserInput: () => ({ ok: false }) } });
    runState("running");
    ask("request-1", [first]);
    // One choice is enough here: "Yes" is selected from the start, so choosing it confirms it, and
    // as the only question it is submitted at once.
    app.composer.chooseAnswer(first, "Yes");
    await settle();
    expect(logged()).toEqual(["Submit requested input failed."]);
    expect(ui().questions).toEqual([first]);
  });

  test("become a prompt where no request waits for them", async () => {
    runState("running");
    // Without a request id there is no call to answer, so the answers go the way of any prompt and
    // are queued behind the run.
    ask(undefined, [first]);
    app.composer.chooseAnswer(first, "Yes");
    await settle();
    expect(queue()).toEqual(["Answers to requested questions:\n- About first: Yes"]);
    expect(ui().questions).toEqual([]);
  });
});

describe("the first prompt", () => {
  // Runs after the outer setup and takes back its label, so that the thread counts as not yet
  // named.
  beforeEach(() => {
    app.stores.threads.patch("a", { label: undefined });
    app.load.mergeThread(makeThread("a", "project", 0, { title: "New thread" }));
    bridge.answer({
      sessions: { generateThreadMetadata: () => ({ title: "Tenant limits", description: "Count by tenant" }) },
    });
  });
  const title = () => app.stores.catalog.get().threads.find(({ id }) => id === "a")?.title;

  test("gives the thread a title and a label", async () => {
    await write("Limit requests");
    expect(asked("generateThreadMetadata")).toEqual([]);
    await accept(sent[0]!);
    expect([title(), ui().label]).toEqual(["Tenant limits", "Count by tenant"]);
  });

  test("leaves a title alone that somebody has given meanwhile", async () => {
    await write("Limit requests");
    // This title arrives after the prompt went out and before the name is asked for, so it must
    // win; the label is still free.
    app.load.mergeThread(makeThread("a", "project", 0, { title: "Mine" }));
    await accept(sent[0]!);
    expect([title(), ui().label]).toEqual(["Mine", "Count by tenant"]);
  });
});
