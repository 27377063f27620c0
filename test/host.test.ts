/*
 * Exercises the desktop host from start to end against real windows and local HTTP servers. The
 * helpers build on each other: one starts a host on a fresh data folder, one opens a window and
 * attaches Playwright to the same page, one puts a view into that page. A test thus holds both
 * sides, the host's window object and the page as a user would meet it. Started hosts, servers and
 * most connections are noted in one shared list, which is emptied backwards after each test. The
 * pages and data folders share one temporary folder that lasts for the whole run.
 */
import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from "vitest";
import { ownOrigin } from "../src/host/chromium/pages.ts";
import { createDesktopHost } from "../src/host/host.ts";
import type { EmbeddedView } from "../src/host/page/api.ts";
import type { DesktopHost, HostWindow, WindowOptions } from "../src/host/types.ts";
import { ensureDisplay } from "./support/display.ts";
import { connectToWindows, findWindow, until } from "./support/windows.ts";

const folder = mkdtempSync(join(tmpdir(), "host-test-"));
const pagesDir = join(folder, "pages");
/**
 * The bridge is on by default because the page's main.js calls hostBridge as soon as it runs.
 */
const options: WindowOptions = { title: "Test", width: 900, height: 600, background: "#102030", bridge: true };
/**
 * Works as a stack: whatever is opened later is closed earlier, so a browser connection goes
 * before the host it belongs to.
 */
const cleanups: (() => Promise<unknown>)[] = [];

beforeAll(async () => {
  await ensureDisplay();
  mkdirSync(pagesDir);
  // The document's own title, Source, differs from the window title Test, so a test can tell which
  // of the two is shown.
  writeFileSync(
    join(pagesDir, "index.html"),
    `<!doctype html><html><head><title>Source</title><script type="module" src="./main.js"></script></head>
      <body><p>the page</p><div id="view" style="height:300px"></div></body></html>`,
  );
  // Keeps every line pushed to "log" in the global seen, in order of arrival, where tests read it
  // back.
  writeFileSync(join(pagesDir, "main.js"), "window.seen = []; hostBridge.subscribe('log', (line) => seen.push(line));");
});

afterEach(async () => {
  // splice(0) takes the whole list away before the first cleanup runs, so the next test begins
  // with an empty one even if a cleanup throws.
  for (const cleanup of cleanups.splice(0).reverse()) await cleanup();
});

afterAll(() => rmSync(folder, { recursive: true, force: true }));

let dataDirs = 0;
/**
 * The counter rises before it is used, so the first folder is data-1. Hosts must not share a
 * folder by accident: a second start on one that is in use returns false and activates the first
 * host instead.
 */
const newDataDir = () => join(folder, `data-${++dataDirs}`);

/**
 * Pass a folder only to start again on the data of an earlier host. A failed start ends the test
 * here, before any cleanup is noted.
 */
async function startHost(userDataDir = newDataDir()): Promise<DesktopHost> {
  const host = createDesktopHost({
    appName: "HostTest",
    version: "1.0.0",
    resourcesDir: folder,
    pagesDir,
    userDataDir,
    debuggingPort: true,
    // The host's exit and log functions do nothing here, so that neither reaches the test runner's
    // own process.
    exit: () => {},
    log: () => {},
  });
  expect(await host.start()).toBe(true);
  // Runs also for hosts that a test has already quit itself, so quit has to bear being called
  // again.
  cleanups.push(() => host.quit());
  return host;
}

/** A window with the page above, and the same window as a test's hand and eye. */
async function openPage(host: DesktopHost, more: Partial<WindowOptions> = {}) {
  const window = host.createWindow({ ...options, ...more });
  await window.load({ file: "index.html" });
  const browser = await connectToWindows(host.userDataDir);
  cleanups.push(() => browser.close());
  return { window, browser, page: await findWindow(browser, "/index.html") };
}

/**
 * Port 0 lets the system pick a free port, which is known only once the server listens; hence the
 * wait before the address is read. The result has no trailing slash, so callers append a path or
 * replace the host name in it.
 */
async function serveSite(answer: (request: IncomingMessage, response: ServerResponse) => void): Promise<string> {
  const server: Server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  cleanups.push(() => {
    // server.close waits for open connections to end. A site that never answers would keep it
    // waiting, so the connections are cut first.
    server.closeAllConnections();
    return new Promise((resolve) => server.close(resolve));
  });
  return `http://localhost:${(server.address() as AddressInfo).port}`;
}

