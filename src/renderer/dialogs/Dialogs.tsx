/*
 * Draws at most one dialog, chosen by the record in the dialog store. Opening one means putting a
 * record there; closing puts null in its place. Each dialog receives a close function bound to the
 * record it was drawn for.
 */
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import type { Dialog } from "../state/stores.ts";
import { DependencySetup } from "./DependencySetup.tsx";
import { ImportProject } from "./ImportProject.tsx";
import { NewProject } from "./NewProject.tsx";
import { NewWorkspace } from "./NewWorkspace.tsx";
import { ProjectSettings } from "./ProjectSettings.tsx";
import { RenameThread } from "./RenameThread.tsx";

/** The dialog that is open. Each gets its own record: work that ends late closes only the dialog it was started in. */
export function Dialogs() {
  const { stores } = useApp();
  const open = useSlice(stores.dialog, (state) => state.open);
  if (!open) return null;
  // Compares by reference, so even a newer record with equal contents is left alone by an older
  // close function.
  const close = () => stores.dialog.set((state) => (state.open === open ? { open: null } : state));
  // A changed key makes React mount afresh: going from renaming thread "a" to renaming thread "b"
  // discards what was typed for "a".
  return <OpenDialog key={JSON.stringify(open)} dialog={open} onClose={close} />;
}

function OpenDialog({ dialog, onClose }: { dialog: Dialog; onClose(): void }) {
  switch (dialog.kind) {
    case "newProject":
      return <NewProject onClose={onClose} />;
    case "importProject":
      return <ImportProject onClose={onClose} />;
    case "newWorkspace":
      return <NewWorkspace onClose={onClose} />;
    case "renameThread":
      return <RenameThread threadId={dialog.threadId} onClose={onClose} />;
    case "projectSettings":
      return <ProjectSettings projectId={dialog.projectId} onClose={onClose} />;
    case "dependencySetup":
      return <DependencySetup onClose={onClose} />;
  }
}
