/*
 * Checks the timeline from single events up to finished rows, along with the parsing of command
 * lines, listings and answers. Small builders make events and messages at chosen seconds, and
 * these go through the same functions that live data takes, so ids, order and grouping come from
 * real code. Several tests compare with toBe rather than by content, because keeping unchanged
 * rows as the same objects is part of the contract. The last test feeds long repetitive text to
 * the parsers and bounds their running time.
 */
import { describe, expect, test } from "vitest";
import { formatStoredActivity } from "../activity.ts";
import type { MessageEvent } from "../records/index.ts";
import { shortestRun } from "../testing.ts";
import { appendActivityItem, splitStoredMessages } from "./activityList.ts";
import { buildActivityBundles } from "./bundles.ts";
import { type CommandRun, describeCommandMeaning, describeExploration, formatCommandOutput } from "./commandRuns.ts";
import { type ActivityEntry, activityEntryFromEvent, formatTodoLines } from "./entries.ts";
import { formatExplorationLabel, parseListingEntryName, splitCommandLine } from "./exploration.ts";
import { buildGroupedTimelineItems } from "./items.ts";
import { splitAssistantContent, summarizePlanText } from "./segments.ts";

/**
 * Seconds above 59 roll over into minutes, so the 301 messages of the limit test still get
 * distinct, rising times.
 */
const at = (second: number) => new Date(Date.UTC(2026, 0, 1, 0, 0, second)).toISOString();
/**
 * The assertion holds because the type isn't stdout and there is a data object, so an entry is
 * made even for an empty payload.
 */
const step = (second: number, data: Record<string, unknown>, payload = "x"): ActivityEntry =>
  activityEntryFromEvent({ type: "progress", payload, ts: at(second), data })!;
/**
 * The id comes from the second alone; two messages made for one second would share it, and rows
 * are looked up by id.
 */
const message = (second: number, content = "hi", role: MessageEvent["role"] = "user"): MessageEvent => ({
  id: `m${second}`,
  threadId: "t",
  role,
  content,
  ts: at(second),
  streamSeq: second,
});