/** Puts a view into the page and keeps its events. */
function embed(page: Page, url: string): Promise<void> {
  // The function runs inside the page and can't see variables of the test, so the address travels
  // as an argument. The listener is added before load, or early events would be missed. Each call
  // replaces the global view and events, and it returns without waiting for the site to load.
  return page.evaluate((address) => {
    const view = window.hostBridge!.embedView!(document.querySelector<HTMLElement>("#view")!);
    const events: unknown[] = [];
    view.onEvent((event) => events.push(event));
    Object.assign(window, { view, events });
    view.load(address);
  }, url);
}

const viewEvents = (page: Page) =>
  page.evaluate(() => (window as unknown as { events: { type: string; url: string; canGoBack: boolean }[] }).events);

/**
 * The action's name doubles as the name of the view's method, so "back" calls view.back().
 */
function askView(page: Page, action: "back" | "forward" | "reload"): Promise<void> {
  return page.evaluate((name) => (window as unknown as { view: EmbeddedView }).view[name](), action);
}

describe("messages", () => {
  test("pushes and answers arrive in the order in which they came about", async () => {
    const host = await startHost();
    host.serve({
      install(_payload, sender) {
        // All 500 pushes are made before the handler returns its answer, so an answer that
        // overtook any of them would show up as a shorter list.
        for (let line = 0; line < 500; line++) sender.push("log", line);
        return "done";
      },
    });
    const { page } = await openPage(host);
    const lines = await page.evaluate(async () => {
      const answer = await window.hostBridge!.request("install");
      // Copies seen at the moment the answer is there, without a further wait. The expected list
      // has 501 entries: 0 to 499, then "done".
      return [...(window as unknown as { seen: unknown[] }).seen, answer];
    });
    expect(lines).toEqual([...Array(500).keys(), "done"]);
  });

  test("what is pushed while the page still loads isn't lost", async () => {
    const host = await startHost();
    const window = host.createWindow(options);
    // Nothing has been loaded yet, so no page could have subscribed. The line has to be held until
    // main.js does so, and must still come before the one pushed during loading.
    window.push("log", "before the window");
    const loading = window.load({ file: "index.html" });
    window.push("log", "while it loads");
    await loading;
    const page = await findWindow(await connectToWindows(host.userDataDir), "/index.html");
    expect(await page.evaluate("seen")).toEqual(["before the window", "while it loads"]);
  });

  test("failures come with their message, and large requests whole", async () => {
    const host = await startHost();
    const { page } = await openPage(host);
    // Requests from before the core is ready wait for it.
    const size = page.evaluate(() => window.hostBridge!.request("size", { clip: "x".repeat(35_000_000) }));
    // The handlers are registered only now, while the size request is already under way. Awaiting
    // its answer before this point would wait forever.
    host.serve({
      size: (payload) => (payload as { clip: string }).clip.length,
      fail: () => {
        throw new Error("Project not found");
      },
    });
    expect(await size).toBe(35_000_000);
    await expect(page.evaluate(() => window.hostBridge!.request("fail"))).rejects.toThrow("Project not found");
    // Every plain object inherits a toString, so a handler looked up without care would be found
    // here. Only names that were really served may answer.
    await expect(page.evaluate(() => window.hostBridge!.request("toString"))).rejects.toThrow("Nothing answers");
  });
});

