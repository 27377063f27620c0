/*
 * Puts the application together on a given desktop host: store, broadcasts, main window, services,
 * request handlers, and what happens on quitting. The repository comes first, because the theme
 * and the permission mode are read from its settings. The main window is told to open before the
 * services exist, but nothing here awaits it, so they are built in the same turn. Later services
 * get functions that lead back to the session manager, which therefore has to be built before they
 * are used.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import type { DesktopHost } from "../host/types.ts";
import { createBroadcasts } from "../ipc/broadcasts.ts";
import { createRequestHandlers } from "../ipc/handlers.ts";
import type { WebAccess } from "../ipc/surroundings.ts";
import { PermissionEngine } from "../services/agent/permissionEngine.ts";
import { SessionManager } from "../services/agent/sessionManager.ts";
import { GitService } from "../services/project/git/gitService.ts";
import { SystemTerminals } from "../services/project/systemTerminals/systemTerminals.ts";
import { ProjectTerminalManager } from "../services/project/terminals/projectTerminalManager.ts";
import { InstallerManager } from "../services/setup/installerManager.ts";
import { UpdaterService } from "../services/setup/updaterService.ts";
import { openRepository } from "../services/store/repository.ts";
import { quitInStages } from "./quit.ts";
import { createCodeWindow } from "./windows/code.ts";
import { createGitWindow } from "./windows/git.ts";
import { createMainWindow } from "./windows/main.ts";
import { uiServerUrl, type WindowSetup } from "./windows/pages.ts";
import { createPreviewWindow } from "./windows/preview.ts";
import { createSettingsWindow } from "./windows/settings.ts";
import { createWebLinkWindow } from "./windows/webLink.ts";

/** Opens the main window and builds the core behind it. The window's first requests wait until it stands. */
export async function startApplication(host: DesktopHost, pagesDir: string): Promise<void> {
  // The built pages are needed only when no UI server delivers them. Checked before the store is
  // opened, so a missing build leaves nothing behind that would have to be closed.
  if (!uiServerUrl() && !existsSync(join(pagesDir, "index.html"))) {
    throw new Error("Renderer build output not found. Run: npm run build");
  }
  const repository = openRepository(host.userDataDir);
  const broadcasts = createBroadcasts(host);
  // The theme is a function and not a value: a window that opens after a change of settings gets
  // the new one.
  const setup: WindowSetup = { host, broadcasts, pagesDir, theme: () => repository.getSettings().theme };
  const mainWindow = createMainWindow(setup);
  // The failure is caught here because neither caller waits for the promise: the first call below
  // drops it, and so may the host when it activates the application.
  const showMainWindow = () =>
    mainWindow.open().catch((error) => console.error("The main window could not be loaded", error));
  showMainWindow();

  // The mode is read once, as the engine's starting value. The session manager takes the engine,
  // so this order can't be turned round.
  const permissionEngine = new PermissionEngine(repository, repository.getSettings().permissionMode);
  const sessionManager = new SessionManager({ repository, permissionEngine, emit: broadcasts.sessionEvent });
  // Git gets two functions instead of the whole session manager. It can ask an agent for a commit
  // message or for help with a merge, and depends on nothing else of it.
  const gitService = new GitService({
    suggestCommitMessage: ({ cwd, files, diff }) => sessionManager.suggestCommitMessage(cwd, files, diff),
    resolveMergeConflicts: ({ cwd, files }) => sessionManager.resolveMergeConflicts(cwd, files),
  });
  const projectTerminals = new ProjectTerminalManager({
    repository,
    // Lets the terminals ask whether an agent is at work in a project at the moment of need,
    // instead of keeping a copy of that state.
    hasActiveAgentSessionInProject: (projectId) => sessionManager.hasActiveAgentSessionInProject(projectId),
    emit: broadcasts.projectTerminalEvent,
  });
  const webAccess: WebAccess = {
    applySettings: async () => {},
    getPairingStatus: () => ({ available: false, code: null, expiresAt: null, activeSessions: [] }),
    createPairingCode: () => ({ available: false, code: null, expiresAt: null, activeSessions: [] }),
    removeSession: () => false,
    getReachableUrls: () => [],
  };

  host.serve(
    createRequestHandlers({
      host,
      repository,
      permissionEngine,
      sessionManager,
      gitService,
      projectTerminals,
      systemTerminals: new SystemTerminals({ repository }),
      installer: new InstallerManager({ repository }),
      updater: new UpdaterService(),
      webAccess,
      broadcasts,
      windows: {
        settings: createSettingsWindow(setup),
        code: createCodeWindow(setup),
        preview: createPreviewWindow(setup),
        webLink: createWebLinkWindow(setup),
        git: createGitWindow(setup),
      },
    }),
  );

  host.onBeforeQuit(() =>
    quitInStages(
      [
        {
          name: "ending agents and actions",
          limitMs: 5000,
          // Agents and project actions end side by side, so they share the 5 s instead of adding
          // up. The database closes in the last stage, after everything that may still use the
          // repository.
          run: () => Promise.all([sessionManager.shutdown(), projectTerminals.shutdown()]),
        },
        { name: "writing the conversations' logs", limitMs: 10_000, run: () => repository.flushPendingFileWrites() },
        { name: "closing the database", limitMs: 2000, run: () => repository.close() },
      ],
      console.warn,
    ),
  );
  // The same function as at the start, so a failure to load is logged here too.
  host.onActivate(showMainWindow);
  host.onAllWindowsClosed(() => {
    // On a Mac an application lives on without windows, until it is quit.
    if (process.platform !== "darwin") host.quit();
  });
}
