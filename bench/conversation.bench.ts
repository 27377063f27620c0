/*
 * Times the renderer on a sample page in a browser driven by Playwright, with a fake bridge in
 * place of the core. `preparePage` goes in before the page's own scripts, so that it can hook into
 * React's commits and count the rows each one renders. The other measurements run inside the page
 * and send back plain numbers. Their order matters: opening leaves a thread of 300 items on
 * screen, and streaming, table and memory all write into that open thread, with activity folded as
 * the last opening set it.
 */
import type { Page } from "playwright-core";
import type { App } from "../src/renderer/app.ts";
import type { FakeBridge } from "../src/renderer/testing/fakeBridge.ts";
import { formatStoredActivity } from "../src/shared/activity.ts";
import type { MessageEvent, SessionEventData } from "../src/shared/records/index.ts";
import { buildSamplePages } from "../test/support/samplePage.ts";
import type { Report } from "./run.ts";

const ITEMS = 300;
const DIFFS = 50;
const ROUNDS = 9;
const STREAM_SECONDS = 15;
const TABLE_ROWS = 500;
const TURNS = 3000;

// What the sample page and `preparePage` lay open to scripts.
declare const app: App;
declare const bridge: FakeBridge;
declare const painted: () => Promise<void>;
declare const commits: { rows: number; changed: number }[];

/**
 * Sorts a copy and picks by position: of nine values 0.5 takes index 4, the middle, and of 1,500
 * values 0.95 takes index 1425. `part` must stay below 1, or the index falls past the end.
 */
const share = (values: number[], part: number) => values.toSorted((a, b) => a - b)[Math.floor(values.length * part)]!;

/** Runs in the page before its own scripts: tells when a frame is drawn, and which timeline rows React renders. */
function preparePage() {
  interface Fiber {
    key: string | null;
    type: unknown;
    flags: number;
    stateNode: unknown;
    child: Fiber | null;
    sibling: Fiber | null;
  }
  const commits: { rows: number; changed: number }[] = [];
  // The fibers of the last counted commit. It starts empty, so in the first one every component
  // whose flag is set counts as rendered.
  let known = new WeakSet<Fiber>();

  // Walks `fiber`, its later siblings and all below them, adds each to `seen`, and tells whether a
  // component among them has just run. Elements such as `div` have a string as type and don't
  // count by themselves.
  function hasRun(fiber: Fiber | null, seen: WeakSet<Fiber>): boolean {
    let ran = false;
    for (let part = fiber; part; part = part.sibling) {
      seen.add(part);
      // Flag 1: the component's function has run. Parts that were left alone are the same objects as before.
      const ranItself = typeof part.type !== "string" && (part.flags & 1) === 1 && !known.has(part);
      // The call comes first because `||` stops at the first true: a subtree left out here would
      // be missing from `seen` and could look new in the next commit.
      ran = hasRun(part.child, seen) || ranItself || ran;
    }
    return ran;
  }

  /** A row is the outermost part with a key inside the column. */
  function countRows(first: Fiber | null, inColumn: boolean, seen: WeakSet<Fiber>, counts: (typeof commits)[number]) {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      seen.add(fiber);
      const isColumn = fiber.stateNode instanceof Element && fiber.stateNode.matches(".timeline-column");
      if (inColumn && fiber.key !== null) {
        counts.rows++;
        const ranItself = (fiber.flags & 1) === 1 && !known.has(fiber);
        // Rows aren't searched for further rows, so keys inside one add none. `hasRun` stands
        // first here too, since it has to see the whole row.
        if (hasRun(fiber.child, seen) || ranItself) counts.changed++;
      } else countRows(fiber.child, inColumn || isColumn, seen, counts);
    }
  }

  // React looks for this hook once, when it loads, which is why it has to be on `window` before
  // the page's scripts run.
  Object.assign(window, {
    commits,
    // A task begun in a frame's callback runs once that frame is drawn.
    painted: () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve))),
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot(_: number, root: { current: Fiber }) {
        // Until streaming sets the flag, commits aren't walked, which keeps that work out of the
        // opening times.
        if (!("countingRows" in window)) return;
        const seen = new WeakSet<Fiber>();
        const counts = { rows: 0, changed: 0 };
        countRows(root.current, false, seen, counts);
        commits.push(counts);
        // Replaced rather than added to: React swaps between two fibers for a component, and one
        // from two commits ago would otherwise count as known when it is used again.
        known = seen;
      },
    },
  });
}

