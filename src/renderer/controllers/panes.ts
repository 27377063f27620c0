/*
 * Switches the right pane and the pop-out windows and keeps the preview window on the page of the
 * selected project. A window that a user opens is marked in the shell store once the core has
 * agreed. In the main window `followPreview` runs after changes in four stores, the shell among
 * them, and sends the preview window on or closes it. It shares `shown` with the opening action,
 * so that the same page isn't sent twice in a row.
 */
import { normalizeWebUrl } from "../../shared/urls.ts";
import type { App, PanesController } from "../app.ts";
import { previewOf } from "../panes/previewOf.ts";

export function createPanes(app: App): PanesController {
  const { api, log, mode, report, stores } = app;
  const { catalog, projects, selection, settings, shell } = stores;

  const selectedProject = () => {
    const { projectId } = selection.get();
    const name = catalog.get().projects.find(({ id }) => id === projectId)?.name;
    return projectId ? { projectId, projectName: name } : {};
  };

  const preview = () => previewOf(projects.of(selection.get().projectId), settings.get().current);

  /** What the preview window was last sent to. */
  let shown = "";

  async function closePreviewWindow() {
    await api.preview.closePopout();
    // `report` gives nothing back for a failed request, so this value tells a closed window from a
    // failure.
    return true;
  }

  /** The preview window shows the selected project's page, and goes when that has no place in it. */
  function followPreview() {
    const { url, enabled, inApp } = preview();
    if (!enabled && shell.get().rightPane === "preview") shell.set({ rightPane: "none" });
    if (!shell.get().previewPopoutOpen) return;
    if (!enabled || !inApp) {
      // The mark goes first: this write runs `followPreview` again, which then stops at the check
      // above instead of closing a second time.
      shell.set({ previewPopoutOpen: false });
      void report("Preview close failed: ", closePreviewWindow);
      return;
    }
    const target = { url, ...selectedProject() };
    // Without a page the window keeps the last one. The stores also change for other reasons, and
    // an equal target isn't sent again.
    if (!url || shown === JSON.stringify(target)) return;
    shown = JSON.stringify(target);
    void report("Preview pop-out navigate failed: ", api.preview.navigate({ ...target, focus: false }));
  }

  const controller: PanesController = {
    togglePreview() {
      shell.set(({ rightPane }) => ({ rightPane: rightPane === "preview" ? "none" : "preview" }));
    },

    toggleGit() {
      shell.set(({ rightPane }) => ({ rightPane: rightPane === "git" ? "none" : "git" }));
      if (shell.get().rightPane === "git") void app.git.refreshNow();
    },

    async toggleCodeWindow() {
      if (mode.kind === "code") return;
      if (shell.get().codeWindowOpen) {
        const closed = await report("Code pop-out close failed: ", api.codePanel.closePopout());
        if (closed?.ok) shell.set({ codeWindowOpen: false });
        else if (closed) log("Code pop-out failed to close.");
        return;
      }
      // Comes before the request, so the pane is closed even when the window then fails to open.
      shell.set({ rightPane: "none" });
      const opened = await report("Code pop-out failed: ", api.codePanel.openPopout(selectedProject()));
      if (opened?.ok) shell.set({ codeWindowOpen: true });
      else if (opened) log("Code pop-out failed to open.");
    },

    async openPreviewPopout() {
      const { url, enabled, inApp } = preview();
      if (!url || !enabled) return;
      if (!inApp) return controller.openPreviewOutside();
      const target = { url, ...selectedProject() };
      if (!(await report("Preview pop-out failed: ", api.preview.openPopout(target)))) return;
      // Set before the mark, whose write runs `followPreview` in the main window: an equal target
      // isn't sent again, but if the selection moved while the window was opening, the new target
      // is.
      shown = JSON.stringify(target);
      shell.set({ previewPopoutOpen: true });
    },

    async closePreviewPopout() {
      if (await report("Preview close failed: ", closePreviewWindow)) shell.set({ previewPopoutOpen: false });
    },

    async openPreviewOutside() {
      const { url } = preview();
      if (url) await report("Preview open default failed: ", api.preview.openExternal({ url }));
    },

    async openPopoutDevTools() {
      await report("Preview DevTools failed: ", api.preview.openDevTools());
    },

    async openWebLink({ name, url: text }) {
      const url = normalizeWebUrl(text);
      if (!url) return log(`Invalid web link URL for "${name}".`);
      const { projectName } = selectedProject();
      // A name of nothing but blanks is sent as `undefined`.
      const request = api.projects.openWebLink({ url, name: name.trim() || undefined, projectName, focus: true });
      await report("Open web link failed: ", request);
    },

    async openExternal(url) {
      await report("Open link failed: ", api.preview.openExternal({ url }));
    },
  };

  if (mode.kind === "main") {
    // The selection gives the project, its entry the page, the settings the kind of browser, and
    // the shell whether pane or window is open. A change in one of them can move or close the
    // preview.
    for (const store of [selection, projects, settings, shell]) store.subscribe(followPreview);
  }
  return controller;
}
