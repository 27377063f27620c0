import type { Theme } from "./records/index.ts";

// What the core fills into the pages that stand alone. The page functions that it calls later have these names too.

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
