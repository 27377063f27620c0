// Orders, trees, labels and times of threads and projects, and the model picker.
import { describe, expect, test } from "vitest";
import { diffLineKind, formatGitStatus, isConflictFile, unquotePath } from "./git.ts";
import { harnessIdList } from "./harness/lookups.ts";
import { buildModelPickerGroups, findSelectedModelRow } from "./modelPicker.ts";
import { deriveThreadLabel } from "./threadLabels.ts";
import {
  collectThreadFamily,
  compareThreads,
  flattenThreadTree,
  parseTerminalPopoutKey,
  sortProjectsByActivity,
  terminalPopoutKey,
  touchThread,
} from "./threads.ts";
import { formatDayRelativeTime, formatDuration, formatRelativeTimeShort, webFormatRelativeTimeShort } from "./time.ts";

describe("threads", () => {
  // ISO texts in UTC have one fixed form, so a later minute is also the greater text.
  const at = (minute: number) => new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString();

  test("order: pinned, then latest, then title", () => {
    // The pinned thread has an unreadable time and still comes first, so pinning has to be decided
    // before times are compared.
    const threads = [
      { title: "b", updatedAt: at(1) },
      { title: "a", updatedAt: at(1) },
      { title: "new", updatedAt: at(5) },
      { title: "pinned", updatedAt: "?", pinnedAt: at(0) },
    ];
    expect(threads.sort(compareThreads).map((thread) => thread.title)).toEqual(["pinned", "new", "a", "b"]);
  });

  test("tree: every thread once, rings and lost parents included", () => {
    // Keys are threads and values their parents. The parent of c isn't in the list, so c becomes a
    // root; e and f name each other, and the ring is opened at e, which is listed first.
    const parents = { a: undefined, b: "a", c: "gone", d: "b", e: "f", f: "e", g: "a" };
    const threads = Object.entries(parents).map(([id, parentThreadId]) => ({ id, parentThreadId }));
    const rows = flattenThreadTree(threads).map(({ thread, depth }) => thread.id + depth);
    expect(rows).toEqual(["a0", "b1", "d2", "g1", "c0", "e0", "f1"]);
    // The family is sorted here because only its members matter, not their order.
    expect([...collectThreadFamily(threads, "a")].sort()).toEqual(["a", "b", "d", "g"]);
    expect([...collectThreadFamily(threads, "e")].sort()).toEqual(["e", "f"]);
    // Thread 0 names the absent parent -1 and is the root; the others hang below one another.
    // Recursion at this depth could overflow the stack.
    const chain = Array.from({ length: 20_000 }, (_, index) => ({ id: `${index}`, parentThreadId: `${index - 1}` }));
    expect(flattenThreadTree(chain)).toHaveLength(20_000);
  });

  test("touching moves to the front, and keeps the list when nothing changes", () => {
    const threads = ["1", "2", "3"].map((id) => ({ id, updatedAt: at(0) }));
    expect(touchThread(threads, "3", at(1)).map((thread) => thread.id)).toEqual(["3", "1", "2"]);
    // toBe checks identity: the same array must come back, so that a comparison by reference sees
    // no change.
    expect(touchThread(threads, "1", at(0))).toBe(threads);
    expect(touchThread(threads, "x", at(0))).toBe(threads);
  });

  test("projects stand by their newest thread", () => {
    // A's own time is minute 50, but its newest thread is from minute 10 and that counts. B has no
    // thread, so its own minute 30 puts it ahead. The two without a time come last, by name.
    const projects = ["A", "B", "beta", "alpha"].map((name, index) => ({
      id: name,
      name,
      updatedAt: index === 0 ? at(50) : index === 1 ? at(30) : "",
    }));
    const threads = [{ projectId: "A", updatedAt: at(10) }];
    expect(sortProjectsByActivity(projects, threads).map((project) => project.id)).toEqual(["B", "A", "alpha", "beta"]);
    // The command id contains a colon itself and must come back whole.
    expect(parseTerminalPopoutKey(terminalPopoutKey("p", "a:b"))).toEqual({ projectId: "p", commandId: "a:b" });
  });

  test.each([
    ["Fix the LOGIN page, fix tests and deploy", "Fix Login Page"],
    ["please: refactor!", "Refactor Task"],
    ["a b c", "A B"],
    ["x", "General Task"],
    ["...", "General Task"],
  ])("label of %j", (title, label) => expect(deriveThreadLabel(title)).toBe(label));
});

