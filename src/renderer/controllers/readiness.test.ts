/*
 * Checks sign-in polling, installation, updates and the OpenCode status in an app with a fake
 * bridge and fake timers. Each test begins in a Codex thread with an empty request list, so counts
 * cover only what the test causes. Promises left open and resolved by hand set the order in which
 * answers arrive, and advancing the timers runs the polls and delayed flushes.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CodexAuthStatus, InstallResult, InstallStatus } from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { createApp } from "../createApp.ts";
import { type FakeBridge, memoryStorage } from "../testing/fakeBridge.ts";
import { createSampleCore } from "../testing/sampleCore.ts";
import { emptyWorld, makeProject, makeThread } from "../testing/sampleWorld.ts";
import { readWindowMode } from "../windowMode.ts";

let bridge: FakeBridge;
let app: App;

beforeEach(async () => {
  // Only the timers are faked; the clock and promises stay real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
  bridge = createSampleCore({
    ...emptyWorld(),
    projects: [makeProject("a")],
    threads: [makeThread("codex", "a"), makeThread("gemini", "a", 0, { harnessId: "gemini" })],
  });
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage: memoryStorage() });
  await app.load.start();
  app.selection.openThread("a", "codex");
  // Starting the app sends requests of its own, which would spoil the counts.
  bridge.requests.length = 0;
});

afterEach(() => {
  vi.useRealTimers();
});

const state = () => app.stores.readiness.get();
const log = () => app.stores.log.get().lines;
const count = (channel: string) => bridge.requests.filter((request) => request.channel === channel).length;
const signedOut: CodexAuthStatus = { authenticated: false, requiresOpenaiAuth: true, message: "" };
const signedIn = { ...signedOut, authenticated: true };

test("while Codex waits for a sign-in it is asked now and then, and a dismissed notice returns with the next cause", async () => {
  bridge.answer({ installer: { getCodexAuthStatus: () => signedOut } });
  app.readiness.codexSignInNeeded();
  app.stores.readiness.set({ signInNoticeDismissed: true });
  // The first request comes from codexSignInNeeded itself and two more from the polls at 30 and 60
  // seconds, which makes three.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(count("installer:getCodexAuthStatus")).toBe(3);
  expect(state().signInNoticeDismissed).toBe(true);

  bridge.answer({ installer: { getCodexAuthStatus: () => signedIn } });
  // The poll at 90 seconds brings the sign-in and ends the polling, so the remaining 60 seconds
  // add no request. With the cause gone the dismissal is cleared, and a later notice can show.
  await vi.advanceTimersByTimeAsync(90_000);
  expect(count("installer:getCodexAuthStatus")).toBe(4);
  expect(state()).toMatchObject({ codexAuth: signedIn, signInNoticeDismissed: false });
});

test("another harness needs no sign-in to Codex", async () => {
  bridge.answer({ installer: { getCodexAuthStatus: () => signedOut } });
  // The status will say signed out, but the open thread uses Gemini, so the single request below
  // is the one made by hand.
  app.selection.openThread("a", "gemini");
  await app.readiness.refreshCodexAuth();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(count("installer:getCodexAuthStatus")).toBe(1);
});

test("one sign-in runs at a time; what it brought is read at once and again when it has settled", async () => {
  // A placeholder until the fake login runs and puts its resolve function here.
  let finish = (_: { ok: boolean; message: string }) => {};
  bridge.answer({ installer: { loginCodex: () => new Promise((resolve) => (finish = resolve)) } });
  const signingIn = app.readiness.loginCodex();
  // This returns at once because the first sign-in is still open; if it waited, the test would
  // hang here.
  await app.readiness.loginCodex();
  expect([count("installer:loginCodex"), state().codexLoginBusy]).toEqual([1, true]);
  finish({ ok: true, message: "Signed in." });
  await signingIn;
  expect([log(), state().codexLoginBusy]).toEqual([["Signed in."], false]);
  expect([count("installer:doctor"), count("installer:getCodexAuthStatus")]).toEqual([1, 1]);
  // The second reading is set for 3000 milliseconds after a successful sign-in.
  await vi.advanceTimersByTimeAsync(3000);
  expect([count("installer:doctor"), count("installer:getCodexAuthStatus")]).toEqual([2, 2]);
});

test("an installation shows its last lines as they come, and its report wins over an earlier check", async () => {
  const before = state().install!;
  const after: InstallStatus = { ...before, readyHarnessIds: ["codex"] };
  let checked = (_: InstallStatus) => {};
  let finish = (_: InstallResult) => {};
  bridge.answer({
    installer: {
      doctor: () => new Promise((resolve) => (checked = resolve)),
      installDependencies: () => new Promise((resolve) => (finish = resolve)),
    },
  });
  // The check starts before the installation and is answered after it, so its status is the older
  // one.
  const checking = app.readiness.refreshInstall();
  const installing = app.readiness.installDependencies();
  // Counting begins after the installation has set its starting state, so only the batches of
  // lines are counted.
  let updates = 0;
  const stop = app.stores.readiness.subscribe(() => updates++);
  for (let line = 1; line <= 1000; line++) bridge.push("installer", "onInstallLog", `line ${line}`);
  await vi.advanceTimersByTimeAsync(80);
  stop();
  expect([updates, state().setupLines.length, state().setupLines[0]]).toEqual([1, 300, "line 701"]);

  // No timer is advanced after this line; it has to be shown because ending the installation
  // flushes what is waiting.
  bridge.push("installer", "onInstallLog", "the end");
  finish({ ok: true, logs: ["Installed."], status: after });
  expect(await installing).toBe(true);
  expect(state().setupLines.at(-1)).toBe("the end");
  // The older check answers last and must not replace the status from the installation report.
  checked(before);
  await checking;
  expect(state()).toMatchObject({ install: after, setupInstalling: false });
  expect(log()).toEqual(["Starting automatic dependency setup...", "Installed."]);
});

test("an update that doesn't start can be tried again", async () => {
  // The core answers without an error but with ok false, which has to count as a failed start and
  // free the button state again.
  bridge.answer({ updates: { check: () => ({ available: true, version: "1.2.3" }), apply: () => ({ ok: false }) } });
  await app.readiness.checkForUpdate();
  expect(state().updateVersion).toBe("1.2.3");
  await app.readiness.installUpdate();
  expect(state().updatePending).toBe(false);
  expect(log()).toEqual(["Update install failed: Error: Update apply failed."]);
});

test("OpenCode is asked again when its program has changed", async () => {
  const { current } = app.stores.settings.get();
  const opencode = { binaryOverride: "/opt/opencode" };
  const changed = { ...current, harnessSettings: { ...current.harnessSettings, opencode } };
  bridge.push("settings", "onChanged", changed);
  // This second change touches only the theme, so the program is the same and no second request
  // follows.
  bridge.push("settings", "onChanged", { ...changed, theme: "linen" });
  const asked = bridge.requests.filter(({ channel }) => channel === "installer:getOpenCodeAuthStatus");
  expect(asked.map(({ payload }) => payload)).toEqual([opencode]);
});