describe("what a window shows", () => {
  test("its page can't be replaced, but reloaded", async () => {
    const host = await startHost();
    const { window, page } = await openPage(host);
    const site = await serveSite((_request, response) => response.end("foreign"));
    // Three attempts to go to another address and one to go back in history. The evaluate call may
    // fail when a navigation takes its script context away, which is why its error is dropped.
    for (const address of [site, "file:///etc/hostname", "about:blank", "back"]) {
      await page.evaluate((url) => (url === "back" ? history.back() : location.assign(url)), address).catch(() => {});
      // Gives a navigation time to begin. Without the pause the next check could pass on a page
      // that is just about to be left.
      await new Promise((resolve) => setTimeout(resolve, 300));
      await until(() => page.evaluate("document.body.innerText.trim() === 'the page'").catch(() => false), address);
    }
    await page.reload();
    // The window's title wins over the document's Source, also after a reload.
    expect(await page.title()).toBe("Test");
    window.setTitle("A <new> title");
    await until(async () => (await page.title()) === "A <new> title", "the new title");
    // A title set later has to outlast a reload too, and its angle brackets must arrive as plain
    // text.
    await page.reload();
    expect(await page.title()).toBe("A <new> title");
  });

  test("however many windows open and close in a row, each gets its page", async () => {
    const host = await startHost();
    const { page } = await openPage(host);
    const session = await page.context().newCDPSession(page);
    const contexts = new Set<number>();
    // The listener comes before Runtime.enable because enabling also reports the contexts that
    // exist already. The set therefore begins with the page's own and grows with each one created
    // later.
    session.on("Runtime.executionContextCreated", ({ context }) => contexts.add(context.id));
    await session.send("Runtime.enable");
    // Twelve rounds against a limit of fewer than six: if each opened window left even one script
    // context in the first window, the set would end at twelve or more.
    for (let round = 0; round < 12; round++) {
      const window = host.createWindow(options);
      await window.load({ file: "index.html" });
      window.close();
    }
    // The window that opened them all has kept nothing of each.
    expect(contexts.size).toBeLessThan(6);
  });

  test("its workers get the page's files too", async () => {
    writeFileSync(join(pagesDir, "part.js"), "export const part = 'imported';");
    // The worker imports a second file by a relative path, so both the worker's script and what it
    // imports have to be served to it.
    writeFileSync(join(pagesDir, "worker.js"), "import { part } from './part.js'; postMessage(part);");
    const { page } = await openPage(await startHost());
    const answer = page.evaluate(
      () =>
        new Promise((resolve) => {
          new Worker("/worker.js", { type: "module" }).onmessage = ({ data }) => resolve(data);
        }),
    );
    expect(await answer).toBe("imported");
  });

  test("the latest load wins, and a page that can't be had says why", async () => {
    const host = await startHost();
    const window = host.createWindow(options);
    // The three loads start without waiting for each other. Promise.all then demands that the two
    // overtaken ones resolve as well, rather than hang or fail.
    const loads = ["one", "two", "three"].map((text) => window.load({ html: `<p id="${text}">${text}</p>` }));
    await Promise.all(loads);
    const page = await findWindow(await connectToWindows(host.userDataDir), "/generated");
    expect(await page.innerText("body")).toBe("three");
    await expect(window.load({ devServerUrl: "http://localhost:9" })).rejects.toThrow("ERR_");
    await expect(window.load({ devServerUrl: "http://localhost:19848" })).rejects.toThrow("ERR_CONNECTION_REFUSED");
    const devServerUrl = await serveSite((_request, response) => {
      response.setHeader("Content-Type", "text/html");
      response.end("<script>window.kind = () => typeof hostBridge</script>");
    });
    await window.load({ devServerUrl, query: { a: "1" } });
    // typeof gives "object" only if the bridge is there, so pages from a development server get it
    // just as the host's own files do.
    expect(await window.call("kind")).toBe("object");
    await window.load({ html: "<script>window.add = async (a, b) => a + b</script>" });
    // The line separator and both kinds of quotes would break an argument pasted carelessly into
    // script source. The number 1 joined to that text gives a string that starts with "1"; the
    // function is async, so call has to wait for its result.
    expect(await window.call("add", 1, "\u2028'\"")).toBe("1\u2028'\"");
    await expect(window.call("nothing")).rejects.toThrow("no function nothing");
    // This server takes the request and never answers, so only closing the window can settle the
    // load, and it must resolve rather than reject.
    const slowSite = await serveSite(() => {});
    const loading = window.load({ devServerUrl: slowSite });
    setTimeout(() => window.close(), 100);
    // Who closes a window doesn't miss its page.
    await loading;
  });

  test("blank windows of known names are written by their opener; other addresses go to the browser", async () => {
    const host = await startHost();
    const bin = join(folder, "bin");
    const opened = join(folder, "opened");
    mkdirSync(bin);
    // Stands in for the system's opener: it appends its first argument to a file, one address per
    // line, so the test can read what would have gone to the browser.
    writeFileSync(join(bin, "xdg-open"), `#!/bin/sh\necho "$1" >> '${opened}'\n`, { mode: 0o755 });
    const path = process.env.PATH;
    // The folder goes in front of the old PATH, so this xdg-open is found before an installed one
    // while other programs stay reachable. The old value comes back in a cleanup, which also runs
    // when an expectation fails.
    process.env.PATH = `${bin}:${path}`;
    cleanups.push(async () => {
      process.env.PATH = path;
    });
    const { window: opener, browser, page } = await openPage(host, { childWindows: /^viewer-/ });
    // Three cases in one go: a blank window whose name matches the pattern is granted, a matching
    // name with a real address is refused and sent to the browser, and a blank window named
    // "other" is just refused.
    const refused = await page.evaluate(() => {
      const child = window.open("", "viewer-1", "popup,width=420,height=310")!;
      child.document.write("<title>Written</title><p>by the opener</p>");
      child.document.close();
      return [window.open("https://example.com/a", "viewer-2"), window.open("", "other")];
    });
    expect(refused).toEqual([null, null]);
    const child = await findWindow(browser, "Written");
    expect(await child.innerText("p")).toBe("by the opener");
    // Two typeof results joined into one string: the child window has neither the bridge nor the
    // function beneath it.
    expect(await child.evaluate("typeof hostBridge + typeof __hostMessages")).toBe("undefinedundefined");
    await page.evaluate(() => {
      document.body.insertAdjacentHTML("beforeend", '<a href="https://example.com/b" target="_blank">link</a>');
      document.querySelector("a")!.click();
    });
    // Each address ends with a newline, so two complete lines split into three parts, the last one
    // empty.
    await until(() => readFileSync(opened, "utf8").split("\n").length === 3, "both addresses");
    expect(readFileSync(opened, "utf8")).toBe("https://example.com/a\nhttps://example.com/b\n");
    // Listens before the opener is closed, since the child may go at once.
    const closed = new Promise((resolve) => child.once("close", resolve));
    opener.close();
    await closed;
  });
});