/** A log whose timeline has 300 items that can't be folded into each other, 50 of them files with their diffs. */
function longLog(threadId: string): MessageEvent[] {
  const log: MessageEvent[] = [];
  // An hour back, with a second for each entry, so the 417 entries of a log all lie in the past.
  const start = Date.now() - 3_600_000;
  const add = (role: MessageEvent["role"], content: string) => {
    const streamSeq = log.length + 1;
    const ts = new Date(start + streamSeq * 1000).toISOString();
    log.push({ id: `${threadId}-${streamSeq}`, threadId, role, content, ts, streamSeq });
  };
  const step = (payload: string, data: SessionEventData) =>
    add(
      "system",
      formatStoredActivity({
        type: "progress",
        payload,
        ts: new Date(start + (log.length + 1) * 1000).toISOString(),
        data,
      }),
    );
  const answer =
    "The buckets follow the tenant now:\n\n- `limiter.ts` takes the key\n- the headers stay\n\n```ts\nconst a = 1\n```";
  const lines = Array.from({ length: 40 }, (_, index) => `${"+- "[index % 3]}  const key${index} = request.tenant?.id`);
  for (let item = 0; item < ITEMS; item++) {
    const itemId = `${threadId}-item-${item}`;
    // Prompts fall on items 0, 100 and 200, diffs on 1, 7, 13 and so on to 295, which makes 50.
    // The order of the tests counts, since item 7 would also pass as reasoning.
    if (item % (ITEMS / 3) === 0) add("user", `Go on with part ${item}`);
    else if (item % (ITEMS / DIFFS) === 1) {
      const file = { path: `src/part-${item}.ts`, kind: "update", diff: `@@ -1,40 +1,40 @@\n${lines.join("\n")}` };
      step("Updated 1 file", { category: "file_change", itemId, status: "completed", files: [file] });
    } else if (item % 10 === 2) add("assistant", answer);
    else if (item % 2 === 1) step("Thinking", { category: "reasoning", itemId, text: `Looking at part ${item}` });
    else {
      // Two entries with one `itemId` make a single item, so 117 commands turn 300 items into 417
      // entries.
      const command = { category: "command", itemId, command: `make part-${item}` };
      step("Running command", { ...command, status: "in_progress" });
      step("Command completed", { ...command, status: "completed", outputTail: "done\nin 3 s", exitCode: 0 });
    }
  }
  return log;
}

/** From the click on a thread until its conversation is drawn. */
async function measureOpening(page: Page, condensed: boolean): Promise<number> {
  const logs = { release: longLog("release"), upload: longLog("upload") };
  const times = await page.evaluate(
    async ({ logs, condensed, rounds }) => {
      const { settings, conversation } = app.stores;
      settings.set(({ current }) => ({ current: { ...current, condenseActivityTimeline: condensed } }));
      // Kept as text and parsed for each answer, so that every opening gets new objects and pays
      // for reading them.
      const texts = Object.fromEntries(Object.entries(logs).map(([id, log]) => [id, JSON.stringify(log)]));
      bridge.answer({
        threads: { events: ({ threadId }) => ({ events: JSON.parse(texts[threadId]!), hasMore: false }) },
      });
      const times: number[] = [];
      for (let round = 0; round < rounds; round++) {
        const threadId = round % 2 === 0 ? "release" : "upload";
        const start = performance.now();
        app.selection.openThread("atlas-api", threadId);
        while (conversation.get().phase !== "ready") await new Promise((resolve) => setTimeout(resolve));
        await painted();
        times.push(performance.now() - start);
      }
      return times;
    },
    { logs, condensed, rounds: ROUNDS },
  );
  return share(times, 0.5);
}

