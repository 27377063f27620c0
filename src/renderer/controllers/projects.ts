/*
 * Carries out what the user does with projects: adding, renaming, archiving, removing, moving and
 * changing settings. Adding a project by any route ends in open, which restores or moves it where
 * needed, merges it into the catalog and selects it. The other actions send a request and merge
 * the returned record or reload the lists. Input that cannot be used is thrown as a Refusal before
 * the request it was meant for. The stores are shared with the rest of the app, so values that
 * must not change during a wait are read before it.
 */
import { readEditedEnvText } from "../../shared/envText.ts";
import { isGitRemoteUrl, sanitizeProjectName } from "../../shared/projectNames.ts";
import type { Project, WebLink } from "../../shared/records/index.ts";
import { lastPathSegment } from "../../shared/text.ts";
import { normalizeWebUrl } from "../../shared/urls.ts";
import { askConfirm } from "../../ui/index.ts";
import type { App, ProjectSettingsDraft, ProjectsController } from "../app.ts";
import { repairSelection } from "../state/repairSelection.ts";
import type { Dialog } from "../state/stores.ts";
import { joinCalls } from "./joinCalls.ts";
import { Refusal } from "./refusal.ts";

export function createProjects(app: App): ProjectsController {
  const { api, stores } = app;
  const { catalog, selection } = stores;
  const projectOf = (id: string) => catalog.get().projects.find((project) => project.id === id);
  // Number of the latest openSettings call; a call that finds a higher number after its wait gives
  // up.
  let lastOpened = 0;

  /** The folder that new projects and clones are made in. The first time, the user is asked for it. */
  async function projectDirectory(): Promise<string | undefined> {
    const known = stores.settings.get().current.defaultProjectDirectory.trim();
    if (known) return known;
    const agreed = await askConfirm({
      title: "Where do your projects live?",
      message: "New projects and clones are made in one folder. Choose it once; it is kept in the settings.",
      confirmLabel: "Choose Folder",
    });
    // A no to the question gives false and skips the picker; that and a cancelled picker both end
    // as undefined.
    const chosen = agreed && (await api.projects.pickPath());
    if (!chosen) return undefined;
    // The settings returned by the core go into the store, so the next call finds the folder and
    // does not ask.
    stores.settings.set({ current: await api.settings.set({ defaultProjectDirectory: chosen }) });
    return chosen;
  }

  // Without a folder the dialog stays closed and nothing is reported: the user has just declined
  // to choose one.
  async function startIn(dialog: Dialog) {
    if (await projectDirectory()) stores.dialog.set({ open: dialog });
  }

  // Unlike startIn, this throws when there is no folder, because its callers are about to make
  // something and cannot go on.
  async function requireDirectory(): Promise<string> {
    const directory = await projectDirectory();
    if (!directory) throw new Refusal("Set a default project directory in Settings first.");
    return directory;
  }

  /**
   * Opens a project that the core has just added or found again, in the workspace that was selected when that began.
   * The project exists by now, so what fails here is told by itself and not as a failure to add it.
   */
  async function open(added: Project, workspaceId: string | null) {
    const { id } = added;
    let project = added;
    if (project.archivedAt) {
      const restored = api.projects.archive({ id, archived: false });
      // After a failed restore the record as it was is used, and the project is opened all the
      // same.
      project = (await app.report("Restore project failed: ", restored)) ?? project;
    }
    // A null workspace means none was selected, so the project stays where the core put it.
    if (workspaceId && project.workspaceId !== workspaceId) {
      const moved = api.projects.update({ id, workspaceId });
      project = (await app.report("Move workspace failed: ", moved)) ?? project;
    }
    app.load.mergeProject(project);
    // The merge has to come first, because the repair looks the project up in the catalog. After a
    // failed move the wanted workspace does not match the project, and the repair settles on one
    // that fits.
    app.selection.select(repairSelection(catalog.get(), { workspaceId, projectId: id, threadId: null }));
  }

  /** A project's record has changed; the selected workspace follows when it is the open one. */
  function take(project: Project) {
    app.load.mergeProject(project);
    // Only the project id is passed: the workspace follows from the merged record and the open
    // thread is kept.
    if (selection.get().projectId === project.id) app.selection.select({ projectId: project.id });
  }

  return {
    startNew: () => startIn({ kind: "newProject" }),
    startImport: () => startIn({ kind: "importProject" }),

    openFromFolder: joinCalls(async () => {
      // Read before the picker opens, so that switching workspaces meanwhile does not change where
      // the project goes.
      const { workspaceId } = selection.get();
      const path = await api.projects.pickPath();
      if (!path) return;
      // The catalog also holds archived projects, so a folder known from the archive is opened
      // again and not created twice.
      const known = catalog.get().projects.find((project) => project.path === path);
      await open(known ?? (await api.projects.create({ name: lastPathSegment(path), path })), workspaceId);
    }),

    createNew: joinCalls(async ({ name: typed, monorepo, templateIds }) => {
      const { workspaceId } = selection.get();
      const parentDir = await requireDirectory();
      // A name can be typed and still have nothing usable left after cleaning; the check is
      // therefore on the cleaned name.
      const name = sanitizeProjectName(typed);
      if (!name) throw new Refusal("Project name is required and cannot contain path separators.");
      if (!monorepo && templateIds.length > 1) throw new Refusal("Select only one template when Monorepo is off.");
      const project = await api.projects.createInDirectory({ name, parentDir, monorepo, templateIds });
      const ts = new Date().toISOString();
      // Unless the core has told more by now.
      stores.projects.patch(project.id, ({ setupEvent }) => ({
        setupEvent: setupEvent ?? {
          projectId: project.id,
          phase: "creating_folder",
          status: "running",
          message: "Creating folder...",
          ts,
        },
      }));
      await open(project, workspaceId);
    }),

    importFromPath: joinCalls(async (path) => {
      const { workspaceId } = selection.get();
      await open(await api.projects.importFromPath({ path }), workspaceId);
    }),

    cloneFromUrl: joinCalls(async (typed) => {
      const { workspaceId } = selection.get();
      const url = typed.trim();
      if (!isGitRemoteUrl(url)) throw new Refusal("Paste a valid git repository URL to clone.");
      // The request carries no folder, so the result is not used; the call is here to ask for a
      // folder and to stop the clone without one.
      await requireDirectory();
      await open(await api.projects.cloneFromGitUrl({ url }), workspaceId);
    }),

    async rename(id, typed) {
      const name = typed.trim();
      // A blank or unchanged name ends the edit without a request.
      if (name && name !== projectOf(id)?.name) app.load.mergeProject(await api.projects.update({ id, name }));
    },

    async setArchived({ id }, archived) {
      app.load.mergeProject(await api.projects.archive({ id, archived }));
      if (archived) {
        // A new thread being started in the archived project is given up; one in another project
        // stays.
        stores.shell.set(({ newThreadProjectId: open }) => ({ newThreadProjectId: open === id ? null : open }));
        // This runs after the merge, so the repair sees the project as archived and picks another
        // if it was the open one.
        app.selection.select(repairSelection(catalog.get(), selection.get()));
      }
      await app.load.refresh();
    },

    remove: joinCalls(async (id) => {
      // The name is taken before the deletion, as both the question and the later log line need
      // it.
      const name = projectOf(id)?.name;
      const agreed = await askConfirm({
        title: `Remove ${name ? `"${name}"` : "this project"} from Vantorel?`,
        message: "This removes its app settings and threads. Project files on disk are not deleted.",
        confirmLabel: "Remove",
        danger: true,
      });
      if (!agreed) return false;
      stores.projects.patch(id, { removing: true });
      // The mark is cleared on success and failure alike. A failure still reaches the caller, and
      // the log line and the closing of the dialog are then skipped.
      await api.projects.delete({ id }).finally(() => stores.projects.patch(id, { removing: false }));
      app.log(`Project removed: ${name ?? id}`);
      const isItsOwn = (dialog: Dialog | null) => dialog?.kind === "projectSettings" && dialog.projectId === id;
      stores.dialog.set(({ open }) => ({ open: isItsOwn(open) ? null : open }));
      // Not awaited: the project is already gone, so a failed reload is reported separately and
      // the removal still returns true.
      void app.report("Load projects failed: ", app.load.refresh());
      return true;
    }),

    async openSettings(projectId = selection.get().projectId ?? undefined) {
      if (!projectId) return;
      const turn = ++lastOpened;
      if (!stores.projects.of(projectId).settings) await app.load.projectSettings(projectId);
      // If settings for "old" are slow and those for b were asked for later, "old" holds turn 1
      // while the counter is at 2, and it stops here.
      if (turn !== lastOpened) return;
      if (selection.get().projectId !== projectId) app.selection.select({ projectId });
      stores.dialog.set({ open: { kind: "projectSettings", projectId } });
    },

    saveSettings: joinCalls(async (projectId, draft) => {
      // The whole draft is read before the first request, so a mistake in the links also keeps the
      // name from being saved.
      const values = readDraft(draft, stores.projects.of(projectId).settings?.envVars ?? {});
      const { name, envVars, webLinks } = values;
      const { color, workspaceId } = draft;
      take(await api.projects.update({ id: projectId, name, color, ...(workspaceId && { workspaceId }) }));
      const settings = await api.projectSettings.set({ projectId, envVars, webLinks });
      const previewUrl = settings.lastDetectedPreviewUrl;
      // The preview address is patched only when the core has one; otherwise the address in the
      // store stays.
      stores.projects.patch(projectId, { settings, ...(previewUrl && { previewUrl }) });
    }),

    async moveToWorkspace(id, workspaceId) {
      if (workspaceId) take(await api.projects.update({ id, workspaceId }));
    },
  };
}

