/*
 * Lays out the bar at the top of the window and holds the buttons that act on the selected
 * project. The parts take no data from the header except the icon's theme; they read the stores
 * themselves, so a change is drawn by the part that uses it. Clicks either write to the shell
 * store, go to the panes controller, or start an action whose failure is handed to `report`.
 */
import { AppWindow, Folder, PanelLeft, Terminal } from "lucide-react";
import { AppIcon, IconButton } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { modifierWord } from "../input/platform.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { GitSummary } from "./GitSummary.tsx";
import { UpdatePrompt } from "./UpdatePrompt.tsx";
import { VersionButton } from "./VersionButton.tsx";
import { WorkspaceTabs } from "./WorkspaceTabs.tsx";
import "./header.css";

export function Header() {
  const { stores } = useApp();
  const theme = useSlice(stores.settings, ({ current }) => current.theme);
  // The sidebar's toggle is drawn only while the shell store calls the window narrow.
  const narrow = useSlice(stores.shell, (shell) => shell.narrow);
  return (
    <header className="header">
      {narrow && <SidebarToggle />}
      <AppIcon theme={theme} />
      <strong className="header-name">Vantorel</strong>
      <VersionButton />
      <WorkspaceTabs />
      <span className="header-space" />
      <UpdatePrompt />
      <ProjectTools />
      <GitSummary />
    </header>
  );
}

function SidebarToggle() {
  // Subscribes here and not in Header, so opening the sidebar does not draw the whole bar again.
  const { shell } = useApp().stores;
  const open = useSlice(shell, ({ sidebarOpen }) => sidebarOpen);
  return (
    <IconButton
      label={open ? "Close Projects" : "Open Projects"}
      description="Toggle the projects sidebar."
      aria-label={open ? "Close projects sidebar" : "Open projects sidebar"}
      aria-expanded={open}
      onClick={() => shell.set({ sidebarOpen: !open })}
    >
      <PanelLeft />
    </IconButton>
  );
}

/** Opens the selected project elsewhere: in a terminal, the file manager, or the browser pane. */
function ProjectTools() {
  const { actions, panes, report, stores } = useApp();
  const projectId = useSlice(stores.selection, (selection) => selection.projectId);
  // An empty list also gives true, so the terminal button stays disabled until at least one
  // available terminal is known.
  const noTerminal = useSlice(stores.settings, ({ systemTerminals }) => !systemTerminals.some((one) => one.available));
  // Settings that are not loaded yet count as enabled; the browser button goes away only on an
  // explicit false.
  const browserEnabled = useRecord(stores.projects, projectId, ({ settings }) => settings?.browserEnabled ?? true);
  // `rightPane` holds a single name, so this and the "git" that GitSummary looks for cannot both
  // be true.
  const previewOpen = useSlice(stores.shell, ({ rightPane }) => rightPane === "preview");
  return (
    <>
      <IconButton
        label="Open Terminal"
        description="Open your default system terminal for this project."
        shortcut={`${modifierWord}+T`}
        aria-label="Open default terminal"
        disabled={!projectId || noTerminal}
        onClick={() => void report("Open terminal failed: ", actions.openSystemTerminal())}
      >
        <Terminal />
      </IconButton>
      <IconButton
        label="Project Files"
        description="Open the active project folder in your file explorer."
        aria-label="Open project files"
        disabled={!projectId}
        onClick={() => void report("Open files failed: ", actions.openFiles())}
      >
        <Folder />
      </IconButton>
      {browserEnabled && (
        <IconButton
          label="Browser Panel"
          description={previewOpen ? "Hide the live browser panel." : "Show the live browser panel."}
          aria-label={previewOpen ? "Hide browser panel" : "Show browser panel"}
          aria-pressed={previewOpen}
          active={previewOpen}
          onClick={() => panes.togglePreview()}
        >
          <AppWindow />
        </IconButton>
      )}
    </>
  );
}
