/*
 * Keeps the readiness store informed of what the agent programs need: installed dependencies,
 * sign-ins and app updates. Status requests go through newest under a key for each kind, so an
 * older answer does not replace a later one. Longer actions set a busy flag in the store, run
 * inside report, and clear the flag when they end without success or are done. In the main window
 * a watcher on the stores polls for the Codex sign-in while it is missing. A change of the
 * OpenCode program in the settings triggers a fresh status request.
 */
import { coreDependencyKeys } from "../../shared/defaults.ts";
import { findHarnessDescriptor } from "../../shared/harness/lookups.ts";
import type { DependencyKey } from "../../shared/records/index.ts";
import type { App, ReadinessController } from "../app.ts";
import { needsCodexSignIn, needsSetup } from "../notices/needs.ts";
import { createNewest } from "./newest.ts";

const SIGN_IN_POLL = 30_000;
/** The agent program may still be writing its credentials down when the sign-in has answered. */
const SIGN_IN_SETTLED = 3000;
/**
 * Milliseconds that lines are gathered before the store is updated.
 */
const LOG_FLUSH = 80;
const LOG_LINES = 300;

export function createReadiness(app: App): ReadinessController {
  const { api, log, mode, report, stores } = app;
  const { readiness } = stores;
  const newest = createNewest();

  /** Shows what an installation writes, in batches: it can write thousands of lines. */
  function followInstallLog(): () => void {
    let waiting: string[] = [];
    let timer: ReturnType<typeof setTimeout> | undefined;
    // Runs from the timer or directly at the end, so it clears a timer that may still be pending.
    // The batch is swapped for an empty list before the store is set.
    const flush = () => {
      clearTimeout(timer);
      timer = undefined;
      const lines = waiting;
      waiting = [];
      if (lines.length > 0) {
        // Old and new lines are joined and cut from the front: 250 shown and 100 waiting leave the
        // newest 300.
        readiness.set(({ setupLines }) => ({ setupLines: [...setupLines, ...lines].slice(-LOG_LINES) }));
      }
    };
    const stop = api.installer.onInstallLog((line) => {
      waiting.push(line);
      // A running timer is not restarted, so a steady stream of lines still appears every 80
      // milliseconds.
      timer ??= setTimeout(flush, LOG_FLUSH);
    });
    return () => {
      // Listening ends before the flush, so no line can start another timer afterwards.
      stop();
      flush();
    };
  }

  // The controller is defined further down; this works because the function is called only after
  // that.
  const refreshSignIn = () => report("Codex auth status refresh failed: ", controller.refreshCodexAuth());

  const controller: ReadinessController = {
    refreshInstall: () => newest("install", api.installer.doctor(), (install) => readiness.set({ install })),

    refreshCodexAuth: () =>
      newest("codex", api.installer.getCodexAuthStatus(), (codexAuth) => readiness.set({ codexAuth })),

    refreshOpenCodeAuth() {
      const request = api.installer.getOpenCodeAuthStatus({ binaryOverride: openCodeProgram() });
      return newest("opencode", request, (openCodeAuth) => readiness.set({ openCodeAuth }));
    },

    async loginCodex() {
      if (readiness.get().codexLoginBusy) return;
      // Nothing is awaited between the check and this line, so two quick clicks cannot both start
      // a sign-in.
      readiness.set({ codexLoginBusy: true });
      await report("Codex login failed: ", async () => {
        const { ok, message } = await api.installer.loginCodex();
        log(message);
        // The status is read even when the sign-in has failed; only the second, delayed reading
        // depends on ok.
        await controller.refreshInstall();
        await controller.refreshCodexAuth();
        if (!ok) return;
        setTimeout(() => {
          void report("Harness refresh failed: ", controller.refreshInstall());
          void refreshSignIn();
        }, SIGN_IN_SETTLED);
      });
      readiness.set({ codexLoginBusy: false });
    },

    async installDependencies(targets = [...coreDependencyKeys] as DependencyKey[]) {
      if (readiness.get().setupInstalling) return false;
      readiness.set({ setupInstalling: true, setupLines: [] });
      log("Starting automatic dependency setup...");
      // Listening starts before the request so that the first lines are not missed.
      const stop = followInstallLog();
      const result = await report("Automatic setup failed: ", api.installer.installDependencies({ targets }));
      stop();
      for (const line of result?.logs ?? []) log(line);
      // The reported status takes the same "install" key as refreshInstall, which makes it newer
      // than a check begun earlier; that check is then dropped when it answers.
      if (result?.status)
        await newest("install", Promise.resolve(result.status), (install) => readiness.set({ install }));
      readiness.set({ setupInstalling: false });
      return result?.ok ?? false;
    },

    async checkHarness(harnessId) {
      const label = findHarnessDescriptor(harnessId)?.label ?? harnessId;
      log(`Checking ${label} setup...`);
      await report(`${label} setup failed: `, async () => {
        const { logs } = await api.installer.installCli({ harnessId, provider: harnessId });
        for (const line of logs) log(line);
        await controller.refreshInstall();
      });
    },

    codexSignInNeeded() {
      const message = "Codex authentication is required.";
      // The order of the spread matters: requiresOpenaiAuth is a fallback that a known status
      // overrides, while authenticated and message replace what was known.
      readiness.set({
        codexAuth: { requiresOpenaiAuth: true, ...readiness.get().codexAuth, authenticated: false, message },
        signInNoticeDismissed: false,
      });
      // The store shows the need at once, and this request then fetches what the core has to say.
      void refreshSignIn();
    },

    async checkForUpdate() {
      const update = await report("Update check failed: ", api.updates.check());
      // A failed check leaves the store as it was, including an update found earlier.
      if (!update) return;
      // An update without a version number is stored as "available", because null means that there
      // is none.
      const updateVersion = update.available ? (update.version ?? "available") : null;
      readiness.set({ updateVersion, updateDismissed: false, updatePending: false });
    },

    async installUpdate() {
      if (readiness.get().updatePending) return;
      readiness.set({ updatePending: true });
      // The core downloads the update, ends and installs it: there is nothing to take back when it agrees.
      const started = await report("Update install failed: ", async () => {
        const { ok } = await api.updates.apply();
        if (!ok) throw new Error("Update apply failed.");
        return ok;
      });
      // After a success the pending flag stays set, so the update cannot be started a second time
      // while the app is ending.
      if (!started) readiness.set({ updatePending: false });
    },
  };

  const openCodeProgram = () => stores.settings.get().current.harnessSettings.opencode?.binaryOverride;

  /** Asks for the sign-in from time to time while it is missing. A dismissed notice comes back with its next cause. */
  function watchNeeds() {
    let poll: ReturnType<typeof setInterval> | undefined;
    const look = () => {
      const state = readiness.get();
      const harnessId = app.selection.harnessId();
      const signIn = needsCodexSignIn(state, harnessId);
      // The running interval is kept when look is called again; otherwise each store change would
      // start another or put off the next request.
      if (signIn) poll ??= setInterval(refreshSignIn, SIGN_IN_POLL);
      else {
        clearInterval(poll);
        poll = undefined;
      }
      // A dismissal lasts only as long as its cause. Once the need is gone it turns false, and the
      // next need shows its notice again.
      readiness.set({
        signInNoticeDismissed: signIn && state.signInNoticeDismissed,
        setupNoticeDismissed: needsSetup(state, harnessId) && state.setupNoticeDismissed,
      });
    };
    // The need depends on the status, the open thread and the settings, so a change in any of
    // these stores is a reason to look again.
    for (const store of [readiness, stores.selection, stores.catalog, stores.settings]) store.subscribe(look);
  }

  // Polling is left to the main window, so that further windows do not repeat its requests.
  if (mode.kind === "main") watchNeeds();
  let program = openCodeProgram();
  stores.settings.subscribe(() => {
    // The settings store reports changes of every kind; comparing with the remembered program lets
    // a change of theme pass without a request.
    if (program === openCodeProgram()) return;
    program = openCodeProgram();
    void report("OpenCode auth status refresh failed: ", controller.refreshOpenCodeAuth());
  });
  return controller;
}