/** Three threads write at once, 100 pieces a second each; the open one in a conversation of 300 items. */
async function measureStreaming(page: Page) {
  return page.evaluate(async (seconds) => {
    const open = app.stores.conversation.get().threadId!;
    const threads = [open, "limits", "search"].map((threadId) => ({ threadId, text: "" }));
    const sentAt: number[] = [];
    const delays: number[] = [];
    const longTasks: number[] = [];
    const observer = new PerformanceObserver((list) =>
      longTasks.push(...list.getEntries().map((entry) => entry.duration)),
    );
    observer.observe({ type: "longtask" });

    let shown = 0;
    let running = true;
    const readScreen = () => {
      const text = [...document.querySelectorAll(".answer")].at(-1)?.lastElementChild?.lastElementChild?.textContent;
      // Each piece ends with its number, so the number at the end of the last paragraph tells how
      // far the screen is. With 40 shown and 42 read, the loop below takes the delays of pieces 41
      // and 42 from `sentAt[40]` and `sentAt[41]`.
      const last = Number(/(\d+)\.?\s*$/.exec(text ?? "")?.[1] ?? 0);
      const now = performance.now();
      for (; shown < last; shown++) delays.push(now - sentAt[shown]!);
      if (running) requestAnimationFrame(() => setTimeout(readScreen));
    };
    readScreen();

    Object.assign(window, { countingRows: true });
    const start = performance.now();
    while (performance.now() - start < seconds * 1000) {
      // Pieces fall due by the clock, one per 10 ms. If the page was busy until 57 ms, five are
      // due and the inner loop sends those missing at once, so a slow page doesn't get fewer
      // pieces.
      const due = Math.floor((performance.now() - start) / 10);
      while (sentAt.length < due) {
        const count = sentAt.length + 1;
        for (const thread of threads) {
          thread.text += `${count % 30 === 0 ? "\n\n" : " "}and some more words ${count}`;
          const data = { category: "assistant_draft", itemId: `draft-${thread.threadId}`, text: thread.text };
          // As it comes from the core: one text to be read for each event.
          const event = JSON.stringify({ threadId: thread.threadId, type: "progress", payload: "", ts: "", data });
          // Only the open thread is on screen, so only its pieces get a time, taken before the
          // push so that handling counts.
          if (thread.threadId === open) sentAt.push(performance.now());
          bridge.push("sessions", "onEvent", JSON.parse(event));
        }
      }
      await new Promise((resolve) => setTimeout(resolve, 4));
    }
    await new Promise((resolve) => setTimeout(resolve, 200));
    running = false;
    observer.disconnect();
    // The first counted commit finds `known` empty and can show rows as changed that weren't, so
    // the first five are dropped.
    return { delays, longTasks, commits: commits.slice(5) };
  }, STREAM_SECONDS);
}