describe("entries", () => {
  test("read whatever an event carries", () => {
    // The null and the 5 are no records and drop out. The blank path reads as missing and becomes
    // "unknown", and the absent added count becomes 0.
    const files = [null, { path: " ", diffStats: { removed: 3 }, diffTruncated: 1 }, 5];
    const data = { category: "file_change", files, todos: "no", exitCode: "1", usage: { input_tokens: 120 } };
    expect(step(1, data, "Command completed: ls -la")).toMatchObject({
      title: "Command completed: ls -la",
      command: "ls -la",
      detail: "tokens in/out: 120/0",
      files: [{ path: "unknown", kind: "update", diffTruncated: true, diffStats: { added: 0, removed: 3 } }],
      todos: [],
      tone: "success",
    });
    // Needs its own check, since toMatchObject doesn't complain about extra properties.
    expect(step(1, data)).not.toHaveProperty("exitCode");
  });

  // The first two rows make no entry, hence no tone. An error stream outweighs the category. A
  // command turns "success" by its phase, while the status "completed" leaves it at "warn". Data
  // that is no record is ignored, and the payload still makes an entry.
  test.each([
    [{ type: "stdout", payload: "a", data: {} }, undefined],
    [{ type: "status", payload: "" }, undefined],
    [{ type: "stderr", payload: "a", data: { category: "file_change" } }, "error"],
    [{ type: "progress", payload: "a", data: { category: "command", phase: "completed" } }, "success"],
    [{ type: "progress", payload: "a", data: { category: "command", status: "completed" } }, "warn"],
    [{ type: "exit", payload: "a", data: "odd" }, "info"],
  ])("%j has the tone %s", (event, tone) => {
    expect(activityEntryFromEvent({ ts: at(1), ...event } as never)?.tone).toBe(tone);
  });

  // The second thought has the same item id, so it replaces the first one's text but keeps its id.
  // The same text under another item id changes nothing, and toBe shows that the list itself comes
  // back.
  test("thoughts grow in place; an event that arrives twice is one entry", () => {
    const thought = (second: number, text: string, itemId = "i") =>
      step(second, { category: "reasoning", itemId, text });
    let list = [thought(1, "**Look**")];
    const first = list[0]!.id;
    list = appendActivityItem(list, thought(2, "Look around"));
    expect(list).toMatchObject([{ id: first, title: "Look around" }]);
    expect(appendActivityItem(list, thought(3, "Look around", "other"))).toBe(list);
    list = appendActivityItem(list, step(4, { category: "command", command: "ls" }));
    // Same time, payload and data fields give the same id, so this is a repeat. One second later
    // the id differs, and the same command becomes a third entry.
    expect(appendActivityItem(list, step(4, { category: "command", command: "ls" }))).toBe(list);
    expect(appendActivityItem(list, step(5, { category: "command", command: "ls" }))).toHaveLength(3);
  });

  // The restored entry must equal the live one, id included, or an event seen both ways would show
  // twice. The cut-off activity record yields neither an entry nor a message, and the blank
  // message goes, but an empty one with an image stays.
  test("a page of the log gives what was live, and text as it was written", () => {
    const event = {
      type: "progress",
      payload: "Running command: ls",
      ts: at(2),
      data: { category: "command" },
    } as const;
    // A table, deep indentation and a rule: text that trimming or cleaning would alter.
    const answer = "| a |\n|---|\n\n        );\n\n---";
    const image = { name: "a", mimeType: "image/png", dataUrl: "data:image/png;base64,QQ==", size: 1 };
    const page = [
      message(1, answer, "assistant"),
      message(2, formatStoredActivity(event), "system"),
      message(3, "__tamsel_activity__:{", "system"),
      message(4, " \r\n"),
      { ...message(5, ""), attachments: [image] },
    ];
    const { restoredActivity, restoredMessages } = splitStoredMessages(page);
    expect(restoredActivity).toEqual([activityEntryFromEvent(event)]);
    expect(restoredMessages.map(({ content }) => content)).toEqual([answer, ""]);
  });

  test("to-do text", () => {
    // A marker needs a space behind it, so "-c" stays whole. Numbers aren't markers, and the blank
    // step leaves no empty line.
    const todos = ["- a", " *  b ", "-c", " ", "1. d"].map((text) => ({ text }));
    expect(formatTodoLines(todos)).toBe("a\nb\n-c\n1. d");
  });
});

