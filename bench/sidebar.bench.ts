import type { Page } from "playwright-core";
import type { App } from "../src/renderer/app.ts";
import type { FakeBridge } from "../src/renderer/testing/fakeBridge.ts";
import { largeWorld } from "../src/renderer/testing/sampleWorld.ts";
import { buildSamplePages } from "../test/support/samplePage.ts";
import type { Report } from "./run.ts";

const PROJECTS = 200;
const THREADS = 5_000;
const ROUNDS = 9;

// What the sample page and `preparePage` lay open to scripts.
declare const app: App;
declare const bridge: FakeBridge;
declare const painted: () => Promise<void>;
declare const rendered: { row: number; others: number };

const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!;

/** Runs in the page before its own scripts: tells when a frame is drawn, and counts what React renders in the sidebar. */
function preparePage() {
  interface Fiber {
    type: unknown;
    flags: number;
    stateNode: unknown;
    child: Fiber | null;
    sibling: Fiber | null;
  }
  const counts = { row: 0, others: 0 };
  let known = new WeakSet<Fiber>();

  const isRow = (node: unknown) => node instanceof Element && node.matches(".thread-row");
  const drawsRow = (fiber: Fiber): boolean =>
    isRow(fiber.stateNode) || (typeof fiber.type !== "string" && fiber.child !== null && drawsRow(fiber.child));

  function count(first: Fiber | null, place: "page" | "others" | "row", seen: WeakSet<Fiber>) {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      seen.add(fiber);
      const inSidebar = fiber.stateNode instanceof Element && fiber.stateNode.matches(".sidebar");
      const here = inSidebar ? "others" : place === "others" && drawsRow(fiber) ? "row" : place;
      // Flag 1: the component's function has run. Parts that were left alone are the same objects as before.
      if (here !== "page" && typeof fiber.type === "function" && fiber.flags & 1 && !known.has(fiber)) counts[here]++;
      count(fiber.child, here, seen);
    }
  }

  Object.assign(window, {
    rendered: counts,
    // A task begun in a frame's callback runs once that frame is drawn.
    painted: () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve))),
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberUnmount() {},
      onCommitFiberRoot(_: number, root: { current: Fiber }) {
        const seen = new WeakSet<Fiber>();
        count(root.current, "page", seen);
        known = seen;
      },
    },
  });
}

/** From the core's answer with the lists until their rows are drawn, in a window that showed none. */
function measureArrival(page: Page): Promise<number> {
  const { workspaces, projects, threads } = largeWorld(PROJECTS, THREADS);
  return page.evaluate(
    async (texts) => {
      let arrival = 0;
      const answer = (text: string) => {
        arrival = performance.now();
        return JSON.parse(text);
      };
      bridge.answer({
        workspaces: { list: () => answer(texts.workspaces) },
        projects: { list: () => answer(texts.projects) },
        threads: { list: () => answer(texts.threads) },
      });
      void app.load.refresh();
      while (!document.querySelector(".thread-row")) await painted();
      return performance.now() - arrival;
    },
    {
      workspaces: JSON.stringify(workspaces),
      projects: JSON.stringify(projects),
      threads: JSON.stringify(threads),
    },
  );
}

/** From a press on a thread until its row is drawn as the open one. */
function measurePress(page: Page, round: number): Promise<number> {
  return page.evaluate(async (index) => {
    const row = document.querySelectorAll(".thread-row:not(.is-active)")[index % 12]!;
    const start = performance.now();
    row.querySelector("button")!.click();
    while (!row.matches(".is-active")) await painted();
    await painted();
    return performance.now() - start;
  }, round);
}

/** What React renders when one thread in view starts or ends a run. */
function countRenders(page: Page): Promise<{ row: number; others: number }> {
  return page.evaluate(async () => {
    const { projectId, threadId } = app.stores.selection.get();
    const other = app.stores.catalog
      .get()
      .threads.find((thread) => thread.projectId === projectId && thread.id !== threadId && !thread.archivedAt)!;
    await painted();
    Object.assign(rendered, { row: 0, others: 0 });
    app.load.takeRunState(other.id, "running");
    await painted();
    return { ...rendered };
  });
}

export default async function measure(report: Report): Promise<void> {
  const pages = await buildSamplePages();
  try {
    const arrivals: number[] = [];
    const presses: number[] = [];
    let renders = { row: 0, others: 0 };
    for (let round = 0; round < ROUNDS; round++) {
      const page = await pages.open("state=empty", { width: 1520, height: 980 }, preparePage);
      await page.getByText("Add a project to start.").waitFor();
      arrivals.push(await measureArrival(page));
      presses.push(await measurePress(page, round));
      renders = await countRenders(page);
      await page.close();
    }
    const lists = `${PROJECTS} projects with ${THREADS} threads`;
    const [arrival, press] = [median(arrivals), median(presses)];
    report({ name: `draw ${lists}`, value: arrival, unit: "ms", limit: "300 ms", ok: arrival < 300 });
    report({ name: "press a thread, see it open", value: press, unit: "ms", limit: "50 ms", ok: press < 50 });
    report({
      name: "components rendered by an event, outside its row",
      value: renders.others,
      unit: "",
      comparedWith: "inside",
      baseline: renders.row,
      limit: "0",
      ok: renders.others === 0 && renders.row > 0,
    });
  } finally {
    await pages.close();
  }
}