test("a window goes whenever it is closed, also while its page appears", async () => {
  const host = await startHost();
  await openPage(host);
  // Starts are 150 ms apart, the last at 1650 ms, and each window is closed between 40 and 128 ms
  // after its load began. The spread makes closings fall into different moments of a window's
  // appearance.
  const closings = Array.from({ length: 12 }, async (_, index) => {
    await new Promise((resolve) => setTimeout(resolve, index * 150));
    const window = host.createWindow(options);
    window.load({ file: "index.html" });
    await new Promise((resolve) => setTimeout(resolve, 40 + index * 8));
    window.close();
    await new Promise<void>((resolve) => window.onClosed(resolve));
  });
  await Promise.all(closings);
  // The one that remains is the window from openPage, which nobody closed.
  expect(host.windows()).toHaveLength(1);
});

describe("embedded views", () => {
  test("show sites that forbid framing, with history and cookies", async () => {
    const host = await startHost();
    const site = await serveSite((request, response) => {
      // Either of these two headers alone makes a browser refuse to show the page in a frame, so
      // the host has to overcome both.
      response.setHeader("X-Frame-Options", "DENY");
      response.setHeader("Content-Security-Policy", "default-src * 'unsafe-inline'; frame-ancestors 'none'");
      response.setHeader("Set-Cookie", "session=42");
      // With no-store, going back asks the server again. The text then shows the cookie of now:
      // /one says "no cookie" at first and "session=42" on return.
      response.setHeader("Cache-Control", "no-store");
      response.setHeader("Content-Type", "text/html");
      response.end(`<p id="text">${request.url} ${request.headers.cookie ?? "no cookie"}</p>`);
    });
    const { page } = await openPage(host, { views: (url) => url.startsWith("http://localhost:") });
    const frame = page.frameLocator("iframe").locator("#text");
    const text = (wanted: string) => until(async () => (await frame.innerText()) === wanted, wanted);
    await embed(page, `${site.replace("localhost", "127.0.0.1")}/one`);
    await text("/one no cookie");
    await page.evaluate((url) => (window as unknown as { view: EmbeddedView }).view.load(url), `${site}/two`);
    await text("/two session=42");
    // Going back before the view reports canGoBack could come too early for the history.
    await until(
      async () => (await viewEvents(page)).some(({ url, canGoBack }) => url.endsWith("/two") && canGoBack),
      "",
    );
    await askView(page, "back");
    await text("/one session=42");
    await askView(page, "forward");
    await text("/two session=42");
    const navigated = (await viewEvents(page)).filter(({ type }) => type === "navigated");
    // Four navigations: first load, second load, back, forward. canGoBack is false whenever /one
    // is shown, as nothing lies before it.
    expect(navigated.map(({ url, canGoBack }) => [url.replace(site, ""), canGoBack])).toEqual([
      ["/one", false],
      ["/two", true],
      ["/one", false],
      ["/two", true],
    ]);
  });

  test("can't reach the bridge, the page around them or our own address", async () => {
    const host = await startHost();
    const calls: unknown[] = [];
    host.serve({ secret: (payload) => calls.push(payload) });
    const findings: string[] = [];
    const site = await serveSite((request, response) => {
      if (request.method === "POST") request.on("data", (text) => findings.push(String(text)));
      response.setHeader("Content-Type", "text/html");
      // The script tries each way out and posts the outcomes to its own server, since the view has
      // no other channel to the test. An attempt yields its result as text or the name of the
      // error it threw.
      response.end(`<script>
        const attempt = (run) => { try { return String(run()); } catch (error) { return error.name; } };
        const found = [
          attempt(() => typeof hostBridge), attempt(() => typeof __hostMessages),
          attempt(() => parent.hostBridge), attempt(() => parent.__hostMessages('[1,"secret","frame"]')),
          attempt(() => { top.location = "about:blank"; }), attempt(() => open("about:blank", "viewer-1")),
        ];
        fetch("/", { method: "POST", body: JSON.stringify(found) });
        document.write('<iframe src="${ownOrigin}/index.html"></iframe>');
      </script>`);
    });
    const { page } = await openPage(host, { views: () => true, childWindows: /^viewer-/ });
    await embed(page, site);
    await until(() => findings.length > 0, "the findings");
    // In the order of the attempts: two names that don't exist in the frame, three refusals across
    // origins, and "null" from open, although the page around it may open a window of that very
    // name.
    expect(JSON.parse(findings[0]!)).toEqual([
      "undefined",
      "undefined",
      "SecurityError",
      "SecurityError",
      "SecurityError",
      "null",
    ]);
    // The page, the view in it and the frame that the view wrote make three; the innermost is
    // last.
    await until(() => page.frames().length === 3, "the frame in the frame");
    await new Promise((resolve) => setTimeout(resolve, 200));
    expect(await page.frames()[2]!.evaluate("typeof hostBridge + document.body.innerText")).not.toContain("the page");
    // The core itself refuses calls from any script context but the page's own.
    const session = await page.context().newCDPSession(page);
    const { frameTree } = await session.send("Page.getFrameTree");
    // An isolated world shares the page's document but has its own script globals, which makes it
    // a context other than the page's within the very same frame.
    const { executionContextId } = await session.send("Page.createIsolatedWorld", { frameId: frameTree.frame.id });
    const called = await session.send("Runtime.evaluate", {
      expression: `__hostMessages('[1,"secret","other context"]'); "called"`,
      contextId: executionContextId,
    });
    // Shows only that the call didn't throw. Whether it was refused can be seen from calls alone.
    expect(called.result.value).toBe("called");
    // This regular request is sent after the others, so when it is answered, a call that had
    // slipped through would stand before "page" in the list.
    await page.evaluate(() => window.hostBridge!.request("secret", "page"));
    expect(calls).toEqual(["page"]);
  });

  test("reach this machine's servers and the page's permissions only where they may", async () => {
    const asked: string[] = [];
    // Notes the path of each request that arrives. The site puts its own host name into that path,
    // so the list tells who got through.
    const victim = await serveSite((request, response) => response.end(String(asked.push(request.url!))));
    const findings: string[] = [];
    const site = await serveSite((request, response) => {
      if (request.method === "POST") request.on("data", (text) => findings.push(String(text)));
      // The host answers in the site's place then, and for the browser the page comes from the internet.
      response.setHeader("X-Frame-Options", "DENY");
      response.setHeader("Content-Type", "text/html");
      // A no-cors response can't be read, but it isn't 0, while a blocked fetch is caught and
      // becomes 0. The first finding is therefore true exactly when the request succeeded; the
      // three permission states follow.
      response.end(`<script>(async () => {
        const found = [await fetch("${victim}" + "/" + location.hostname, { mode: "no-cors" }).catch(() => 0) !== 0];
        for (const name of ["microphone", "notifications", "clipboard-read"]) {
          found.push((await navigator.permissions.query({ name })).state);
        }
        fetch("/", { method: "POST", body: found.join() });
      })()</script>`);
    });
    const { page } = await openPage(await startHost(), { views: () => true });
    // Both names lead to the same server, but only the plain localhost counts as local: the first
    // round expects "true,denied,denied,denied", the second "false,denied,denied,denied".
    for (const address of [site, site.replace("localhost", "elsewhere.localhost")]) {
      await embed(page, address);
      await until(() => findings.length > 0, `the findings at ${address}`);
      const isLocal = address === site;
      expect(findings.splice(0)).toEqual([`${isLocal},denied,denied,denied`]);
    }
    // The blocked request didn't merely fail in the script, it never reached the server.
    expect(asked).toEqual(["/localhost"]);
    const own = "navigator.permissions.query({ name: 'microphone' }).then(({ state }) => state)";
    expect(await page.evaluate(own)).toBe("granted");
  });

  test("that never stop working leave the window alone", async () => {
    const host = await startHost();
    const site = await serveSite((_request, response) => {
      response.setHeader("Content-Type", "text/html");
      response.end("<script>for (;;);</script>");
    });
    const { page } = await openPage(host, { views: () => true });
    await embed(page, site);
    // Lets the endless loop begin before the page is asked for anything.
    await new Promise((resolve) => setTimeout(resolve, 500));
    const answered = page.evaluate("1 + 1");
    // If the view held up the page's own scripts, the sum wouldn't come and the race would give
    // undefined after five seconds.
    expect(await Promise.race([answered, new Promise((resolve) => setTimeout(resolve, 5000))])).toBe(2);
  });

  test("start only at addresses that the window allows", async () => {
    const host = await startHost();
    const asked: string[] = [];
    const site = await serveSite((request, response) => response.end(asked.push(request.url!)));
    const { page } = await openPage(host, { views: (url) => !url.endsWith("/forbidden") });
    await embed(page, `${site}/forbidden`);
    await until(async () => (await viewEvents(page)).some(({ type }) => type === "failed"), "the failure");
    // A refused address must fail before anything is sent, so the server has seen no request.
    expect(asked).toEqual([]);
  });
});

