import { classes } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { Conversation } from "../conversation/Conversation.tsx";
import { Dialogs } from "../dialogs/Dialogs.tsx";
import { Header } from "../header/Header.tsx";
import { Sidebar } from "../sidebar/Sidebar.tsx";
import { useSlice } from "../state/store.ts";
import { ActivityLog } from "./ActivityLog.tsx";
import { RightPane } from "./RightPane.tsx";

/** The frame of the main window. Each area mounts one component and reads the stores itself. */
export function MainWindow() {
  const { stores } = useApp();
  const narrow = useSlice(stores.shell, (shell) => shell.narrow);
  return (
    <div className="window">
      <Header />
      <div className={classes("window-body", narrow && "is-narrow")}>
        <Sidebar />
        {/* A column: the timeline takes the room that notices and composer leave. */}
        <main className="window-conversation">
          <Conversation />
        </main>
        <RightPane preview={null} git={null} />
      </div>
      <ActivityLog />
      <Dialogs />
    </div>
  );
}