/** A table is written row by row, faster than anybody reads. */
async function measureTable(page: Page): Promise<number> {
  return page.evaluate(async (rows) => {
    const tasks: number[] = [];
    const observer = new PerformanceObserver((list) => tasks.push(...list.getEntries().map((task) => task.duration)));
    observer.observe({ type: "longtask" });
    const threadId = app.stores.conversation.get().threadId!;
    let text = "| Name | Value | Note |\n|---|---|---|";
    for (let row = 0; row < rows; row++) {
      text += `\n| row ${row} | \`value ${row}\` | a few words on row ${row} |`;
      const data = { category: "assistant_draft", itemId: "table", text };
      bridge.push("sessions", "onEvent", { threadId, type: "progress", payload: "", ts: "", data });
      // Ends the task after each row. Without it all rows would go out in a single task and be
      // timed as one.
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
    await painted();
    observer.disconnect();
    return Math.max(0, ...tasks);
  }, TABLE_ROWS);
}

/** How much more memory the page holds after some thousand turns than after the first thousand. */
async function measureMemory(page: Page): Promise<number> {
  const session = await page.context().newCDPSession(page);
  const used = async () => {
    await session.send("HeapProfiler.collectGarbage");
    return (await session.send("Runtime.getHeapUsage")).usedSize / 2 ** 20;
  };
  const work = (from: number, to: number) =>
    page.evaluate(
      async ({ from, to }) => {
        const threadId = app.stores.conversation.get().threadId!;
        const push = (type: string, payload: string, data: object) =>
          bridge.push("sessions", "onEvent", { threadId, type, payload, ts: new Date().toISOString(), data });
        for (let turn = from; turn < to; turn++) {
          const id = `turn-${turn}`;
          // Lies above the 417 of the log and leaves room within a turn: turn 7 has its prompt at
          // 10070 and its answer at 10072.
          const streamSeq = 10_000 + turn * 10;
          const message = { id, threadId, role: "user", content: id, ts: new Date().toISOString(), streamSeq };
          for (let piece = 1; piece <= 40; piece++) {
            push("progress", "", { category: "assistant_draft", itemId: `${id}-a`, text: `${id} `.repeat(piece * 4) });
          }
          const command = {
            category: "command",
            itemId: `${id}-c`,
            command: `make ${id}`,
            outputTail: "x".repeat(1000),
          };
          push("progress", "Command completed", { ...command, status: "completed" });
          push("stdout", `${id} `.repeat(160), { itemId: `${id}-a`, messageId: `${id}-a`, streamSeq: streamSeq + 2 });
          // A prompt shows at once, and with it all that waits.
          push("progress", "Prompt stored", { category: "turn", message });
          if (turn % 4 === 0) await painted();
        }
      },
      { from, to },
    );
  // The first thousand turns fill whatever the page keeps anyway. The other 2,000 must add less
  // than 2 MB, about 1 kB a turn, while one turn's answer and output come to 2,600 characters, so
  // the page can't pass by keeping them all as they are.
  await work(0, 1000);
  const before = await used();
  await work(1000, TURNS);
  return (await used()) - before;
}

export default async function measure(report: Report): Promise<void> {
  const pages = await buildSamplePages();
  try {
    const page = await pages.open("", undefined, preparePage);
    await page.locator(".timeline-column").waitFor();
    for (const condensed of [false, true]) {
      const value = await measureOpening(page, condensed);
      const form = condensed ? "activity folded" : "every item shown";
      const name = `a thread with ${ITEMS} items and ${DIFFS} diffs opens, ${form}`;
      report({ name, value, unit: "ms", limit: "150 ms", ok: value < 150 });
    }

    const { delays, longTasks, commits } = await measureStreaming(page);
    const delay = share(delays, 0.95);
    report({
      name: "from a piece of text to its letters on screen, 95 times in 100, 3 threads streaming",
      value: delay,
      unit: "ms",
      limit: "60 ms and a frame",
      ok: delay < 60 + 1000 / 60,
    });
    const longest = Math.max(0, ...longTasks);
    report({ name: "longest task over 50 ms meanwhile", value: longest, unit: "ms", limit: "none", ok: longest === 0 });
    // The worst commit counts, not the usual one: a single batch that renders two rows fails.
    const rows = Math.max(...commits.map((commit) => commit.changed));
    report({
      name: "rows that one batch renders",
      value: rows,
      unit: "rows",
      comparedWith: "rows are there",
      baseline: commits.at(-1)!.rows,
      limit: "1",
      ok: rows <= 1,
    });

    const table = await measureTable(page);
    const written = `longest task over 50 ms while a table of ${TABLE_ROWS} rows is written`;
    report({ name: written, value: table, unit: "ms", limit: "none", ok: table === 0 });

    const growth = await measureMemory(page);
    const name = `memory after ${TURNS} turns beyond that after 1000`;
    report({ name, value: growth, unit: "MB", limit: "2 MB", ok: growth < 2 });
  } finally {
    await pages.close();
  }
}
