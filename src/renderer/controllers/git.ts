/*
 * Carries out the git actions of a window on the selected project and keeps the project store in
 * step with the repository. Most operations go through `run`, which holds a lock shared by all
 * projects, fixes the project at the start and releases the lock at the end, whatever happened.
 * After git has answered, the snapshot is read again, and answers that a newer request has
 * overtaken are dropped. The main window also refreshes on its own, when it gets the focus or an
 * agent's run ends, and keeps the popped-out git window on the selected project.
 */
import { formatMergeConflictPrompt, isConflictFile, NOTHING_STAGED, unquotePath } from "../../shared/git.ts";
import { getDefaultComposerOptions } from "../../shared/harness/options.ts";
import type { ComposerOptions, GitCommandResult } from "../../shared/records/index.ts";
import { askConfirm } from "../../ui/index.ts";
import type { App, GitController } from "../app.ts";
import { createNewest } from "./newest.ts";

/**
 * Milliseconds that the mark of a fresh repository stays on.
 */
const INIT_FLASH = 520;
const HISTORY_LIMIT = 120;

export function createGit(app: App): GitController {
  const { api, mode, stores } = app;
  const { projects, selection, shell } = stores;
  // Snapshots and diffs are counted apart, so a new request of one kind doesn't make an answer of
  // the other look old.
  const newestSnapshot = createNewest();
  const newestDiff = createNewest();
  // Resolving conflicts doesn't go through `run`, so it needs a guard of its own against a second
  // call.
  let resolving = false;

  /** Reads the state after an operation. Should that fail, the operation has still done its work. */
  const readAgain = (projectId: string) => app.report("Git refresh failed: ", controller.refresh(projectId));

  /** Answers what git says; its refusals are logged. */
  async function ask(name: string, request: Promise<GitCommandResult>): Promise<GitCommandResult> {
    const result = await request;
    // Progress that git has written over is gone from a terminal, too.
    const words = result.stderr.replace(/[^\n]*\r(?!\n)/g, "");
    // "Fetching 1/2\rno network" is logged as "Git fetch failed. no network". Without any words
    // the line ends at the full stop.
    if (!result.ok) app.log(`Git ${name} failed.${words && ` ${words}`}`);
    return result;
  }

  /** One operation at a time. Its project stays the one that was selected when it began. */
  async function run<Result>(
    name: string,
    failure: string,
    work: (projectId: string) => Promise<Result>,
  ): Promise<Result | undefined> {
    // Nothing is awaited between looking at `busy` and setting it, so two calls made together
    // cannot both get in. Callers get undefined when the work wasn't started and also when it
    // threw.
    const { projectId } = selection.get();
    if (!projectId || stores.git.get().busy) return undefined;
    stores.git.set({ busy: name });
    const result = await app.report(failure, () => work(projectId));
    // Reached after a failure too, because `app.report` logs a rejected request and answers
    // undefined instead of throwing.
    stores.git.set({ busy: null, progress: null, writingMessage: false });
    return result;
  }

  const runOne = (
    name: string,
    failure: string,
    request: (project: { projectId: string }) => Promise<GitCommandResult>,
  ): Promise<GitCommandResult | undefined> =>
    run(name, failure, async (projectId) => {
      // A refusal is an ordinary answer, so the state is still read again after it. A request that
      // rejects skips the refresh and is logged with `failure`.
      const result = await ask(name, request({ projectId }));
      await readAgain(projectId);
      return result;
    });

  const projectName = (projectId: string) => stores.catalog.get().projects.find(({ id }) => id === projectId)?.name;

  const controller: GitController = {
    refresh: (projectId) =>
      newestSnapshot(projectId, api.git.getSnapshot({ projectId }), (git) => {
        // The selection is looked at when the answer arrives, not when it was asked for. The file
        // stays selected while it is listed; otherwise the first one takes its place, or null when
        // there are no files.
        projects.patch(projectId, ({ selectedGitFile }) => {
          const { files } = git.state;
          const selected = files.find((file) => file.path === selectedGitFile) ?? files[0];
          return { git, selectedGitFile: selected?.path ?? null };
        });
      }),

    async refreshNow() {
      const { projectId } = selection.get();
      const { busy, refreshing } = stores.git.get();
      // A running operation reads the state itself when it is done, so nothing is asked for
      // meanwhile.
      if (!projectId || busy || refreshing) return;
      stores.git.set({ refreshing: true });
      await readAgain(projectId);
      stores.git.set({ refreshing: false });
    },

    async fetch() {
      await runOne("fetch", "Git fetch failed: ", api.git.fetch);
    },

    async sync() {
      await runOne("sync", "Git sync failed: ", api.git.sync);
    },

    async stage(path) {
      // Without a path the request covers all files; the name tells the two apart in `busy` and in
      // the log.
      const name = path ? "stage" : "stage-all";
      await runOne(name, "Git stage failed: ", (project) => api.git.stage({ ...project, path }));
    },

    async unstage(path) {
      const name = path ? "unstage" : "unstage-all";
      await runOne(name, "Git unstage failed: ", (project) => api.git.unstage({ ...project, path }));
    },

    async discardUnstaged() {
      const { projectId } = selection.get();
      const agreed = await askConfirm({
        title: "Discard all unstaged and untracked changes?",
        message: "Staged changes will be kept.",
        confirmLabel: "Discard",
        danger: true,
      });
      // The answer was about the project that the question was asked in.
      if (!agreed || projectId !== selection.get().projectId) return;
      await runOne("discard-unstaged", "Git discard failed: ", api.git.discard);
    },

    async commit() {
      await run("commit", "Git commit failed: ", async (projectId) => {
        // A blank message is left out of the request altogether, and `writingMessage` is on for as
        // long as the commit then runs.
        const message = projects.of(projectId).commitMessage.trim();
        stores.git.set({ writingMessage: !message });
        const request = api.git.commit({ projectId, ...(message && { message }) });
        const { ok } = await ask("commit", request);
        // Cleared only after git has agreed, so a refused or failed commit leaves the text as it
        // was typed.
        if (ok) projects.patch(projectId, { commitMessage: "" });
        await readAgain(projectId);
      });
    },

    async pushAll() {
      // Decided by the loaded snapshot: without one, or outside a repository, nothing is started
      // or logged.
      if (!projects.of(selection.get().projectId).git?.state.insideRepo) return;
      await run("push-sequence", "Git push failed: ", async (projectId) => {
        const { git } = api;
        // All five steps run under one lock, so no other operation can slip in between. None gets
        // more than the project id: everything is staged, and the commit carries no message, not
        // even one that has been typed.
        const steps = [
          { label: "Refresh", name: "fetch", request: git.fetch },
          { label: "Pull", name: "pull", request: git.pull },
          { label: "Stage", name: "stage-all", request: git.stage },
          { label: "Commit", name: "commit", request: git.commit },
          { label: "Push", name: "push", request: git.push },
        ];
        for (const [index, { label, name, request }] of steps.entries()) {
          // The index starts at zero, so the third step shows as "Stage 3/5".
          stores.git.set({ progress: `${label} ${index + 1}/${steps.length}` });
          const { ok, stderr } = await ask(name, request({ projectId }));
          // Done before the decision to stop, so the state is also fresh after the step that
          // failed.
          await readAgain(projectId);
          // With nothing to commit, earlier commits may still have to be pushed.
          if (!ok && !(name === "commit" && stderr.includes(NOTHING_STAGED))) return;
        }
      });
    },

    async init() {
      const { projectId } = selection.get();
      const { git } = projects.of(projectId);
      if (!projectId || !git || git.state.insideRepo) return;
      const result = await runOne("init", "Git init failed: ", api.git.init);
      if (!result?.ok) return;
      projects.patch(projectId, { gitInitFlash: true });
      // Takes the mark off the project it was set on, even if another is selected by then.
      setTimeout(() => projects.patch(projectId, { gitInitFlash: false }), INIT_FLASH);
    },

    async switchOrCreateBranch(text) {
      const branch = text.trim();
      const state = projects.of(selection.get().projectId).git?.state;
      if (!state?.insideRepo) return false;
      if (!branch || /\s/.test(branch)) {
        app.log(branch ? "Branch name cannot contain spaces." : "Branch name is required.");
        return false;
      }
      // Whether the branch exists is read from the last snapshot; git isn't asked first.
      const result = state.branches.some(({ name }) => name === branch)
        ? await runOne("checkout", "Checkout failed: ", (project) => api.git.checkoutBranch({ ...project, branch }))
        : await runOne("create-branch", "Branch change failed: ", (project) =>
            api.git.createBranch({ ...project, branch, checkout: true }),
          );
      // True means that git has answered, which includes a refusal, logged by `ask`. False means
      // that the operation couldn't start or its request failed.
      return result !== undefined;
    },

    selectFile(projectId, path) {
      projects.patch(projectId, { selectedGitFile: path });
    },

    async loadDiff(projectId) {
      const path = projects.of(projectId).selectedGitFile;
      if (!path) return;
      // Failures become a value with the same path, so the diff area can show them and this
      // promise doesn't reject.
      const request = api.git.getDiff({ projectId, path }).then(
        ({ ok, diff, stderr }) => (ok ? { path, text: diff } : { path, error: stderr }),
        (error) => ({ path, error: String(error) }),
      );
      // If another file was selected and asked for in the meantime, this answer is dropped.
      await newestDiff(projectId, request, (diff) => projects.patch(projectId, { diff }));
    },

    async toggleHistory() {
      const { projectId } = selection.get();
      if (!projectId) return;
      const open = !projects.of(projectId).history.open;
      // `loading` goes with `open`: opening shows the earlier commits while new ones are on their
      // way, and closing asks for nothing.
      projects.patch(projectId, ({ history }) => ({ history: { ...history, open, loading: open } }));
      if (!open) return;
      const commits = await app.report(
        "Git shared history failed: ",
        api.git.getSharedHistory({ projectId, limit: HISTORY_LIMIT }),
      );
      // Starts from the history as it is now, so one that was closed during the request stays
      // closed. After a failure the earlier commits are kept.
      projects.patch(projectId, ({ history }) => ({
        history: { ...history, commits: commits ?? history.commits, loading: false },
      }));
    },

    async resolveConflicts() {
      const { projectId } = selection.get();
      const files = projects.of(projectId).git?.state.files.filter(isConflictFile) ?? [];
      if (!projectId || files.length === 0 || resolving) return;
      // Set before the first await, so a second call finds it and creates no second thread.
      resolving = true;
      await app.report("Open merge conflict thread failed: ", async () => {
        const thread = await api.threads.create({
          projectId,
          title: `Resolve merge conflicts (${files.length})`,
          harnessId: "codex",
          provider: "codex",
        });
        const options: ComposerOptions = {
          ...getDefaultComposerOptions(stores.settings.get().current, "codex"),
          collaborationMode: "coding",
        };
        // Opening the thread starts its agent, which must have the same options as its first prompt.
        stores.drafts.patch(thread.id, { options });
        // The thread goes into the catalog before it is opened, without waiting for the core to
        // announce it.
        app.load.mergeThread(thread);
        app.selection.openThread(projectId, thread.id);
        // Git puts unusual file names in quotes with escapes; the agent needs the names as they
        // are on disk.
        const input = formatMergeConflictPrompt(files.map(({ path }) => unquotePath(path)));
        const prompt = { id: crypto.randomUUID(), input, attachments: [], skills: [], options };
        await app.composer.sendPrompt(thread.id, prompt);
      });
      resolving = false;
    },

    async togglePopout() {
      const { projectId } = selection.get();
      // The flag follows what has really happened: when opening or closing fails, it stays as it
      // was.
      if (shell.get().gitPopoutOpen) {
        const closed = await app.report("Git pop-out close failed: ", api.git.closePopout());
        if (closed) shell.set({ gitPopoutOpen: false });
      } else if (projectId) {
        const request = api.git.openPopout({ projectId, projectName: projectName(projectId) });
        if (await app.report("Git pop-out failed: ", request)) shell.set({ gitPopoutOpen: true });
      }
    },
  };

  if (mode.kind === "main") {
    api.git.onEvent(() => shell.set({ gitPopoutOpen: false }));
    // The git window goes along with the selected project.
    selection.subscribe(({ projectId }, before) => {
      // Moving between threads of one project changes the selection too, but needs no request.
      if (!projectId || projectId === before.projectId || !shell.get().gitPopoutOpen) return;
      const request = api.git.openPopout({ projectId, projectName: projectName(projectId), focus: false });
      void app.report("Git pop-out sync failed: ", request);
    });
    // Whoever comes back from an editor or a terminal may have changed files there,
    globalThis.addEventListener?.("focus", () => {
      // While an operation is running this refresh is left out, as the operation ends with one of
      // its own.
      const { projectId } = selection.get();
      if (projectId && !stores.git.get().busy) void readAgain(projectId);
    });
    // and so has an agent that has finished.
    api.sessions.onEvent(({ threadId, data }) => {
      // Events come for the threads of all projects. Only the end of a run in the selected project
      // is worth a snapshot, and a thread that the catalog doesn't know is passed over.
      if (data?.runState !== "idle") return;
      const thread = stores.catalog.get().threads.find(({ id }) => id === threadId);
      if (thread && thread.projectId === selection.get().projectId) void readAgain(thread.projectId);
    });
  }
  return controller;
}
