/*
 * Fills the stores from the core: at the start, on a refresh, and piece by piece for one project
 * or thread. Lists from the page's data or from the core go through `takeLists`, which lays over
 * them what was merged while they were on their way, drops the state of records that are gone and
 * repairs the selection. `running` and `following` keep loads from overlapping, and `newer` is
 * shared by the load and the merging methods. Events of the core arrive from `start` until
 * `dispose`.
 */
import { fileIndexLimit } from "../../shared/defaults.ts";
import { harnessHasCapability, resolveHarnessId } from "../../shared/harness/lookups.ts";
import type { MainPageData } from "../../shared/pages.ts";
import type { Project, Thread, ThreadRunState } from "../../shared/records/index.ts";
import { compareThreads } from "../../shared/threads.ts";
import type { App, LoadController } from "../app.ts";
import { repairSelection } from "../state/repairSelection.ts";
import type { Selection, ThreadUi } from "../state/stores.ts";
import { listenToCore } from "./coreEvents.ts";

const BACKGROUND_REQUESTS = 4;
const FIRST_FRAME = 50;

/** What became known of single records while the lists were on their way: it is newer than they are. */
interface Newer {
  projects: Map<string, Project>;
  threads: Map<string, Thread>;
  runStates: Set<string>;
}

const noNews = (): Newer => ({ projects: new Map(), threads: new Map(), runStates: new Set() });

/**
 * Keeps the order of the list and puts unknown records at its end: `[a, b]` with news of b and c
 * gives a, the new b, c. Without news the list itself comes back, not a copy, so sorting the
 * result then sorts the caller's array.
 */
const overlay = <Entry extends { id: string }>(list: Entry[], newer: Map<string, Entry>): Entry[] => {
  if (newer.size === 0) return list;
  const known = new Set(list.map((entry) => entry.id));
  return [
    ...list.map((entry) => newer.get(entry.id) ?? entry),
    ...[...newer.values()].filter(({ id }) => !known.has(id)),
  ];
};

/** The marks of a thread whose run stands like this. A run that ended keeps how it ended. */
function marksOf(runState: ThreadRunState, { runStatus }: ThreadUi): Pick<ThreadUi, "runStatus" | "awaitingInput"> {
  if (runState !== "idle") return { runStatus: "running", awaitingInput: runState === "awaiting_input" };
  return { runStatus: runStatus === "running" ? "idle" : runStatus, awaitingInput: false };
}

async function inTurn<Item>(items: Item[], work: (item: Item) => Promise<unknown>): Promise<void> {
  // One iterator for all workers: of ten items the first four start together, and the fifth goes
  // to whichever worker is done first. Work that rejects ends its worker and rejects the whole, so
  // callers hand in work that reports its own failures.
  const rest = items.values();
  const worker = async () => {
    for (const item of rest) await work(item);
  };
  await Promise.all(Array.from({ length: BACKGROUND_REQUESTS }, worker));
}