describe("times", () => {
  // The time is fixed and passed in, so results don't depend on the clock. It is built from local
  // parts, as the calendar dates below are, which keeps them in step in any time zone.
  const now = new Date(2026, 2, 10, 12, 0).getTime();
  const ago = (seconds: number) => new Date(now - seconds * 1000).toISOString();

  // Units are cut, not rounded: 3599 seconds are still 59m. A negative number lies in the future.
  test.each([
    [59, "now"],
    [60, "1m"],
    [3599, "59m"],
    [86_399, "23h"],
    [172_800, "2d"],
    [-3600, "now"],
  ])("%d seconds ago: %s", (seconds, text) => expect(formatRelativeTimeShort(ago(seconds), now)).toBe(text));

  // This variant rounds: 59 minutes 31 seconds become 1h. Exactly 47.5 hours still give 47h, and
  // one minute more gives 2d.
  test.each([
    [20, "this minute"],
    [59 * 60 + 31, "1h"],
    [47 * 3600 + 1800, "47h"],
    [47 * 3600 + 1860, "2d"],
    [-300, "in 5 minutes"],
  ])("web: %d seconds ago: %s", (seconds, text) =>
    expect(webFormatRelativeTimeShort(ago(seconds), now, "en-US")).toBe(text),
  );

  test("a day's distance counts in calendar days", () => {
    const on = (...date: [number, number, number, number]) =>
      formatDayRelativeTime(new Date(...date).getTime(), now, "en-US");
    // 23:00 is only 13 hours before noon, but it lies on the previous date.
    expect(on(2026, 2, 9, 23)).toBe("Yesterday");
    // The space before AM may be a narrow no-break one, depending on the runtime's locale data, so
    // the pattern takes any white space.
    expect(on(2026, 2, 10, 1)).toMatch(/^1:00\sAM$/);
    expect(on(2026, 2, 4, 1)).toBe("Wednesday");
    // This is less than seven times 24 hours ago, but seven dates back, so the weekday gives way
    // to the date.
    expect(on(2026, 2, 3, 23)).toBe("Mar 3");
    expect(on(2025, 11, 31, 1)).toBe("Dec 31, 2025");
    expect(formatDayRelativeTime(Number.NaN)).toBe("");
  });

  // Below a second the milliseconds are shown, except that zero and negative spans read 0s.
  // Seconds are cut, and a zero remainder is left out, as in 1m.
  test.each([
    [0, "0s"],
    [999, "999ms"],
    [59_999, "59s"],
    [60_000, "1m"],
    [3_599_999, "59m 59s"],
    [-5, "0s"],
  ])("%d ms last %s", (milliseconds, text) => expect(formatDuration(milliseconds)).toBe(text));
});

describe("model picker", () => {
  // The given input is spread last, so a test names only what differs from these defaults.
  const rowsOf = (input: Partial<Parameters<typeof buildModelPickerGroups>[0]>) =>
    buildModelPickerGroups({ composerOptions: {}, currentHarnessId: "codex", canSwitchHarnesses: true, ...input });

  test.each(harnessIdList)("the same groups whichever harness is current: %s", (currentHarnessId) => {
    const groups = rowsOf({ currentHarnessId, canSwitchHarnesses: false });
    // The numbers count rows per provider, in the order of MODEL_PROVIDERS. Adding or removing a
    // catalogue model, or moving its group to another provider, can change them.
    expect(groups.map((group) => `${group.label} ${group.rows.length}`)).toEqual(
      ["OpenAI 10", "Anthropic 7", "Google 14", "xAI 3", "DeepSeek 1", "Z.ai 5"].concat([
        "Moonshot 1",
        "Meta 2",
        "Qwen.AI 1",
        "MiniMax 4",
        "Cursor 3",
      ]),
    );
  });

  test("a locked thread keeps its harness, and tells why the others are off", () => {
    // The spaces around the model are deliberate: the row must be found all the same.
    const input = {
      composerOptions: { model: " gemini-2.5-flash " },
      currentHarnessId: "gemini",
      canSwitchHarnesses: false,
    };
    const row = findSelectedModelRow(input)!;
    expect(row.preferredHarness).toMatchObject({ harnessId: "gemini", selected: true, disabled: false });
    expect(row.harnesses[0]).toMatchObject({ disabled: true, tooltip: "This thread is locked to Gemini." });
    // A model that the locked harness doesn't offer selects no row, rather than one of another
    // harness.
    expect(findSelectedModelRow({ ...input, composerOptions: { model: "gpt-5.4" } })).toBeUndefined();
  });

  test("hidden harnesses vanish unless unavailable models are shown", () => {
    // The xai group depends on this one harness, so hiding it empties the group.
    const visibleHarnesses = { cursor: false };
    expect(rowsOf({ visibleHarnesses }).some((group) => group.id === "xai")).toBe(false);
    const shown = rowsOf({ visibleHarnesses, showUnavailableModels: true }).find((group) => group.id === "xai")!;
    expect(shown.rows[0]!.preferredHarness.tooltip).toBe("Cursor is not currently available.");
  });
});

test("git texts", () => {
  const lines = ["+++ b", "---", "+++x", "@@ -1", " a", "index 1"];
  // The space after +++ makes a file header; "+++x" is an added line that starts with ++. The
  // arrow function matters, since map would otherwise pass the index as the second argument, which
  // decides how "index 1" is read.
  expect(lines.map((line) => diffLineKind(line))).toEqual(["meta", "remove", "add", "hunk", undefined, undefined]);
  expect(diffLineKind("index 1", true)).toBe("meta");
  expect(isConflictFile({ indexStatus: "U", workTreeStatus: "U" })).toBe(true);
  const state = { insideRepo: true, branch: "main", upstream: "origin/main", ahead: 1, behind: 0 };
  const counts = { stagedCount: 2, unstagedCount: 1, untrackedCount: 0 };
  expect(formatGitStatus({ ...state, ...counts } as never, "P")).toBe(
    "main -> origin/main | Ahead 1 Behind 0 | 2 staged, 1 unstaged, 0 untracked",
  );
  expect(formatGitStatus(null, "P")).toBe("P is not a git repository.");
});

// Git prints such names in C style, with octal bytes. \303\274 are the two UTF-8 bytes of ü, so
// bytes must be joined before decoding. The last row mixes plain ü and ß with an escape.
test.each([
  ["plain", "plain"],
  ['"two words"', "two words"],
  ['"gr\\303\\274\\303\\237e \\"x\\"\\t\\\\"', 'grüße "x"\t\\'],
  ['"grüße\\n"', "grüße\n"],
])("unquotePath(%s)", (printed, name) => {
  expect(unquotePath(printed)).toBe(name);
});
