/*
 * Builds the whole application object for one window: the stores first, then what storage kept
 * from before, then the controllers on top. Stores, logging and failure reporting go into one
 * shared record, and nearly every controller factory receives that record, so controllers find
 * each other through it when they are called later.
 */
import type { DesktopApi } from "../shared/bridge.ts";
import type { App } from "./app.ts";
import { createActions } from "./controllers/actions.ts";
import { createComposer } from "./controllers/composer.ts";
import { createConversation } from "./controllers/conversation.ts";
import { createGit } from "./controllers/git.ts";
import { createLoad } from "./controllers/load.ts";
import { createPanes } from "./controllers/panes.ts";
import { restoreState, storeState } from "./controllers/persistence.ts";
import { createProjects } from "./controllers/projects.ts";
import { createReadiness } from "./controllers/readiness.ts";
import { createSelection } from "./controllers/selection.ts";
import { createSkills } from "./controllers/skills.ts";
import { createSound } from "./controllers/sound.ts";
import { createThreads } from "./controllers/threads.ts";
import { createWorkspaces } from "./controllers/workspaces.ts";
import type { PageStorage } from "./state/storage.ts";
import { createStores } from "./state/stores.ts";
import type { WindowMode } from "./windowMode.ts";

interface Surroundings {
  mode: WindowMode;
  api: DesktopApi;
  storage: PageStorage;
}

/** Builds the stores and every controller. They reach each other through the one record, so their order is free. */
export function createApp({ mode, api, storage }: Surroundings): App {
  const stores = createStores(mode.settingsTab);
  // Restoring precedes the call that stores state, as both work on the same stores and storage.
  // The result is changed below before the load controller gets it.
  const restored = restoreState(stores, storage);
  if (mode.kind === "main") storeState(stores, storage);
  if (mode.codeProjectId) restored.projectId = mode.codeProjectId;
  // The cast hides that the controllers are still absent. `Object.assign` adds them only after all
  // the factories have returned, so a factory may keep `app` but must not use another controller
  // while it runs.
  const app = { mode, api, stores, log, report } as App;

  function log(line: string): void {
    stores.log.set(({ lines }) => ({ lines: [...lines, line] }));
  }

  // Turns a rejection into a log line and `undefined`, so callers need no catch. Passing a
  // function instead of a promise also covers an exception thrown before its promise exists.
  async function report<Result>(
    prefix: string,
    work: Promise<Result> | (() => Promise<Result>),
  ): Promise<Result | undefined> {
    try {
      return await (typeof work === "function" ? work() : work);
    } catch (error) {
      log(`${prefix}${error}`);
      return undefined;
    }
  }

  return Object.assign(app, {
    load: createLoad(app, restored),
    projects: createProjects(app),
    workspaces: createWorkspaces(app),
    actions: createActions(app),
    skills: createSkills(app),
    conversation: createConversation(app),
    composer: createComposer(app),
    selection: createSelection(app),
    threads: createThreads(app),
    panes: createPanes(app),
    git: createGit(app),
    readiness: createReadiness(app),
    sound: createSound(),
  });
}
