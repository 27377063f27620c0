import type { AppSettings, Project, Theme, Thread, Workspace } from "./records/index.ts";

// What the core fills into pages, and the names of the page functions that it calls later.

/** What the main window shows first, so that it needn't ask. */
export interface MainPageData {
  settings: AppSettings;
  workspaces: Workspace[];
  /** Archived ones included, and so with the threads. */
  projects: Project[];
  threads: Thread[];
}

/** The small browser in the preview and web link windows. */
export interface BrowserPageData {
  theme: Theme;
  url: string;
}

export interface GitPageData {
  theme: Theme;
  projectId: string;
  projectName: string;
}

export interface PairingPageData {
  theme: Theme;
  code: string;
}

/** Takes an address and answers whether the page went there. */
export const NAVIGATE = "__tamselNavigate";
/** Takes the id and the name of a project. */
export const SET_GIT_PROJECT = "__tamselSetGitProject";
