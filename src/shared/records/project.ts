import type { SubthreadPolicy } from "./orchestration.ts";

/** A named, coloured group of projects; at least one always exists. */
export interface Workspace {
  id: string;
  name: string;
  icon: string;
  color: string;
  createdAt: string;
  updatedAt: string;
}

/** A folder on the user's disk that agents work in. */
export interface Project {
  id: string;
  workspaceId: string;
  name: string;
  path: string;
  color: string;
  createdAt: string;
  updatedAt: string;
  archivedAt?: string;
}

/** An action: a named shell command that runs in a project terminal. */
export interface DevCommand {
  id: string;
  name: string;
  command: string;
  /** Starts when its project is opened. */
  autoStart: boolean;
  /** Keeps running when the user leaves the project. */
  stayRunning: boolean;
  hotkey?: string;
}

export interface WebLink {
  id: string;
  name: string;
  url: string;
}

export interface ProjectSettings {
  projectId: string;
  envVars: Record<string, string>;
  devCommands: DevCommand[];
  webLinks: WebLink[];
  overflowActionCommandIds: string[];
  browserEnabled: boolean;
  defaultDevCommandId?: string;
  autoStartDevTerminal: boolean;
  subthreadPolicyOverride?: SubthreadPolicy;
  lastDetectedPreviewUrl?: string;
  createdAt: string;
  updatedAt: string;
}

export interface ProjectSettingsUpdate {
  projectId: string;
  envVars?: Record<string, string>;
  devCommands?: (Omit<DevCommand, "autoStart" | "stayRunning"> & { autoStart?: boolean; stayRunning?: boolean })[];
  webLinks?: WebLink[];
  overflowActionCommandIds?: string[];
  defaultDevCommandId?: string;
  autoStartDevTerminal?: boolean;
  browserEnabled?: boolean;
  subthreadPolicyOverride?: SubthreadPolicy;
  lastDetectedPreviewUrl?: string;
}

export interface DiscoveredRepository {
  name: string;
  path: string;
  remoteUrl?: string;
}

export type ProjectTemplateId = "nextjs" | "electron";

export interface CreateInDirectoryRequest {
  name: string;
  parentDir: string;
  monorepo?: boolean;
  templateIds?: string[];
}

export interface ProjectSetupEvent {
  projectId: string;
  phase:
    | "creating_folder"
    | "setting_up_files"
    | "installing_dependencies"
    | "running_setup_scripts"
    | "ready"
    | "failed";
  status: "running" | "completed" | "failed";
  message: string;
  ts: string;
}

export interface ProjectFileEntry {
  /** Project-relative, with "/". */
  path: string;
  updatedAtMs: number;
}

export interface ProjectDirectoryEntry {
  name: string;
  path: string;
  kind: "folder" | "file";
}

export interface ProjectFileContent {
  path: string;
  content: string;
  mtimeMs: number;
}

export interface SystemTerminalOption {
  id: string;
  label: string;
  command: string;
  available: boolean;
  isDefault: boolean;
}

/** One action's terminal: its last 12,000 characters of raw output and whether it runs. */
export interface ProjectTerminal {
  commandId: string;
  name: string;
  command: string;
  running: boolean;
  outputTail: string;
  pid?: number;
  lastExitCode?: number;
  updatedAt: string;
  autoStart: boolean;
  stayRunning: boolean;
}

/** All action terminals of a project; the loose fields repeat those of its default action. */
export interface ProjectTerminalState {
  projectId: string;
  running: boolean;
  terminals: ProjectTerminal[];
  commandId?: string;
  command?: string;
  outputTail: string;
  pid?: number;
  lastExitCode?: number;
  updatedAt: string;
}

export interface ProjectTerminalEvent {
  projectId: string;
  type: "status" | "stdout" | "stderr" | "exit" | "preview_url_detected";
  payload: string;
  ts: string;
  data?: {
    commandId?: string;
    commandName?: string;
    command?: string;
    envHash?: string;
    exitCode?: number;
    source?: "output" | "command_fallback";
  };
}

export interface WebLinkWindowState {
  open: boolean;
  url?: string;
}

export interface PreviewEvent {
  type: "popout_closed";
}

export type CodePanelEvent =
  { type: "popout_closed" } | { type: "focus_project"; projectId: string; projectName: string };
