/*
 * Answers requests about projects, workspaces, project settings and the terminals of project
 * actions. Records live in the repository, while files, git and terminals are reached through
 * services that want a folder, so most requests first turn a project id into its folder. Importing
 * and cloning share one path to registration, which keeps a folder from being registered twice.
 * Whatever removes a project first ends the sessions and terminals that run in it.
 */
import { mkdir } from "node:fs/promises";
import { basename } from "node:path";
import { readProjectFile, writeProjectFile } from "../services/project/files/content.ts";
import { createProjectFolder, deleteProjectPath, renameProjectPath } from "../services/project/files/entries.ts";
import { listProjectDirectory, listProjectFiles } from "../services/project/files/listing.ts";
import { normalizePath } from "../services/project/files/paths.ts";
import { createProjectInDirectory } from "../services/project/scaffold/createProject.ts";
import type { Project } from "../shared/records/index.ts";
import { type Handlers, projectFolder, type Surroundings } from "./surroundings.ts";

/** Registered projects, their folders and files, and the actions that run in them. */
export function projectHandlers(
  core: Surroundings,
): Pick<Handlers, "projects" | "workspaces" | "projectSettings" | "projectTerminal"> {
  const { broadcasts, gitService, host, projectTerminals, repository, sessionManager, systemTerminals, windows } = core;
  const folderOf = (projectId: string) => projectFolder(core, projectId);
  // Read at each use, so a changed setting counts at once. A setting of blanks becomes an empty
  // string, which the callers take as not set.
  const defaultFolder = () => repository.getSettings().defaultProjectDirectory.trim();

  // Expects a path that is already normalized; the stored one is normalized here for the
  // comparison. Archived projects are searched too, or importing their folder would register it a
  // second time.
  const findByPath = (path: string) =>
    repository.listProjects({ includeArchived: true }).find((project) => normalizePath(project.path) === path);

  /** Looks once more: another request may have registered the folder while git was asked. */
  const register = (path: string, name?: string): Project =>
    findByPath(path) ?? repository.createProject({ name: name?.trim() || basename(path), path });

  /** Nothing may go on writing for a project that is being removed. */
  function endWorkIn(projectId: string): void {
    sessionManager.disposeProject(projectId);
    projectTerminals.disposeProject(projectId);
  }

  return {
    projects: {
      list: (options) => repository.listProjects(options),
      create: (project) => repository.createProject(project),
      createInDirectory: (request) =>
        createProjectInDirectory(request, {
          createProject: repository.createProject,
          onSetupEvent: broadcasts.projectSetupEvent,
        }),

      async listGitRepositories() {
        const folder = defaultFolder();
        // No default folder means an empty list, so a page can ask before anything is set up.
        return folder ? gitService.discoverRepositories(folder) : [];
      },

      async importFromPath({ path, name }) {
        if (!path.trim()) throw new Error("Project path is required.");
        // Blanks go before normalizing, so " /a/b/ " and "/a/b" lead to the same project.
        const folder = normalizePath(path.trim());
        const known = findByPath(folder);
        // A known folder is answered without asking git, even when its project is archived, and
        // the name in the request is ignored.
        if (known) return known;
        // Other requests can run during this wait, so the search above may be out of date
        // afterwards; register therefore searches again.
        const { insideRepo } = await gitService.getState(folder);
        if (!insideRepo) throw new Error("Selected folder is not a git repository.");
        return register(folder, name);
      },

      async cloneFromGitUrl({ url, name }) {
        if (!url.trim()) throw new Error("Repository URL is required.");
        const parent = defaultFolder();
        if (!parent) throw new Error("Set a default project directory in Settings first.");
        // Also makes missing parents, and does nothing when the folder is there.
        await mkdir(parent, { recursive: true });
        const { ok, path, stderr } = await gitService.cloneRepository(url, parent, name);
        // Git's own words reach the page; the fixed text stands in only when git said nothing.
        if (!ok) throw new Error(stderr || "Failed to clone repository.");
        // The path comes from the clone, not from the request, because the name may be absent. If
        // that folder is already registered, the existing project is answered.
        return register(normalizePath(path), name);
      },

      update: (project) => repository.updateProject(project),
      archive: ({ id, archived }) => repository.archiveProject(id, archived),
      delete({ id }) {
        // Work ends before the record goes, so no session or terminal is left writing for a
        // project that can't be found any more.
        endWorkIn(id);
        repository.deleteProject(id);
        return { ok: true };
      },

      pickPath: () => host.pickFolder("Select Project Folder"),
      async openTerminal({ projectId, terminalId }) {
        await systemTerminals.open(folderOf(projectId), terminalId);
        return { ok: true };
      },
      listSystemTerminals: () => systemTerminals.list(),
      /** Answers once the system has been asked; what it makes of it is its own affair. */
      async openFiles({ projectId }) {
        // Only a failure of the host to open the folder is logged and still answered with ok. An
        // unknown project throws before the catch is attached, so that request rejects.
        await host
          .openFolder(folderOf(projectId))
          .catch((error) => console.warn("A folder could not be opened", error));
        return { ok: true };
      },

      listFiles: ({ projectId, limit }) => listProjectFiles(folderOf(projectId), limit),
      listDirectory: ({ projectId, relativePath }) => listProjectDirectory(folderOf(projectId), relativePath),
      createFolder: ({ projectId, relativePath }) => createProjectFolder(folderOf(projectId), relativePath),
      renamePath: ({ projectId, fromRelativePath, toRelativePath }) =>
        renameProjectPath(folderOf(projectId), fromRelativePath, toRelativePath),
      deletePath: ({ projectId, relativePath }) => deleteProjectPath(folderOf(projectId), relativePath),
      readFile(file) {
        // The path is checked before the project is looked up, so a request with both wrong
        // complains of the path.
        const path = wantedPath(file);
        return readProjectFile(folderOf(file.projectId), path);
      },
      // What remains in file after content and createOnly are taken out is the project id and the
      // path under either of its names.
      writeFile({ content, createOnly, ...file }) {
        const path = wantedPath(file);
        return writeProjectFile(folderOf(file.projectId), path, content, { createOnly });
      },

      async openWebLink(link) {
        await windows.webLink.open(link);
        return { ok: true };
      },
      getWebLinkState: () => windows.webLink.state(),
    },

    workspaces: {
      list: () => repository.listWorkspaces(),
      create: (workspace) => repository.createWorkspace(workspace),
      update: (workspace) => repository.updateWorkspace(workspace),
      delete({ id }) {
        // Archived projects are included, since their sessions and terminals have to end as well.
        const projects = repository.listProjects({ includeArchived: true });
        // This has to come before the workspace is deleted, as the projects are found by its id.
        for (const project of projects) if (project.workspaceId === id) endWorkIn(project.id);
        repository.deleteWorkspace(id);
        return { ok: true };
      },
    },

    projectSettings: {
      get: ({ projectId }) => repository.getProjectSettings(projectId),
      set(update) {
        // Stored first: endRemovedActions is given only the project id, so it has to find for
        // itself which actions are left. With devCommands set to an empty list, a running action
        // of the project is ended.
        const settings = repository.setProjectSettings(update);
        projectTerminals.endRemovedActions(update.projectId);
        return settings;
      },
    },

    projectTerminal: {
      setActiveProject: ({ projectId }) => projectTerminals.setActiveProject(projectId),
      start: ({ projectId, commandId }) => projectTerminals.start(projectId, commandId),
      stop: ({ projectId, commandId }) => projectTerminals.stop(projectId, commandId),
      getState: ({ projectId }) => projectTerminals.getState(projectId),
      write: ({ projectId, commandId, data }) => projectTerminals.write(projectId, commandId, data),
      resize: ({ projectId, commandId, cols, rows }) => projectTerminals.resize(projectId, commandId, cols, rows),
    },
  };
}

function wantedPath({ relativePath, path }: { relativePath?: string; path?: string }): string {
  // Only a missing relativePath gives way to path. With relativePath "" and path "a.txt" the
  // result is "", which is refused below instead of reading a.txt.
  const wanted = relativePath ?? path;
  if (!wanted) throw new Error("File path is required.");
  return wanted;
}
