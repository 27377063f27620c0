/*
 * Subscribes a window to the core's pushes and writes them into the stores, or reloads what an
 * event has made stale. All windows follow settings and the code panel, but only the main one
 * follows sessions, threads, setups, terminals and the preview. Events for a session update the
 * catalog first and then go on to the conversation controller. Terminal events don't carry the
 * whole state, so they lead to requests, which are gathered per project to keep a busy terminal
 * from flooding the core.
 */
import type { ProjectSetupEvent, ProjectTerminalEvent, SessionEvent } from "../../shared/records/index.ts";
import { touchThread } from "../../shared/threads.ts";
import type { App } from "../app.ts";
import { threadsById } from "../state/lookups.ts";

/**
 * Milliseconds that terminal output is gathered before the state is asked for.
 */
const OUTPUT_DELAY = 120;
/**
 * Milliseconds that a completed setup stays in view.
 */
const SETUP_DONE_FOR = 900;

/** Follows what the core pushes to this window. The answer ends that. */
export function listenToCore(app: App): () => void {
  const { api, mode, stores } = app;
  const stops = [
    api.settings.onChanged((current) => {
      // The settings take effect at once and the terminals follow when they are listed. If that
      // request fails, the earlier list stays.
      stores.settings.set({ current });
      api.projects.listSystemTerminals().then(
        (systemTerminals) => stores.settings.set({ systemTerminals }),
        () => {},
      );
    }),
    api.codePanel.onEvent((event) => {
      // Only the code window moves its selection along with the other events; elsewhere they are
      // ignored.
      if (event.type === "popout_closed") stores.shell.set({ codeWindowOpen: false });
      else if (mode.kind === "code") app.selection.select({ projectId: event.projectId });
    }),
  ];
  if (mode.kind === "main") {
    stops.push(
      api.sessions.onEvent(followSessions(app)),
      api.threads.onChanged(() => void loadThreads(app)),
      api.projects.onSetupEvent(followSetup(app)),
      api.projectTerminal.onEvent(followTerminals(app)),
      api.preview.onEvent(() => stores.shell.set({ previewPopoutOpen: false })),
    );
  }
  return () => {
    for (const stop of stops) stop();
  };
}

const loadThreads = (app: App) => app.report("Load threads failed: ", app.load.refresh());

function followSessions(app: App) {
  const { catalog } = app.stores;
  const asked = new Set<string>();

  /** Threads that sub-threads, phones or other windows made. Each is asked for once: it may be deleted already. */
  function meet(threadId: string) {
    const { loaded, threads } = catalog.get();
    // Before the first load has finished every thread would look unknown, so nothing is asked for
    // until then.
    if (!loaded || asked.has(threadId) || threadsById(threads).has(threadId)) return;
    asked.add(threadId);
    void loadThreads(app);
  }

  return (event: SessionEvent) => {
    const { threadId, data } = event;
    meet(threadId);
    if (data?.runState) app.load.takeRunState(threadId, data.runState);
    if (data?.message) {
      const { ts } = data.message;
      catalog.set(({ threads }) => ({ threads: touchThread(threads, threadId, ts) }));
    }
    if (data?.category?.startsWith("orchestration_")) {
      void app.report("Load orchestration failed: ", app.load.orchestration(threadId));
    }
    // Comes last, so the conversation finds the catalog already touched by this event's message.
    app.conversation.handleEvent(event);
  };
}

/** A finished setup shows for a moment; a failed one until the next event. */
function followSetup({ log, stores: { projects } }: App) {
  return (event: ProjectSetupEvent) => {
    const { projectId, status, message } = event;
    projects.patch(projectId, { setupEvent: event });
    if (status === "failed") log(`Project setup failed (${projectId}): ${message}`);
    if (status !== "completed") return;
    setTimeout(() => {
      // Compares the object itself. If another event arrives 500 ms after the completed one, the
      // timer at 900 ms finds that newer event and leaves it alone.
      if (projects.of(projectId).setupEvent === event) projects.patch(projectId, { setupEvent: undefined });
    }, SETUP_DONE_FOR);
  };
}

function followTerminals(app: App) {
  const { projects, selection } = app.stores;
  // Three stages per project: a timer is running, a request is under way, and something happened
  // during that request.
  const waiting = new Set<string>();
  const asking = new Set<string>();
  const askAgain = new Set<string>();

  async function ask(projectId: string) {
    // At most one request per project is under way. However many calls come meanwhile, they lead
    // to one more request afterwards, since the running one may have missed the change.
    if (asking.has(projectId)) {
      askAgain.add(projectId);
      return;
    }
    asking.add(projectId);
    await app.report("Terminal state refresh failed: ", app.load.terminals(projectId));
    asking.delete(projectId);
    // `delete` answers whether the id was there, so this both tests and clears the mark.
    if (askAgain.delete(projectId)) void ask(projectId);
  }

  function askSoon(projectId: string, delay: number) {
    // Later output doesn't push the timer back. Output at 0, 50 and 110 ms leads to one request at
    // 120 ms, and a steady stream still refreshes regularly.
    if (waiting.has(projectId)) return;
    waiting.add(projectId);
    setTimeout(() => {
      waiting.delete(projectId);
      void ask(projectId);
    }, delay);
  }

  return ({ projectId, type, payload }: ProjectTerminalEvent) => {
    if (type === "preview_url_detected") {
      // Settings that aren't loaded stay absent instead of becoming an object with nothing but the
      // URL.
      projects.patch(projectId, ({ settings }) => ({
        previewUrl: payload,
        settings: settings && { ...settings, lastDetectedPreviewUrl: payload },
      }));
    }
    // Output alone is worth asking for only where it can be seen.
    if (type === "status" || type === "exit") void ask(projectId);
    else if (projectId === selection.get().projectId)
      askSoon(projectId, type === "preview_url_detected" ? 0 : OUTPUT_DELAY);
  };
}
