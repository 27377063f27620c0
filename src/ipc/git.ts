/*
 * Answers the git requests of pages by handing them to gitService. Pages name a project by its id
 * and never a folder; the id is turned into the folder here, before git is asked. The two popout
 * requests touch no repository: they open and close a window of the desktop.
 */
import { type Handlers, projectFolder, type Surroundings } from "./surroundings.ts";

/** Git in a project's folder. Git's own failures come back in the answers. */
export function gitHandlers(core: Surroundings): Pick<Handlers, "git"> {
  const { gitService, windows } = core;
  // Looked up anew for each request. An unknown id throws here, so gitService is never called with
  // a folder that belongs to no project.
  const folderOf = (projectId: string) => projectFolder(core, projectId);
  return {
    git: {
      getState: ({ projectId }) => gitService.getState(folderOf(projectId)),
      getSnapshot: ({ projectId }) => gitService.getSnapshot(folderOf(projectId)),
      getDiff: ({ projectId, path }) => gitService.getDiff(folderOf(projectId), path),
      getOutgoingCommits: ({ projectId }) => gitService.getOutgoingCommits(folderOf(projectId)),
      getIncomingCommits: ({ projectId }) => gitService.getIncomingCommits(folderOf(projectId)),
      getSharedHistory: ({ projectId, limit }) => gitService.getSharedHistory(folderOf(projectId), limit),
      fetch: ({ projectId }) => gitService.fetch(folderOf(projectId)),
      pull: ({ projectId }) => gitService.pull(folderOf(projectId)),
      push: ({ projectId }) => gitService.push(folderOf(projectId)),
      sync: ({ projectId }) => gitService.sync(folderOf(projectId)),
      stage: ({ projectId, path }) => gitService.stage(folderOf(projectId), path),
      unstage: ({ projectId, path }) => gitService.unstage(folderOf(projectId), path),
      discard: ({ projectId, path }) => gitService.discard(folderOf(projectId), path),
      commit: ({ projectId, message }) => gitService.commit(folderOf(projectId), message),
      resolveConflictsAi: ({ projectId }) => gitService.resolveConflictsAi(folderOf(projectId)),
      init: ({ projectId }) => gitService.init(folderOf(projectId)),
      checkoutBranch: ({ projectId, branch }) => gitService.checkoutBranch(folderOf(projectId), branch),
      createBranch: ({ projectId, branch, checkout }) => gitService.createBranch(folderOf(projectId), branch, checkout),
      // The answer waits until opening has finished, and a failure to open rejects the request
      // instead of answering ok.
      async openPopout(target) {
        await windows.git.open(target);
        return { ok: true };
      },
      closePopout() {
        windows.git.close();
        return { ok: true };
      },
    },
  };
}
