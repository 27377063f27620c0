// The real core and the real codex program: what a window saw live is what it finds when it opens the thread again.
import { expect, test } from "vitest";
import { startSessions } from "../../../test/support/sessions.ts";
import type { ComposerOptions, SessionEvent } from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { createRowReader } from "../conversation/rows.ts";
import { createApp } from "../createApp.ts";
import { createFakeBridge } from "../testing/fakeBridge.ts";

type World = Awaited<ReturnType<typeof startSessions>>;

/**
 * Builds a main window over the fake bridge, whose lists and messages come from the world's own
 * repository. `start` and `sendInput` do nothing here, since the test drives the manager itself
 * and passes each event on through `hear`. The promise resolves only once the conversation is
 * ready, so its rows can be read at once.
 */
async function openWindow({ manager, repository }: World) {
  const bridge = createFakeBridge({
    workspaces: { list: () => repository.listWorkspaces() },
    projects: { list: () => repository.listProjects({ includeArchived: true }) },
    threads: {
      list: () => repository.listThreads({ includeArchived: true }).map((thread) => manager.withRunState(thread)),
      events: (request) => repository.listMessages(request),
    },
    orchestration: { listRuns: () => [] },
    sessions: { start: () => ({}) as never, sendInput: () => ({ ok: true }) },
  });
  // A storage that keeps nothing, so a second window knows only what the repository tells it.
  const storage = { getItem: () => null, setItem() {}, removeItem() {} };
  const app = createApp({ mode: { kind: "main", settingsTab: "general" }, api: bridge.api, storage });
  void app.load.start();
  await expect.poll(() => app.stores.conversation.get().phase).toBe("ready");
  return { app, hear: (event: SessionEvent) => bridge.push("sessions", "onEvent", event) };
}

const conversation = (app: App) => app.stores.conversation.get();

/** What the timeline shows, without the ids and times by which rows are told apart. */
function rowsOf(app: App): string[] {
  // The `streamSeq` of a message stays in its row, so two windows must agree on the numbering as
  // well as on the text. For runs, the count of updates is compared too.
  return createRowReader()(conversation(app)).items.map((item) => {
    if (item.kind === "message") return `${item.message.streamSeq} ${item.message.role}: ${item.message.content}`;
    if (item.kind === "event") return `${item.entry.category}: ${item.entry.title}`;
    if (item.kind === "file-group") return `${item.status}: ${item.files.map((file) => `${file.path} ${file.diff}`)}`;
    return item.runs.map((run) => `${run.command} ${run.status} ${run.outputTail} ${run.updates}`).join("\n");
  });
}

test("a window that follows a run shows what the log holds, step by step", async () => {
  const patch = "*** Begin Patch\n*** Add File: b.txt\n+two\n*** End Patch";
  // The first four entries serve the prompt "Make b" and the fifth serves "Plan it". The later
  // answers come in paced pieces, so that the window can be caught with half an answer.
  const world = await startSessions([
    [
      { think: ["**Looking", " around**"] },
      { say: ["I look", " first."], pace: 5 },
      { call: "exec_command", arguments: { cmd: "cat a.txt" } },
    ],
    [{ call: "exec_command", arguments: { cmd: "echo made > c.txt" } }],
    { patch },
    { say: ["Done", ":\n\n", "- a", "\n- b"], pace: 40 },
    {
      say: ["I have read it.\n", "<proposed_plan>\n", "# Move\n", "- Add", " a table\n", "</proposed_plan>"],
      pace: 40,
    },
  ]);
  const { id } = world.newThread();
  const { app, hear } = await openWindow(world);
  /** All that was said, each time something changed. */
  const seen: string[] = [];
  // Drafts come after finished messages, as the newest text. Each content is trimmed, so
  // whitespace at the end of a half-said piece doesn't count as a difference.
  app.stores.conversation.subscribe(({ messages, drafts }) => {
    seen.push([...messages, ...drafts].map((message) => message.content.trim()).join("\n"));
  });
  let heard = 0;
  // `heard` is the index of the next event to pass on, so each event reaches the window once and
  // in order, however often this is called.
  const hearNews = () => {
    for (; heard < world.events.length; heard++) hear(world.events[heard]!);
  };
  const follow = async (input: string, options?: ComposerOptions) => {
    await world.manager.sendInput(id, input, options);
    // An idle manager isn't enough: events may still wait in `world.events`, and the window learns
    // how the run ended only from them.
    while (world.manager.getRunState(id) !== "idle" || heard < world.events.length) {
      hearNews();
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
    await expect.poll(() => app.stores.threads.of(id).runStatus).toBe("completed");
  };
  await follow("Make b");
  await follow("Plan it", { collaborationMode: "plan" });
  // Git may take longer over the diff than the agent over the rest.
  await world.heard((event) => event.data?.files?.some((file) => file.diff));
  // The event with the diff may have come after `follow` returned, so it is still to be passed on.
  hearNews();
  await new Promise((resolve) => setTimeout(resolve, 100));

  const live = rowsOf(app);
  const later = await openWindow(world);
  expect(live).toEqual(rowsOf(later.app));
  expect(conversation(app).drafts).toEqual([]);
  // The file row reads status, path and diff. `[\s\S]*` crosses the line breaks of the diff, which
  // a dot would not.
  const diff = expect.stringMatching(/^completed: .*b\.txt diff --git[\s\S]*\+two$/);
  // The leading sequence number is cut off here, as the comparison of the two windows has covered
  // it already.
  expect(live.map((row) => row.replace(/^\d+ /, ""))).toEqual([
    "user: Make b",
    "reasoning: Looking around",
    "assistant: I look first.",
    "cat a.txt completed one 2",
    "echo made > c.txt completed undefined 2",
    diff,
    "assistant: Done:\n\n- a\n- b",
    "user: Plan it",
    "assistant: I have read it.",
    "assistant: <proposed_plan>\n# Move\n- Add a table\n</proposed_plan>",
  ]);
  // Answers were seen while they grew, and nothing that was once there went away or changed places.
  expect(seen.some((text) => /I have read it\.\n<proposed_plan>(?![\s\S]*a table)/.test(text))).toBe(true);
  const whole = seen.at(-1)!;
  // A plan may be shown closed while it still grows. "# Move\n- Add\n</proposed_plan>" is no
  // beginning of the whole text until that last tag is taken off.
  for (const text of seen) expect(whole.startsWith(text.replace(/\n<\/proposed_plan>$/, ""))).toBe(true);
});
