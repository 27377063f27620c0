/*
 * Builds the services behind the pages, connects them, and starts to answer requests. The session
 * manager is the centre: git, the project terminals and the web access reach agents through it.
 * Events flow the other way, from the services through the broadcasts to the windows. The web
 * access also drives the pairing window, which shows a code when a browser asks and closes once
 * that is used. Starting the web server comes last and isn't waited for, and the caller gets a
 * function that reads the main page's data.
 */
import type { DesktopHost } from "../host/types.ts";
import type { Broadcasts } from "../ipc/broadcasts.ts";
import { createRequestHandlers } from "../ipc/handlers.ts";
import { PermissionEngine } from "../services/agent/permissionEngine.ts";
import { SessionManager } from "../services/agent/sessionManager.ts";
import { GitService } from "../services/project/git/gitService.ts";
import { SystemTerminals } from "../services/project/systemTerminals/systemTerminals.ts";
import { ProjectTerminalManager } from "../services/project/terminals/projectTerminalManager.ts";
import { InstallerManager } from "../services/setup/installerManager.ts";
import { UpdaterService } from "../services/setup/updaterService.ts";
import type { Repository } from "../services/store/repository.ts";
import { HttpApiService } from "../services/web/httpApiService.ts";
import { resolveHttpApiWebClient } from "../services/web/webAssetPaths.ts";
import type { MainPageData } from "../shared/pages.ts";
import type { AppSettings } from "../shared/records/index.ts";
import { quitInStages } from "./quit.ts";
import { createCodeWindow } from "./windows/code.ts";
import { createGitWindow } from "./windows/git.ts";
import type { WindowSetup } from "./windows/pages.ts";
import { createPairingWindow } from "./windows/pairing.ts";
import { createPreviewWindow } from "./windows/preview.ts";
import { createSettingsWindow } from "./windows/settings.ts";
import { createWebLinkWindow } from "./windows/webLink.ts";

/**
 * What has to exist before the services do. The caller creates it and may already have opened a
 * window with it, so the services use these same objects and make none of their own.
 */
interface Foundation {
  host: DesktopHost;
  repository: Repository;
  broadcasts: Broadcasts;
  setup: WindowSetup;
}

/** Builds every service, each from those before it, and answers the pages from then on. The result is for the main one. */
export function startServices({ host, repository, broadcasts, setup }: Foundation): () => MainPageData {
  const permissionEngine = new PermissionEngine(repository, repository.getSettings().permissionMode);
  const sessionManager = new SessionManager({ repository, permissionEngine, emit: broadcasts.sessionEvent });
  const gitService = new GitService({
    suggestCommitMessage: ({ cwd, files, diff }) => sessionManager.suggestCommitMessage(cwd, files, diff),
    resolveMergeConflicts: ({ cwd, files }) => sessionManager.resolveMergeConflicts(cwd, files),
  });
  const projectTerminals = new ProjectTerminalManager({
    repository,
    // Asked anew at each call, so the terminals keep no copy of which agents are at work.
    hasActiveAgentSessionInProject: (projectId) => sessionManager.hasActiveAgentSessionInProject(projectId),
    emit: broadcasts.projectTerminalEvent,
  });
  const pairingWindow = createPairingWindow(setup);
  // The callbacks mention webAccess within its own initializer, so the type is written out instead
  // of being inferred in a circle. They can only run after the constructor has returned, since the
  // constant isn't set before.
  const webAccess: HttpApiService = new HttpApiService({
    repository,
    sessionManager,
    gitService,
    logger: console,
    webClient: resolveHttpApiWebClient(),
    onThreadsChanged: () => broadcasts.threadsChanged(null),
    async onPairingPresentationRequested() {
      // A code that is still there is shown again, and a new one is made only when there is none.
      // Three visits in a row thus lead to one code: the first creates it, the other two find it.
      const current = webAccess.getPairingStatus();
      const { available, code } = current.code ? current : webAccess.createPairingCode();
      // Even after the attempt to create a code there may be none, for instance when pairing isn't
      // available. No window opens then.
      if (available && code) await pairingWindow.show(code);
    },
    async onPairingCompleted() {
      pairingWindow.close();
    },
  });
  // Turns a failed start into a line in the log. Callers can drop the promise, as the call below
  // does, without a rejection that nobody handles.
  const applyWebAccess = (settings: AppSettings) =>
    webAccess
      .applySettings(settings)
      .catch((error) =>
        console.error(
          `Failed to apply HTTP API settings: ${error.message}. Free the port, or set another in the settings.`,
        ),
      );

  // The order matters: agents and actions end first, then what they left to write is flushed, then
  // the web server stops, and the database closes when nothing before it needs it any more. A
  // stage that hangs is left behind at its limit, so these waits add up to 5 + 10 + 2 + 2 = 19 s
  // at worst.
  host.onBeforeQuit(() =>
    quitInStages([
      {
        failure: "Failed to end agents and actions before quit",
        limitMs: 5000,
        // Side by side, so both share the 5 s.
        run: () => Promise.all([sessionManager.shutdown(), projectTerminals.shutdown()]),
      },
      {
        failure: "Failed to flush pending repository writes before quit",
        limitMs: 10_000,
        run: () => repository.flushPendingFileWrites(),
      },
      { failure: "Failed to stop HTTP API service", limitMs: 2000, run: () => webAccess.close() },
      { failure: "Failed to close the database before quit", limitMs: 2000, run: () => repository.close() },
    ]),
  );

  // Needs every service above, as requests are answered from here on. A main window opened earlier
  // may have some waiting already.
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
      applyWebAccess,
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
  // Nobody at the desktop waits for it, and a taken port keeps nobody from working.
  void applyWebAccess(repository.getSettings());
  // A function, so the data is read when the page asks for it: a later call gets the state of that
  // moment. Archived projects and threads are included, and the threads carry their run state.
  return () => ({
    settings: repository.getSettings(),
    workspaces: repository.listWorkspaces(),
    projects: repository.listProjects({ includeArchived: true }),
    threads: repository.listThreads({ includeArchived: true }).map((thread) => sessionManager.withRunState(thread)),
  });
}