/** What a draft of project settings says, or a refusal that names what is wrong in it. */
function readDraft(draft: ProjectSettingsDraft, storedEnv: Readonly<Record<string, string>>) {
  const refuse = (what: unknown, place: string) => new Refusal(`Project settings save failed: ${what}`, place);
  const name = draft.name.trim();
  if (!name) throw refuse("project name is required.", "general");
  try {
    return { name, envVars: readEditedEnvText(draft.envText, storedEnv), webLinks: readWebLinks() };
  } catch (error) {
    // Refusals about links already name their place and pass unchanged. Anything else was thrown
    // while reading the environment text and is given the place "env".
    throw error instanceof Refusal ? error : refuse(error, "env");
  }

  function readWebLinks(): WebLink[] {
    return draft.webLinks.flatMap((link, index) => {
      const [name, address] = [link.name.trim(), link.url.trim()];
      // A row with both fields empty is dropped, but it keeps its position in the count used by
      // the next message.
      if (!name && !address) return [];
      if (!name || !address) throw refuse(`web link ${index + 1} needs both name and URL.`, "links");
      const url = normalizeWebUrl(address);
      if (!url) throw refuse(`web link "${name}" has an invalid URL.`, "links");
      // A stored link keeps its id; a new row arrives with a blank one and gets a random id.
      return [{ id: link.id.trim() || `link-${crypto.randomUUID()}`, name, url }];
    });
  }
}
