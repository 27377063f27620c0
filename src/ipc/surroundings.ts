import type { DesktopHost, HostWindow } from "../host/types.ts";
import type { PermissionEngine } from "../services/agent/permissionEngine.ts";
import type { SessionManager } from "../services/agent/sessionManager.ts";
import type { GitService } from "../services/project/git/gitService.ts";
import type { SystemTerminals } from "../services/project/systemTerminals/systemTerminals.ts";
import type { ProjectTerminalManager } from "../services/project/terminals/projectTerminalManager.ts";
import type { InstallerManager } from "../services/setup/installerManager.ts";
import type { UpdaterService } from "../services/setup/updaterService.ts";
import type { Repository } from "../services/store/repository.ts";
import type { HttpApiService } from "../services/web/httpApiService.ts";
import type { RequestHandlers } from "../shared/bridge.ts";
import type { AppSettings, WebLinkWindowState } from "../shared/records/index.ts";
import type { Broadcasts } from "./broadcasts.ts";

/** One function per request, by namespace. A missing one doesn't compile. */
export type Handlers = RequestHandlers<HostWindow>;

/** A page shown in the preview window. */
export interface PreviewTarget {
  url: string;
  projectId?: string;
  projectName?: string;
  focus?: boolean;
}

/** The windows beside the main one. What opens settles when the window shows what was asked for. */
export interface SideWindows {
  settings: { open(): Promise<void> };
  code: { open(projectId?: string, projectName?: string): Promise<void>; close(): void };
  preview: {
    /** Loads the window's page anew, without the history so far. */
    open(target: PreviewTarget): Promise<void>;
    /** The same, keeping page and history as long as the project stays the same. */
    navigate(target: PreviewTarget): Promise<void>;
    close(): void;
    /** False when the window isn't open. */
    openDevTools(): Promise<boolean>;
  };
  webLink: {
    open(link: { url: string; name?: string; projectName?: string; focus?: boolean }): Promise<void>;
    state(): WebLinkWindowState;
  };
  git: {
    open(target: { projectId: string; projectName?: string; focus?: boolean }): Promise<void>;
    close(): void;
  };
}

/** Everything that the request handlers work with. */
export interface Surroundings {
  host: Pick<DesktopHost, "openFolder" | "openUrl" | "pickFolder">;
  repository: Repository;
  permissionEngine: PermissionEngine;
  sessionManager: SessionManager;
  gitService: GitService;
  projectTerminals: ProjectTerminalManager;
  systemTerminals: SystemTerminals;
  installer: InstallerManager;
  updater: UpdaterService;
  webAccess: HttpApiService;
  /** Never fails: a server that can't start is told in the log. */
  applyWebAccess(settings: AppSettings): unknown;
  windows: SideWindows;
  broadcasts: Broadcasts;
}

/** The folder of a project, archived ones included. */
export function projectFolder({ repository }: Pick<Surroundings, "repository">, projectId: string): string {
  const project = repository.getProject(projectId);
  if (!project) throw new Error("Project not found");
  return project.path;
}