describe("commands", () => {
  // The two descriptions are judged separately and may differ: writing a file through cat counts
  // as an edit by meaning, yet as exploring file contents. With a pattern before "--files", rg
  // counts as a search.
  test.each([
    ["find . -name x", "Ran a shell command", "exploring which files exist in the repository"],
    ["find . -type f", "Listed files in the project", "exploring which files exist in the repository"],
    ["Get-ChildItem -Recurse -File", "Listed files in the project", "exploring which files exist in the repository"],
    [
      "gci -Recurse -Filter x",
      "Inspected directory structure",
      "exploring the project folder structure and current working directory",
    ],
    ["rg foo --files", "Searched code for matching text", "exploring source text patterns and where code appears"],
    ["stat a.txt", "Read file contents", "exploring project state with a read-only inspection command"],
    ["npm run test", "Ran a shell command", "exploring project state with a read-only inspection command"],
    ["cat > a.ts <<'EOF'\nx\nEOF", "Edited files", "exploring file contents"],
    ["", "Inspected repository state", "exploring project state with a read-only inspection command"],
  ])("%j", (command, meaning, exploration) => {
    expect(describeCommandMeaning(command)).toBe(meaning);
    expect(describeExploration(command)).toBe(exploration);
  });

  // The id also serves as the key for a run without findable targets, so runs that should count
  // apart need a different command or output.
  const run = (command: string, outputTail?: string): CommandRun => ({
    id: command + outputTail,
    command,
    outputTail,
    status: "completed",
    updates: 1,
  });
  // Sums worth tracing: "head -n 50 src/app.txt" gives 2 because the 50 is a word without a dash.
  // The Select-String row gives 3 from two paths and one matched file. The long path keeps its
  // last 41 characters behind three dots.
  test.each([
    [[run("pwd", "/x"), run("cat a.txt")], "Explored /x | Read a.txt"],
    [[run("pwd", `/${"a".repeat(47)}`)], `Explored ...${"a".repeat(41)}`],
    [[run("ls")], "Explored 1 directory"],
    [[run("ls src", "a\nb")], "Explored 2 directories"],
    [[run("cat src/a.txt src/b.txt | head -n 5")], "Read 2 files"],
    [[run("head -n 50 src/app.txt")], "Read 2 files"],
    [[run("Select-String foo")], "Read 1 file"],
    [[run("Select-String -Path src/*.md,lib/*.md -Pattern foo", "src/a.md:12:foo")], "Read 3 files"],
    [[run("rg --files", "a.ts\nb.ts")], "Read 2 files"],
    [[run("(command)")], "Exploration"],
  ])("%#: %s", (runs, label) => expect(formatExplorationLabel(runs)).toBe(label));

  // "docs folder" begins with "d" and has two words, so it is read as a long row without a ninth
  // column and gives no name. "My Documents" begins with none of the type letters and is taken
  // whole.
  test.each([
    ["total 8", undefined],
    ["drwxr-xr-x 2 dev staff 64 Jan 5 10:00 src", "src"],
    ["-rw-r--r-- 1 dev staff 120 Jan 5 10:00 my file.txt", "my file.txt"],
    ["-a----  1/15/2026  10:04 PM  120 package.json", "package.json"],
    ["docs folder", undefined],
    ["My Documents", "My Documents"],
  ])("listing line %j names %s", (line, name) => expect(parseListingEntryName(line)).toBe(name));

  test("output and words", () => {
    // Colour codes must go before the text can be read as JSON; "{a}" isn't JSON and comes back
    // unchanged.
    expect(formatCommandOutput('\x1b[1m{"a":[]}\x1b[0m')).toBe('{\n  "a": []\n}');
    expect(formatCommandOutput("{a}")).toBe("{a}");
    expect(splitCommandLine(`cat "a b" 'c' it's "x`)).toEqual(["cat", "a b", "c", "it's", '"x']);
  });
});

