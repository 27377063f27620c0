/*
 * Answers requests about settings, permissions, skills and updates. Both ways of changing
 * settings, saving them whole or setting only the permission mode, store first and then go through
 * announce, so the permission engine, the web access and the open windows follow what was really
 * stored. Skill documents are read and written only with the current project folders at hand, and
 * the rest is passed on to its service.
 */
import { readSkillDocument, writeSkillDocument } from "../services/project/files/skillDocuments.ts";
import { withoutServiceFields } from "../services/store/settings.ts";
import type { AppSettings } from "../shared/records/index.ts";
import type { Handlers, Surroundings } from "./surroundings.ts";

/** What the user sets for the whole application: settings, permissions, web access, skills, updates. */
export function settingsHandlers({
  applyWebAccess,
  broadcasts,
  permissionEngine,
  repository,
  sessionManager,
  updater,
  webAccess,
  windows,
}: Surroundings): Pick<Handlers, "settings" | "permissions" | "skills" | "updates"> {
  /** Everybody follows at once but the web access, which may have to start anew. */
  function announce(settings: AppSettings): AppSettings {
    permissionEngine.setMode(settings.permissionMode);
    applyWebAccess(settings);
    broadcasts.settingsChanged(settings);
    return settings;
  }

  // Leaves archived projects out, and is read for each request, so archiving a project closes its
  // skill documents from the next request on.
  const projectFolders = () => repository.listProjects().map((project) => project.path);

  return {
    settings: {
      get: () => repository.getSettings(),
      // Fields that belong to the services are dropped before storing. A page that saves an old
      // draft therefore can't undo a browser pairing made since.
      set: (update) => announce(repository.setSettings(withoutServiceFields(update))),
      getHttpPairingStatus: () => webAccess.getPairingStatus(),
      createHttpPairingCode: () => webAccess.createPairingCode(),
      removeHttpSession: (token) => webAccess.removeSession(String(token)),
      getHttpAccessUrls: (settings) => webAccess.getReachableUrls(settings),
      async openWindow() {
        await windows.settings.open();
        return { ok: true };
      },
    },

    permissions: {
      evaluate: (request) => permissionEngine.evaluate(request),
      setMode({ mode }) {
        // Only the mode is given, but the repository answers with the whole settings, which
        // announce needs for the web access and the windows.
        announce(repository.setSettings({ permissionMode: mode }));
        return { ok: true };
      },
      getMode: () => permissionEngine.getMode(),
    },

    skills: {
      list: (options) => sessionManager.listSkills(options?.projectId),
      setEnabled: async ({ path, enabled }) => ({
        ok: await sessionManager.setSkillEnabled(path, enabled),
      }),
      readDocument: ({ path }) => readSkillDocument(path, projectFolders()),
      writeDocument: ({ path, content }) => writeSkillDocument(path, content, projectFolders()),
    },

    updates: {
      check: () => updater.checkForUpdates(),
      apply: () => updater.applyUpdate(),
    },
  };
}
