/*
 * Runs the whole application and checks what happens around its windows: git and preview windows,
 * the splash, quitting, a browser crash, second starts and failed ones. Each test gets a running
 * application from `start`, which also sees to its end, and reads the outcome from windows,
 * repositories, the log or exit codes. `startAgain` is for starts that should end by themselves,
 * so it waits for the process and gives back what it printed. The data folder stays between `quit`
 * and `reopen`, on which the tests of a cut-off answer and a taken port rest.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join, resolve } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { type RunningApplication, startApplication } from "./support/application.ts";
import type { ModelScript } from "./support/modelServer.ts";
import { git, makeRepository, temporaryFolder, writeFiles } from "./support/repositories.ts";
import { connectToWindows, findWindow, until } from "./support/windows.ts";

async function start(script?: ModelScript): Promise<RunningApplication> {
  const app = await startApplication({ script });
  onTestFinished(() => app.close());
  return app;
}

/** Runs the start script's last step once more and answers what the user reads. */
async function startAgain(env: NodeJS.ProcessEnv): Promise<{ code: number; output: string }> {
  const core = spawn(process.execPath, [resolve("src/main/main.ts")], { env, stdio: ["ignore", "pipe", "pipe"] });
  let output = "";
  for (const stream of [core.stdout, core.stderr]) stream.on("data", (text) => (output += text));
  // Unlike "exit", "close" waits until both streams have ended, so the output is complete.
  const [code] = await once(core, "close");
  return { code, output };
}

test("the git window commits in a real repository, and stays with the project that it shows", async () => {
  const app = await start();
  const [atlas, other] = [makeRepository({ "a.txt": "one\n" }), makeRepository({ "b.txt": "one\n" })];
  // A name like <b>.txt would vanish from the page if it were taken for markup.
  writeFiles(atlas, { "a.txt": "two\n", "<b>.txt": "new\n" });
  writeFiles(other, { "b.txt": "two\n" });
  const projects = await Promise.all(
    [atlas, other, temporaryFolder()].map((path, index) =>
      app.api.projects.create({ name: ["Atlas", "Other", "Plain"][index]!, path }),
    ),
  );
  const open = (index: number) =>
    app.api.git.openPopout({ projectId: projects[index]!.id, projectName: projects[index]!.name });
  await open(0);
  const window = await findWindow(app.browser, "Git — Atlas");
  await window.getByText("main | Ahead 0 Behind 0 | 0 staged, 1 unstaged, 1 untracked").waitFor();
  await window.getByText("+two").waitFor();

  await window.getByRole("button", { name: "Stage <b>.txt" }).click();
  const message = window.getByLabel("Commit message");
  await message.fill("Add a file");
  // However often the keys are pressed, what the user left out stays out.
  for (let press = 0; press < 3; press++) await message.press("Control+Enter");
  await window.getByText("Commit created.").waitFor();
  expect(git(atlas, "log", "--format=%s", "--name-only", "-1").split("\n")).toEqual(["Add a file", "", "<b>.txt"]);
  // git writes a staged change as "M  a.txt", with two blanks. One blank is what " M a.txt" leaves
  // once its leading blank is cut off, so the change is still unstaged.
  expect(git(atlas, "status", "--short")).toBe("M a.txt");
  expect(await message.inputValue()).toBe("");

  const branch = window.getByLabel("Branch");
  expect(await branch.inputValue()).toBe("main");
  await branch.fill("topic");
  await window.getByRole("button", { name: "Switch/Create" }).click();
  await window.getByText("topic | Ahead 0").waitFor();
  await branch.fill("main");
  await branch.press("Enter");
  await window.getByText("main | Ahead 0").waitFor();

  // The same `window` is asked from here on: opening the git window for another project turns the
  // open one to it.
  await open(1);
  await window.getByText("Vantorel - Git (Other)").waitFor();
  await window.getByRole("button", { name: "Stage b.txt" }).waitFor();
  expect(await window.title()).toBe("Git — Other");
  await open(2);
  for (const text of ["Plain is not a git repository.", "Working tree clean.", "Project is not a git repository."]) {
    await window.getByText(text, { exact: true }).waitFor();
  }
});

