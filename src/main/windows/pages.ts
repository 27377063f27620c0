import type { DesktopHost, Json, Page } from "../../host/types.ts";
import type { Broadcasts } from "../../ipc/broadcasts.ts";
import { isLightTheme } from "../../shared/defaults.ts";
import type { BrowserPageData, GitPageData, MainPageData, PairingPageData } from "../../shared/pages.ts";
import type { Theme } from "../../shared/records/index.ts";

/** What every window is made with. */
export interface WindowSetup {
  host: Pick<DesktopHost, "createWindow">;
  broadcasts: Broadcasts;
  theme(): Theme;
}

/** Close to the theme's own background, until the page paints it. */
export const backgroundOf = (theme: Theme): string => (isLightTheme(theme) ? "#fcfcfa" : "#0d0d0e");

/** Where the desktop UI comes from while somebody works on it: `node_modules/.bin/vite` prints the address. */
export const uiServerUrl = () => process.env.VANTOREL_UI_SERVER_URL?.trim();

/** The desktop UI; its query says which of its windows the page is. */
export function uiPage(theme: Theme, query: Record<string, string>, data?: () => Promise<MainPageData>): Page {
  const devServerUrl = uiServerUrl();
  const complete = { theme, ...query };
  if (devServerUrl) return { devServerUrl, query: complete };
  return { file: "index.html", query: complete, data: data as (() => Promise<Json>) | undefined };
}

interface PageData {
  browser: BrowserPageData;
  git: GitPageData;
  pairing: PairingPageData;
}

/** A page that stands alone, with what it shows. */
export function standalonePage<Name extends keyof PageData>(
  theme: () => Theme,
  name: Name,
  data: Omit<PageData[Name], "theme">,
): Page {
  return { file: `pages/${name}/index.html`, data: () => ({ theme: theme(), ...data }) };
}

/** "Git — atlas-api", or the kind alone. */
export function windowTitle(kind: string, name: string | undefined): string {
  return name?.trim() ? `${kind} — ${name.trim()}` : kind;
}