describe("rows", () => {
  const command = (second: number, text: string, more = {}) =>
    step(second, { category: "command", command: text, ...more });
  const kinds = (items: { kind: string }[]) => items.map((item) => item.kind);

  // The three entries at second 4 must leave no rows. The ls and the viewed image share a read
  // group although their categories differ, because grouping goes by what an entry does.
  test("like activity folds together, other things keep it apart", () => {
    const activity = [
      command(2, "npm test", { itemId: "a", status: "in_progress" }),
      command(3, "npm test", { itemId: "a", status: "failed" }),
      step(4, { category: "turn" }),
      step(4, {}, "Thinking..."),
      step(4, { category: "item" }, "Item update: exitedReviewMode"),
      command(5, "ls"),
      step(6, { category: "file_read", itemId: "b" }, "Viewed image: x"),
      command(7, "make"),
      step(8, { category: "plan", todos: [{ text: "a" }] }),
      step(9, { category: "file_change", status: "completed", files: [{ path: "a" }, { path: "b" }] }),
      step(10, { category: "file_change", status: "declined", files: [{ path: "a", kind: "add" }] }),
      step(11, { category: "reasoning", text: "hm" }),
    ];
    const items = buildGroupedTimelineItems([message(1), message(12)], activity);
    expect(kinds(items)).toEqual([
      "message",
      "command-group",
      "read-group",
      "command-group",
      "event",
      "file-group",
      "event",
      "message",
    ]);
    // Two reports with item id "a" make one run, and the later status counts.
    expect(items[1]).toMatchObject({
      runs: [{ updates: 2 }],
      stateSummary: { completed: 0, failed: 1, inProgress: 0 },
    });
    // The second report of "a" replaces the first but keeps its place ahead of "b", as a Map does
    // when a key is set again. The declined last change makes the group failed.
    expect(items[5]).toMatchObject({ status: "failed", files: [{ path: "a", kind: "add" }, { path: "b" }] });
    const rows = buildActivityBundles(items);
    expect(kinds(rows)).toEqual(["message", "activity-bundle", "plan", "activity-bundle", "message"]);
    // The bundle spans three groups, from second 2 to second 7, hence 5000 ms. The plan stands
    // alone and so splits the activity into two bundles.
    expect(rows[1]).toMatchObject({ chips: ["2 exploration steps", "2 commands"], durationMs: 5000 });
    expect(rows[3]).toMatchObject({ chips: ["1 thought", "2 edits"] });
  });

  // The change that completes at second 4 takes the time of its start at second 2 and so lands
  // before the message of second 3; otherwise there would be a file group on either side of it. In
  // the same way the end of make moves ahead of ls, which leaves one command group with two
  // updates.
  test("what ends late ends where it began", () => {
    const change = (second: number, status: string) =>
      step(second, { category: "file_change", itemId: "f", status, files: [{ path: "a" }] });
    const activity = [
      change(2, "in_progress"),
      change(4, "completed"),
      command(5, "make", { itemId: "m", status: "in_progress" }),
      command(6, "ls"),
      command(7, "make", { itemId: "m", status: "completed" }),
    ];
    expect(buildGroupedTimelineItems([message(1), message(3)], activity)).toMatchObject([
      { kind: "message" },
      { kind: "file-group", status: "completed" },
      { kind: "message" },
      { kind: "command-group", runs: [{ status: "completed", updates: 2 }] },
      { kind: "read-group" },
    ]);
  });

  // The second search report replaces the entry within the first one's row: id and time stay, the
  // title is new. The two tool calls have no item id, so they can't be matched and remain two
  // rows.
  test("what is reported again keeps its row, and questions and failures are never folded away", () => {
    const questions = [{ question: "Which one?" }];
    const activity = [
      step(2, { category: "web_search", itemId: "s" }, "Web search: a"),
      step(3, { category: "user_input_request", itemId: "q", questions }, "Waiting for your input"),
      step(4, { category: "web_search", itemId: "s" }, "Web search: a b"),
      step(5, { phase: "failed" }, "Codex run failed"),
      step(6, { category: "tool_call" }, "Tool call"),
      step(7, { category: "tool_call" }, "Tool call"),
    ];
    const items = buildGroupedTimelineItems([], activity);
    expect(items).toMatchObject([
      { id: `event-${activity[0]!.id}`, tsMs: Date.parse(at(2)), entry: { title: "Web search: a b" } },
      { entry: { detail: "Which one?" } },
      { entry: { tone: "error" } },
      {},
      {},
    ]);
    // The question and the failure become notices of their own, which also keeps the search and
    // the tool calls in separate bundles.
    expect(kinds(buildActivityBundles(items))).toEqual(["activity-bundle", "notice", "notice", "activity-bundle"]);
  });

  test("a new event leaves all other rows the same objects", () => {
    const messages = [message(1), message(10)];
    const activity = [command(2, "ls"), command(3, "make"), command(11, "make")];
    const items = buildGroupedTimelineItems(messages, activity);
    const rows = buildActivityBundles(items);
    // A fresh array with the same entry objects. Rows are compared by identity, so rebuilding the
    // entries through step would make new rows even with equal content.
    const again = buildGroupedTimelineItems(messages, [...activity], { previous: items });
    expect(again).toBe(items);
    expect(buildActivityBundles([...items], rows)).toBe(rows);
    const more = buildGroupedTimelineItems(messages, [...activity, command(12, "make all")], { previous: items });
    // The added command joins the last group, which must therefore be a new object, while the four
    // rows before it are kept.
    expect(more.map((item, index) => item === items[index])).toEqual([true, true, true, true, false]);
    const moreRows = buildActivityBundles(more, rows);
    expect(moreRows.map((row, index) => row === rows[index])).toEqual([true, true, true, false]);
    // A group takes its id from its first entry, so it keeps that id while it grows at the end.
    expect(moreRows.at(-1)!.id).toBe(rows.at(-1)!.id);
  });

  // The unreadable time falls back to the index, here 2 ms after the epoch, which puts m3 first.
  // At the shared instant m1 has order 0, the entry 1 and m2 2, so the entry stands between them.
  test("order at one instant, unreadable times and the limit", () => {
    const messages = [message(1), { ...message(2), ts: at(1) }, { ...message(3), ts: "?" }];
    const items = buildGroupedTimelineItems(messages, [step(1, { category: "tool_call" })]);
    expect(items.map((item) => item.id.slice(0, 6))).toEqual(["msg-m3", "msg-m1", "event-", "msg-m2"]);
    const many = Array.from({ length: 301 }, (_, index) => message(index + 1));
    // The limit cuts from the old end: of 301 messages the first one goes.
    expect(buildGroupedTimelineItems(many, [])[0]!.id).toBe("msg-m2");
    expect(buildGroupedTimelineItems(many, [], { limit: 400 })).toHaveLength(301);
  });
});

