/*
 * Creates, renames, recolours and deletes workspaces. A change goes to the api first and the
 * catalog is refreshed afterwards, so nothing here writes to the store itself. All but creation
 * look the workspace up in the catalog as it stands when the call begins, and end quietly if the
 * id is not there.
 */
import { isSameColor } from "../../shared/colors.ts";
import { DEFAULT_COLOR } from "../../shared/defaults.ts";
import { askConfirm, askText } from "../../ui/index.ts";
import type { App, WorkspacesController } from "../app.ts";
import { joinCalls } from "./joinCalls.ts";
import { Refusal } from "./refusal.ts";

export function createWorkspaces(app: App): WorkspacesController {
  const { api, stores } = app;
  const workspaceOf = (id: string) => stores.catalog.get().workspaces.find((workspace) => workspace.id === id);

  async function show(workspaceId: string) {
    // The catalog is reloaded before the new id is selected, so the selection can find it.
    await app.load.refresh();
    await app.selection.selectWorkspace(workspaceId);
  }

  return {
    /** Done as soon as the workspace exists: a failure after that must not invite anybody to create it again. */
    create: joinCalls(async ({ name: typed, color, moveProjectIds }) => {
      const name = typed.trim();
      if (!name) throw new Refusal("Workspace name is required.");
      const created = { name, icon: "grid", color: color.trim() || DEFAULT_COLOR, moveProjectIds };
      const { id } = await api.workspaces.create(created);
      // Not awaited: the refresh and the switch go on after `create` has resolved.
      void app.report("Workspace switch failed: ", show(id));
    }),

    async rename(id) {
      const workspace = workspaceOf(id);
      if (!workspace) return;
      const typed = await askText({ title: "Rename workspace", label: "Name", value: workspace.name });
      const name = typed?.trim();
      // No answer, nothing but blanks and the old name end here alike; " Work " for "Work" is no
      // change.
      if (!name || name === workspace.name.trim()) return;
      await api.workspaces.update({ id, name });
      await app.load.refresh();
    },

    async setColor(id, typed) {
      const color = typed.trim();
      const workspace = workspaceOf(id);
      if (!workspace || !color || isSameColor(workspace.color, color)) return;
      await api.workspaces.update({ id, color });
      await app.load.refresh();
    },

    remove: joinCalls(async (id) => {
      const workspace = workspaceOf(id);
      if (!workspace) return;
      // Settled before the question is asked. The list cannot be empty here, as the workspace was
      // just found in it.
      if (stores.catalog.get().workspaces.length === 1) return app.log("Cannot delete the last workspace.");
      const agreed = await askConfirm({
        title: `Delete workspace "${workspace.name}"?`,
        message: "Projects in this workspace will be removed from Vantorel. Files on disk stay intact.",
        confirmLabel: "Delete",
        danger: true,
      });
      if (!agreed) return;
      await api.workspaces.delete({ id });
      await app.load.refresh();
    }),
  };
}
