import { useApp } from "../app.ts";
import { Dialogs } from "../dialogs/Dialogs.tsx";
import { Sidebar } from "../sidebar/Sidebar.tsx";
import { useSlice } from "../state/store.ts";

/** The frame of the main window. Each area mounts one component and reads the stores itself. */
export function MainWindow() {
  const { stores } = useApp();
  const rightPane = useSlice(stores.shell, (shell) => shell.rightPane);
  return (
    <div className="window">
      <header className="header" />
      <div className="window-body">
        <Sidebar />
        {/* A column: the timeline takes the room that notices and composer leave. */}
        <main className="window-conversation" />
        {rightPane !== "none" && <aside className="window-pane" />}
      </div>
      <Dialogs />
    </div>
  );
}