/** `restored` is the selection of the last window; it holds until the first lists have arrived. */
export function createLoad(app: App, restored: Selection): LoadController {
  const { api, mode, stores } = app;
  let running: Promise<void> | undefined;
  let following: Promise<void> | undefined;
  let newer: Newer | undefined;
  let stopListening = () => {};

  async function loadLists() {
    const since = noNews();
    // Set before the requests go out, so that the merging methods can write into it until the
    // answers are there. `since` still holds the news for `takeLists` after `newer` is emptied,
    // which happens on a failed load too.
    newer = since;
    const [workspaces, projects, threads] = await Promise.all([
      api.workspaces.list(),
      api.projects.list({ includeArchived: true }),
      api.threads.list({ includeArchived: true }),
    ]).finally(() => {
      newer = undefined;
    });
    // Read before `takeLists`, which sets `loaded`; after it no load would count as the first.
    const first = !stores.catalog.get().loaded;
    takeLists({ workspaces, projects, threads }, since);
    if (first && mode.kind === "main") void loadTheRest();
  }

  function takeLists({ workspaces, projects, threads }: Omit<MainPageData, "settings">, since: Newer) {
    const first = !stores.catalog.get().loaded;
    const lists = {
      workspaces,
      projects: overlay(projects, since.projects),
      threads: overlay(threads, since.threads).sort(compareThreads),
    };
    // The catalog comes first and the selection last, because whoever follows the selection looks
    // its project up in the catalog.
    stores.catalog.set({ ...lists, loaded: true });
    forgetLostRecords(lists.projects, lists.threads);
    // A run state that came in during the load is newer than the one in the list, so its thread is
    // left out.
    takeRunStates(threads.filter((thread) => !since.runStates.has(thread.id)));
    app.selection.select(repairSelection(lists, first ? restored : stores.selection.get()));
  }

  function forgetLostRecords(projects: Project[], threads: Thread[]) {
    const threadIds = new Set(threads.map((thread) => thread.id));
    stores.projects.keep(new Set(projects.map((project) => project.id)));
    stores.threads.keep(threadIds);
    stores.drafts.keep(threadIds);
  }

  function takeRunStates(threads: Thread[]) {
    const changed: Record<string, ThreadUi> = {};
    for (const { id, runState } of threads) {
      const ui = stores.threads.of(id);
      const marks = runState && marksOf(runState, ui);
      // A thread listed without a run state keeps its marks, and equal marks make no new entry.
      if (marks && (marks.runStatus !== ui.runStatus || marks.awaitingInput !== ui.awaitingInput)) {
        changed[id] = { ...ui, ...marks };
      }
    }
    stores.threads.set(changed);
  }

  /** What nobody waits for: sub-thread runs and action terminals of everything that isn't open. */
  async function loadTheRest() {
    const { projects, threads } = stores.catalog.get();
    const parents = threads.filter(
      (thread) => !thread.archivedAt && harnessHasCapability(resolveHarnessId(thread), "subthreads"),
    );
    await inTurn(
      projects.filter(({ id, archivedAt }) => !archivedAt && !stores.projects.of(id).terminals),
      ({ id }) => app.report("Terminal state preload failed: ", controller.terminals(id)),
    );
    await inTurn(parents, ({ id }) => app.report("Load orchestration failed: ", controller.orchestration(id)));
  }

  async function loadSystemTerminals() {
    stores.settings.set({ systemTerminals: await api.projects.listSystemTerminals() });
  }

  const controller: LoadController = {
    async start(data) {
      // Taken before the first wait, so the window has its lists and its selection as soon as the
      // call returns.
      if (data) {
        stores.settings.set({ current: data.settings, loaded: true });
        takeLists(data, noNews());
      }
      // After the data: what has changed since then has waited for somebody to listen.
      stopListening = listenToCore(app);
      // The core starts programs to answer the rest, and the window's first frame needs the machine more.
      if (data) await new Promise((resolve) => setTimeout(resolve, FIRST_FRAME));
      const wanted: Promise<unknown>[] = [controller.settings()];
      if (data) wanted.push(loadTheRest());
      else if (mode.kind !== "settings") wanted.push(controller.refresh());
      if (mode.kind !== "code") {
        wanted.push(loadSystemTerminals(), app.readiness.refreshInstall(), app.readiness.refreshCodexAuth());
        wanted.push(app.readiness.refreshOpenCodeAuth());
      }
      if (mode.kind === "main") wanted.push(app.readiness.checkForUpdate());
      // All of these are under way together. The first failure gives the one log line, and the
      // others still run to their end.
      await app.report("Init failed: ", Promise.all(wanted));
    },

    refresh() {
      if (running) {
        // The load under way may have read the lists before the change that led to this call, so
        // joining it isn't enough. Further calls share one load after it, which also runs when the
        // first one failed.
        following ??= running
          .catch(() => {})
          .then(() => {
            // Emptied before the next load starts, so that a call during that load gets a follower
            // of its own.
            following = undefined;
            return controller.refresh();
          });
        return following;
      }
      running = loadLists().finally(() => {
        running = undefined;
      });
      return running;
    },

    async settings() {
      stores.settings.set({ current: await api.settings.get(), loaded: true });
      // Codex lists them, which takes its time and can fail.
      const skills = await api.skills.list();
      stores.settings.set({
        appSkills: skills.filter(({ scope }) => scope === "user" || scope === "system" || scope === "admin"),
      });
    },

    async orchestration(parentThreadId) {
      const runs = await api.orchestration.listRuns({ parentThreadId });
      const before = stores.threads.of(parentThreadId).runs;
      if (runs.length === 0 && before.length === 0) return;
      const details = await Promise.all(runs.map((run) => api.orchestration.getRun({ runId: run.id })));
      // With `r1` and `r2` before and `r2` and `r3` now, the children of `r1` are removed, those
      // of `r2` replaced and those of `r3` added. The runs are written afterwards, so their
      // children are there when they show up.
      stores.catalog.set(({ childrenByRun }) => {
        const rest = { ...childrenByRun };
        for (const run of before) delete rest[run.id];
        for (const detail of details) if (detail) rest[detail.run.id] = detail.children;
        return { childrenByRun: rest };
      });
      stores.threads.patch(parentThreadId, { runs });
    },

    async projectSettings(projectId) {
      const settings = await api.projectSettings.get({ projectId });
      const previewUrl = settings.lastDetectedPreviewUrl;
      // Without an address in the settings the one in the store stays, such as one found in a
      // terminal's output.
      stores.projects.patch(projectId, { settings, ...(previewUrl && { previewUrl }) });
      return settings;
    },

    async projectSkills(projectId) {
      stores.projects.patch(projectId, { skills: await api.skills.list({ projectId }) });
    },

    async projectFiles(projectId) {
      stores.projects.patch(projectId, { files: await api.projects.listFiles({ projectId, limit: fileIndexLimit }) });
    },

    async terminals(projectId) {
      const state = app.actions.normalizeState(await api.projectTerminal.getState({ projectId }));
      stores.projects.patch(projectId, { terminals: state });
      return state;
    },

    mergeProject(project) {
      // Kept in `newer` as well as in the catalog, or lists asked for earlier would undo the
      // change when they arrive. With no load under way the catalog is enough.
      newer?.projects.set(project.id, project);
      const change = new Map([[project.id, project]]);
      stores.catalog.set(({ projects }) => ({ projects: overlay(projects, change) }));
    },

    mergeThread(thread) {
      newer?.threads.set(thread.id, thread);
      const change = new Map([[thread.id, thread]]);
      stores.catalog.set(({ threads }) => ({ threads: overlay(threads, change).sort(compareThreads) }));
    },

    takeRunState(threadId, runState) {
      newer?.runStates.add(threadId);
      stores.threads.patch(threadId, (ui) => marksOf(runState, ui));
    },

    dispose() {
      stopListening();
    },
  };
  return controller;
}