test("a preview is shown with its history, and its page can't reach the core", async () => {
  const app = await start();
  const server = createServer((request, response) => {
    response.setHeader("content-type", "text/html");
    // The page reports whether it sees any of the bridge's names. Reading a property of a parent
    // from another origin throws, which gives "refused".
    response.end(`<title>Site</title><h1>${request.url}</h1><a href="/two">next</a><script>
      const above = () => { try { return typeof parent.hostBridge } catch { return "refused" } };
      document.body.append([typeof hostBridge, typeof desktopAPI, typeof __hostMessages, above()].join(" "))</script>`);
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const address = `http://localhost:${(server.address() as AddressInfo).port}`;

  await app.api.preview.openPopout({ url: `${address}/one`, projectId: "a", projectName: "Atlas" });
  const window = await findWindow(app.browser, "Project Preview — Atlas");
  const site = window.frameLocator("iframe");
  expect(await site.locator("body").innerText()).toContain("undefined undefined undefined refused");
  await site.getByText("next").click();
  const field = window.getByLabel("Address");
  await until(async () => (await field.inputValue()) === `${address}/two`, "the new address");
  await window.getByRole("button", { name: "Back" }).click();
  await site.getByText("/one").waitFor();
  // An address that isn't for the web is not followed, and the field returns to the page that is
  // shown.
  await field.fill("file:///etc/hostname");
  await field.press("Enter");
  expect(await field.inputValue()).toBe(`${address}/one`);

  await app.api.preview.navigate({ url: `${address}/three`, projectId: "a", projectName: "Atlas" });
  await site.getByText("/three").waitFor();
  expect(await window.getByRole("button", { name: "Back" }).isEnabled()).toBe(true);
});

test("a splash covers a slow start, and lets clicks through as soon as there is something to use", async () => {
  const { page } = await start();
  const session = await page.context().newCDPSession(page);
  // Only scripts named index-* are paused. The document and its splash load at once, and each
  // paused request goes on after 700 ms.
  await session.send("Fetch.enable", { patterns: [{ urlPattern: "*/assets/index-*.js" }] });
  session.on("Fetch.requestPaused", ({ requestId }) => {
    setTimeout(() => session.send("Fetch.continueRequest", { requestId }), 700);
  });
  // Runs in the page before its own scripts, so the splash is watched from the start, once for
  // each frame drawn.
  await page.addInitScript(() => {
    const seen: string[] = [];
    const look = () => {
      const splash = document.getElementById("boot-splash");
      const { display, pointerEvents } = splash ? getComputedStyle(splash) : {};
      const shown = pointerEvents === "none" ? "fading" : "covering";
      const now = !splash ? "gone" : display === "none" ? "hidden" : shown;
      // Notes changes only: a splash that covers for forty frames gives one "covering".
      if (document.body && seen.at(-1) !== now) seen.push(now);
      // Before there is a body, a missing splash doesn't mean that it has gone, so the watch goes
      // on.
      if (now !== "gone" || !document.body) requestAnimationFrame(look);
    };
    look();
    Object.assign(window, { seen });
  });
  await page.reload();
  await until(() => page.evaluate("seen.at(-1) === 'gone'"), "the end of the splash");
  expect(await page.evaluate("seen.slice(-3)")).toEqual(["covering", "fading", "gone"]);
});

test("quitting during a streamed answer loses nothing", async () => {
  const words = Array.from({ length: 400 }, (_, index) => `word${index} `);
  const app = await start([{ say: words, pace: 20 }, "Still here."]);
  const project = await app.api.projects.create({ name: "Atlas", path: makeRepository({ "a.txt": "a" }) });
  const thread = await app.api.threads.create({ projectId: project.id, title: "Thread" });
  const threadId = thread.id;
  expect(await app.api.sessions.sendInput({ threadId, input: "Tell me a lot" })).toEqual({ ok: true });
  const log = join(app.dataDir, "threads", threadId, "events.jsonl");
  await until(() => app.model.requests.length === 1, "the prompt");
  // Long enough for word20 to arrive, and short enough that the answer of 400 words is still under
  // way.
  await new Promise((resolve) => setTimeout(resolve, 1500));

  expect(await app.quit()).toBe(0);
  await app.reopen();
  const { events } = await app.api.threads.events({ threadId });
  const said = events.filter(({ role }) => role !== "system").map(({ role, content }) => [role, content]);
  expect(said).toEqual([
    ["user", "Tell me a lot"],
    ["assistant", expect.stringMatching(/^word0 word1 .*word20 /)],
  ]);
  const logged = readFileSync(log, "utf8").trimEnd().split("\n");
  // The log may hold more lines than these, but both texts must be among them as whole contents.
  expect(logged.map((line) => JSON.parse(line).content)).toEqual(expect.arrayContaining(said.map(([, text]) => text)));
  // A run cut off by the quit must not count as running after the next start.
  expect((await app.api.threads.list()).map(({ runState }) => runState)).toEqual(["idle"]);
});

test("the application goes on when its terminal is gone, and has its window back after a crash of the browser", async () => {
  const app = await start();
  // With the reading ends gone, whatever the core prints from now on fails to be written, and it
  // has to live with that.
  app.core.stdout!.destroy();
  app.core.stderr!.destroy();
  // Chromium writes its debugging port here. As in `reopen`, the file goes first, so the old port
  // can't be taken for that of the new browser.
  rmSync(join(app.dataDir, "browser", "DevToolsActivePort"));
  const session = await app.browser.newBrowserCDPSession();
  // The browser dies before it can answer, so the call is expected to fail.
  await session.send("Browser.crash").catch(() => {});
  app.browser = await connectToWindows(app.dataDir);
  await findWindow(app.browser, "index.html");
  expect(await app.quit()).toBe(0);
});

test("a second start brings the first one's window back", async () => {
  const app = await start();
  // This window keeps the application going while the main one is closed.
  await app.api.codePanel.openPopout();
  const code = await findWindow(app.browser, "codeWindow");
  await app.page.close();
  expect(await startAgain(app.env)).toEqual({ code: 0, output: expect.stringContaining("running already") });
  const page = await findWindow(app.browser, "bootSplash");
  await page.getByText("Projects").first().waitFor();
  // The application ends with its last window.
  const ended = once(app.core, "exit");
  // `ended` listens before the windows close, or a quick exit would be missed.
  await Promise.all([code.close(), page.close()]);
  expect((await ended)[0]).toBe(0);
});

test("what keeps the application from starting is told, and what doesn't keeps nobody from working", async () => {
  const dataDir = temporaryFolder();
  const env = { ...process.env, VANTOREL_DATA_DIR: dataDir };
  // /dev/null is no folder, so none can be made below it.
  const unusable = await startAgain({ ...env, VANTOREL_DATA_DIR: "/dev/null/data" });
  expect(unusable).toEqual({ code: 1, output: expect.stringContaining("Name another in VANTOREL_DATA_DIR.") });
  // Stands for a machine without a usable display: the browser can't open a window there.
  const dark = await startAgain({ ...env, DISPLAY: ":4711" });
  expect(dark).toEqual({ code: 1, output: expect.stringContaining("The browser ended before it showed a window.") });
  writeFileSync(join(dataDir, "tamsel.db"), "not a database, by any means".repeat(100));
  const damaged = await startAgain(env);
  expect(damaged.code).toBe(1);
  expect(damaged.output).toContain("App bootstrap failed: The database");
  expect(damaged.output).toContain("move the file away to start with an empty one");

  const blocker = createServer().listen(0);
  await once(blocker, "listening");
  onTestFinished(() => void blocker.close());
  const app = await start();
  // The port is taken by `blocker`. The setting outlives the quit, so the next start tries it,
  // reports the failure and still opens its window.
  await app.api.settings.set({ httpApi: { enabled: true, port: (blocker.address() as AddressInfo).port } });
  await app.quit();
  await app.reopen();
  await until(() => app.output().includes("EADDRINUSE"), "the message about the port");
  expect((await app.api.settings.getHttpPairingStatus()).available).toBe(false);
});
