/*
 * Measures the desktop host: request and reply, a flood of events to three windows, and the time
 * until the first window is painted, next to the same browser started directly. The test page
 * times its own requests and checks the order of events, and the results are fetched from it
 * through `window.call`. Messages are measured first, which also leaves the host's data folder
 * already used; one uncounted run does the same for the plain browser. The rounds then alternate,
 * and each run waits for its end before the next one uses the same folder.
 */
import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { Connection } from "../src/host/chromium/connection.ts";
import { findBrowser } from "../src/host/chromium/find-browser.ts";
import { createDesktopHost } from "../src/host/host.ts";
import type { DesktopHost, HostWindow } from "../src/host/types.ts";
import { ensureDisplay } from "../test/support/display.ts";
import type { Report } from "./run.ts";

/**
 * `next` counts every arrival, right or wrong, so `count` reaches the number sent even when the
 * order is off: events 0, 2, 1 give a count of 3 and 2 misplaced. `painted` waits for a second
 * frame, since the first callback runs before its own frame is drawn.
 */
const pageSource = `<!doctype html><html><body><p>ready</p><script>
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(() => resolve(true))));
  const ask = async (count) => {
    const times = [];
    for (let i = 0; i < count; i++) {
      const start = performance.now();
      await hostBridge.request("echo", { text: "x".repeat(200) });
      times.push(performance.now() - start);
    }
    return times;
  };
  let next = 0;
  let misplaced = 0;
  hostBridge.subscribe("event", ({ number }) => { if (number !== next++) misplaced++; });
  const seen = () => ({ count: next, misplaced });
  Object.assign(window, { painted, ask, seen });
</script></body></html>`;

const median = (values: number[]) => values.toSorted((a, b) => a - b)[values.length >> 1]!;

function createHost(folder: string): DesktopHost {
  const options = { appName: "Bench", version: "1.0.0", resourcesDir: folder, pagesDir: folder, exit: () => {} };
  return createDesktopHost({ ...options, userDataDir: join(folder, "data") });
}

async function openWindow(host: DesktopHost): Promise<HostWindow> {
  const window = host.createWindow({ title: "Bench", width: 900, height: 600, background: "#101010", bridge: true });
  await window.load({ html: pageSource });
  return window;
}

/** The same browser by itself, with the fewest switches that give an app window. */
export async function emptyAppWindow(folder: string): Promise<number> {
  const start = performance.now();
  const args = ["--app=data:text/html,<p>ready</p>", "--remote-debugging-pipe", "--no-first-run"];
  if (process.getuid?.() === 0) args.push("--no-sandbox", "--test-type");
  if (!process.env.DISPLAY) args.push("--headless=new");
  // With the pipe switch Chromium reads commands from descriptor 3 and writes to 4, so the
  // connection below reads 4 and writes 3.
  const browser = spawn(findBrowser()!, [...args, `--user-data-dir=${join(folder, "plain")}`], {
    stdio: ["ignore", "ignore", "ignore", "pipe", "pipe"],
  });
  const ended = new Promise((resolve) => browser.once("exit", resolve));
  const connection = new Connection(browser.stdio[4] as Readable, browser.stdio[3] as Writable);
  // Listens before auto-attach is asked for, as the event for a page already open can come at
  // once.
  const page = new Promise<string>((resolve) =>
    connection.listen("", (method, params: { sessionId: string }) => {
      if (method === "Target.attachedToTarget") resolve(params.sessionId);
    }),
  );
  // The first entry that fits decides: pages are let through, all other targets left out.
  const filter = [{ type: "page" }, { exclude: true }];
  await connection.send("Target.setAutoAttach", {
    autoAttach: true,
    waitForDebuggerOnStart: false,
    flatten: true,
    filter,
  });
  const expression = "new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)))";
  // Fails once if the empty document before the page is just being replaced.
  const painted = async () => connection.send("Runtime.evaluate", { expression, awaitPromise: true }, await page);
  await painted().catch(painted);
  const time = performance.now() - start;
  // The browser may go before it replies, so a failure here is ignored; its exit is what is waited
  // for.
  connection.send("Browser.close").catch(() => {});
  await ended;
  return time;
}

async function ownWindow(folder: string): Promise<number> {
  const start = performance.now();
  const host = createHost(folder);
  await host.start();
  const window = await openWindow(host);
  await window.call("painted");
  // Quitting stays out of the time but is waited for, since the next round uses the same data
  // folder.
  const time = performance.now() - start;
  await host.quit();
  return time;
}

async function measureMessages(folder: string, report: Report): Promise<void> {
  const host = createHost(folder);
  await host.start();
  host.serve({ echo: (payload) => payload });
  const windows = [await openWindow(host), await openWindow(host), await openWindow(host)];
  const idle = median((await windows[0]!.call("ask", 2000)) as number[]);
  report({ name: "request and reply", value: idle, unit: "ms", limit: "1 ms", ok: idle < 1 });

  // As an agent's output comes: in small groups, one after the other.
  const text = "x".repeat(470);
  const start = performance.now();
  // Not awaited yet: these 50 requests have to compete with the events, and their times are read
  // at the end.
  const replies = windows[0]!.call("ask", 50) as Promise<number[]>;
  for (let number = 0; number < 5000; number++) {
    for (const window of windows) window.push("event", { number, text });
    // After every tenth event the event loop gets a turn, so that writes and replies can go
    // through; otherwise all 15,000 pushes would run in one go.
    if (number % 10 === 9) await new Promise((resolve) => setImmediate(resolve));
  }
  const seen = async () => Promise.all(windows.map((window) => window.call("seen") as Promise<Record<string, number>>));
  // Pushes aren't awaited, so the windows are asked what has arrived, and the wait ends only when
  // each has counted 5,000.
  while ((await seen()).some(({ count }) => count! < 5000)) await new Promise((resolve) => setTimeout(resolve, 2));
  const time = performance.now() - start;
  report({ name: "5,000 events to three windows", value: time, unit: "ms", limit: "1 s", ok: time < 1000 });
  const misplaced = (await seen()).reduce((sum, window) => sum + window.misplaced!, 0);
  report({ name: "events out of order", value: misplaced, unit: "", limit: "0", ok: misplaced === 0 });
  report({ name: "request and reply meanwhile", value: median(await replies), unit: "ms" });
  await host.quit();
}

export default async function (report: Report): Promise<void> {
  await ensureDisplay();
  const folder = mkdtempSync(join(tmpdir(), "host-bench-"));
  try {
    await measureMessages(folder, report);
    await emptyAppWindow(folder);
    const [own, plain]: [number[], number[]] = [[], []];
    for (let round = 0; round < 5; round++) {
      plain.push(await emptyAppWindow(folder));
      own.push(await ownWindow(folder));
    }
    const [value, baseline] = [median(own), median(plain)];
    report({
      name: "first window painted",
      value,
      unit: "ms",
      comparedWith: "for an empty app window of the same browser",
      baseline,
      limit: "1.5 times",
      ok: value <= 1.5 * baseline,
    });
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
