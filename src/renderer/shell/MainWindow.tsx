/*
 * Lays out the main window: header, sidebar, conversation column, right pane, activity log and
 * dialogs. It passes hardly any data down, as it reads only the narrow flag for the layout and the
 * catalog's loaded flag for the splash. The preview and git panes go to RightPane as elements, and
 * only the one it renders gets mounted.
 */
import { useEffect } from "react";
import { classes } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { Composer } from "../composer/Composer.tsx";
import { Conversation } from "../conversation/Conversation.tsx";
import { Dialogs } from "../dialogs/Dialogs.tsx";
import { Header } from "../header/Header.tsx";
import { Notices } from "../notices/Notices.tsx";
import { GitPane } from "../panes/GitPane.tsx";
import { PreviewPane } from "../panes/PreviewPane.tsx";
import { Sidebar } from "../sidebar/Sidebar.tsx";
import { useSlice } from "../state/store.ts";
import { ActivityLog } from "./ActivityLog.tsx";
import { RightPane } from "./RightPane.tsx";
import { endSplash } from "./splash.ts";

/** The frame of the main window. Each area mounts one component and reads the stores itself. */
export function MainWindow() {
  const { stores } = useApp();
  const narrow = useSlice(stores.shell, (shell) => shell.narrow);
  const isLoaded = useSlice(stores.catalog, (catalog) => catalog.loaded);
  // An effect runs after the render has reached the page, so the splash gives way to a window that
  // is already drawn with the loaded catalog.
  useEffect(() => {
    if (isLoaded) endSplash();
  }, [isLoaded]);
  return (
    <div className="window">
      <Header />
      <div className={classes("window-body", narrow && "is-narrow")}>
        <Sidebar />
        {/* A column: the timeline takes the room that notices and composer leave. */}
        <main className="window-conversation">
          <Notices />
          <Conversation />
          <Composer />
        </main>
        <RightPane preview={<PreviewPane />} git={<GitPane />} />
      </div>
      <ActivityLog />
      <Dialogs />
    </div>
  );
}