describe("segments of an answer", () => {
  // The second task lacks a title and a prompt, and is expected to be dropped while the first
  // survives.
  const proposal = '{"reason":"r","parentGoal":"g","tasks":[{"key":"A","title":"t","prompt":"p"},{"key":"b"}]}';
  const split = (text: string) => splitAssistantContent(text, "m");

  test("plans and proposals between markdown", () => {
    const inner = `<subthread_proposal_v1>${proposal}</subthread_proposal_v1>`;
    // Covers mixed case in tags, a proposal inside a plan, the same proposal on its own, and an
    // opening tag that is never closed.
    const text = `a\n<PROPOSED_plan>\none\n\ntwo</proposed_plan> <proposed_plan>${inner}</proposed_plan>${inner}<proposed_plan>`;
    expect(split(text)).toMatchObject([
      { kind: "markdown", content: "a\n" },
      { kind: "plan", content: "one\n\ntwo", planId: "proposed:m:0" },
      { kind: "markdown", content: " " },
      { kind: "plan", content: inner, planId: "proposed:m:1" },
      { kind: "subthread_proposal", proposal: { tasks: [{ key: "A" }] } },
      { kind: "markdown", content: "<proposed_plan>" },
    ]);
  });

  test("what can't be read stays as written", () => {
    const broken = "<subthread_proposal_v1>{}</subthread_proposal_v1>";
    expect(split(broken)).toEqual([{ kind: "markdown", content: broken }]);
    // Callers may rely on at least one segment, even for a message without text.
    expect(splitAssistantContent(undefined, "m")).toEqual([{ kind: "markdown", content: "" }]);
  });

  // List markers go but emphasis stays, code stands in for a missing lead, and a lone heading
  // keeps its marks. Text without a heading is cut at 220 characters.
  test.each([
    ["", "Plan ready"],
    ["# Title\n\n- first **x**\n- second", "Title: first **x**"],
    ["```\ncode\n```", "code"],
    ["## Only", "## Only"],
    ["a".repeat(300), "a".repeat(220)],
  ])("summary of %j", (text, summary) => expect(summarizePlanText(text)).toBe(summary));
});

test("long odd text takes no time", () => {
  // Pieces that invite repeated rescanning: openings without an end, both kinds of tag
  // interleaved, unpaired quotes, colons without a digit behind them, and switches followed by
  // wide gaps.
  const parts = [
    "<proposed_plan>",
    "</proposed_plan>",
    "<subthread_proposal_v1><proposed_plan>",
    "#",
    "- ",
    "'",
    '" ',
    "a:",
    "[",
    "-type  ",
  ];
  for (const part of parts) {
    // Rounds up, so the text has at least 40,000 characters whatever the length of the part.
    const long = part.repeat(Math.ceil(40_000 / part.length));
    const checks = {
      split: () => splitAssistantContent(long, "m"),
      summary: () => summarizePlanText(long),
      words: () => splitCommandLine(long),
      meaning: () => describeCommandMeaning(`find ${long}`),
      // Goes through the search branch, with the long text both as arguments and as a single line
      // of output, so the word splitting and the match pattern are both put under load.
      explored: () =>
        formatExplorationLabel([{ id: "", command: `sls ${long}`, outputTail: long, status: "failed", updates: 1 }]),
      todo: () => formatTodoLines([{ text: long }]),
    };
    for (const [name, check] of Object.entries(checks)) {
      // The message names the check and the part, since one test covers all pairs of them.
      expect(shortestRun(check), `${name} ${part}`).toBeLessThan(20);
    }
  }
});