test("without a dialog of the system, folders are picked in a window of the host", async () => {
  const host = await startHost();
  const { browser } = await openPage(host);
  mkdirSync(join(folder, "projects", "atlas"), { recursive: true });
  const path = process.env.PATH;
  // This folder holds no programs, so no system dialog can be found. The old PATH returns only
  // once the host's own dialog is there, because the search takes place in between.
  process.env.PATH = folder;
  const picked = host.pickFolder("Choose a folder");
  const dialog = await findWindow(browser, "Choose a folder");
  process.env.PATH = path;
  // The dialog doesn't count among the host's windows.
  expect(host.windows()).toHaveLength(1);
  await dialog.getByLabel("Folder").fill(join(folder, "nothing"));
  await dialog.keyboard.press("Enter");
  await dialog.getByText("There is no such folder").waitFor();
  await dialog.getByLabel("Folder").fill(join(folder, "projects"));
  await dialog.keyboard.press("Enter");
  await dialog.getByRole("button", { name: "atlas" }).click();
  // The button moves the dialog into the folder. Choosing before the field shows atlas could pick
  // the parent.
  await until(async () => (await dialog.getByLabel("Folder").inputValue()).endsWith("atlas"), "the folder");
  await dialog.getByRole("button", { name: "Choose this folder" }).click();
  expect(await picked).toBe(join(folder, "projects", "atlas"));
});

describe("starting and ending", () => {
  test("a second start activates the first, and local storage survives", async () => {
    const dataDir = newDataDir();
    const first = await startHost(dataDir);
    const { page } = await openPage(first);
    await page.evaluate(() => localStorage.setItem("draft", "text"));
    let activated = 0;
    first.onActivate(() => activated++);
    // Another app name and version, but the same data folder: it is the folder that decides
    // whether a host is already running.
    const second = createDesktopHost({ appName: "X", version: "1", resourcesDir: "", pagesDir, userDataDir: dataDir });
    expect(await second.start()).toBe(false);
    await until(() => activated === 1, "the activation");
    // The next start waits for an ending core.
    const ended = first.quit();
    const { page: pageAfter } = await openPage(await startHost(dataDir));
    expect(await pageAfter.evaluate(() => localStorage.getItem("draft"))).toBe("text");
    await ended;
  });

  test("the hook runs once however often somebody quits; windows end with it", async () => {
    const host = await startHost();
    const { window } = await openPage(host);
    let hooks = 0;
    let allClosed = 0;
    host.onBeforeQuit(async () => void hooks++);
    host.onAllWindowsClosed(() => allClosed++);
    await Promise.all([host.quit(), host.quit()]);
    // One run of the hook for two calls, no report that all windows were closed, since quitting is
    // not the same as closing the last window, and the window gone.
    expect([hooks, allClosed, window.closed]).toEqual([1, 0, true]);
  });

  test("a killed core leaves nothing behind that stops the next", async () => {
    const dataDir = newDataDir();
    // The host runs in a process of its own because SIGKILL would otherwise take the test runner
    // with it. Paths and options enter the source through JSON.stringify, which quotes them
    // properly.
    const script = `
      import { createDesktopHost } from ${JSON.stringify(join(import.meta.dirname, "../src/host/host.ts"))};
      const folders = ${JSON.stringify({ resourcesDir: folder, pagesDir, userDataDir: dataDir })};
      const host = createDesktopHost({ appName: "HostTest", version: "1.0.0", ...folders });
      await host.start();
      await host.createWindow(${JSON.stringify(options)}).load({ file: "index.html" });
      console.log("loaded");`;
    const core = spawn(process.execPath, ["--input-type=module", "--eval", script], { stdio: ["ignore", "pipe", 2] });
    // The script's only line of output says that the page is loaded, so the kill hits a host in
    // full work.
    await new Promise((resolve) => core.stdout!.once("data", resolve));
    core.kill("SIGKILL");
    const profile = join(dataDir, "browser");
    // The lock is there as long as the browser runs. Its disappearance shows that the browser
    // ended by itself after its host was killed.
    await until(() => !readdirSync(profile).includes("SingletonLock"), "the end of its browser");
    // What a browser leaves that was killed too, on a machine that has another name by now.
    symlinkSync("elsewhere-1234", join(profile, "SingletonLock"));
    const { page } = await openPage(await startHost(dataDir));
    expect(await page.innerText("p")).toBe("the page");
  });

  test("without a browser it says what to install and ends", async () => {
    const told = vi.spyOn(console, "error").mockReturnValue();
    const exit = vi.fn();
    const folders = { resourcesDir: folder, pagesDir, userDataDir: newDataDir() };
    // exit is replaced, or the host could end the test run when it finds no browser.
    const host = createDesktopHost({ appName: "My App", version: "1", ...folders, browser: "/no/browser", exit });
    expect(await host.start()).toBe(false);
    expect(exit).toHaveBeenCalledWith(1);
    // The variable's name comes from the app name, in capitals and with an underscore for the
    // space: "My App" gives MY_APP_BROWSER. The s flag lets the pattern span several lines.
    expect(told.mock.lastCall![0]).toMatch(/Install .*MY_APP_BROWSER/s);
    told.mockRestore();
  });

  test("after the last window a new one opens again, also when the browser died", async () => {
    const host = await startHost();
    const { window, browser } = await openPage(host);
    const allClosed = new Promise<void>((resolve) => host.onAllWindowsClosed(resolve));
    window.close();
    await allClosed;
    await browser.close();
    const { browser: next } = await openPage(host);
    // After the crash the host reports an activation, and the listener answers it with a new
    // window, as an app would. It has to be in place before the crash.
    const reopened = new Promise<HostWindow>((resolve) => host.onActivate(() => resolve(host.createWindow(options))));
    await crash(next);
    await (await reopened).load({ file: "index.html" });
    // Only the reopened window counts; the one lost in the crash must not linger in the list.
    expect(host.windows()).toHaveLength(1);
  });
});

/**
 * The browser dies before it can answer the command, so the error of the broken connection is
 * expected and dropped.
 */
async function crash(browser: Browser): Promise<void> {
  const session = await browser.newBrowserCDPSession();
  await session.send("Browser.crash").catch(() => {});
}
