import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { DesktopHost, Page } from "../../host/types.ts";
import type { Broadcasts } from "../../ipc/broadcasts.ts";
import { isLightTheme } from "../../shared/defaults.ts";
import { toScriptLiteral } from "../../shared/html.ts";
import type { BrowserPageData, GitPageData, PairingPageData } from "../../shared/pages.ts";
import type { Theme } from "../../shared/records/index.ts";

/** What every window is made with. */
export interface WindowSetup {
  host: Pick<DesktopHost, "createWindow">;
  broadcasts: Broadcasts;
  /** The folder of the built pages. */
  pagesDir: string;
  theme(): Theme;
}

/** Close to the theme's own background, until the page paints it. */
export const backgroundOf = (theme: Theme): string => (isLightTheme(theme) ? "#fcfcfa" : "#0d0d0e");

/** Where the desktop UI comes from while somebody works on it: `node_modules/.bin/vite` prints the address. */
export const uiServerUrl = () => process.env.VANTOREL_UI_SERVER_URL?.trim();

/** The desktop UI; its query says which of its windows the page is. */
export function uiPage(theme: Theme, query: Record<string, string>): Page {
  const devServerUrl = uiServerUrl();
  const complete = { theme, ...query };
  return devServerUrl ? { devServerUrl, query: complete } : { file: "index.html", query: complete };
}

interface PageData {
  browser: BrowserPageData;
  git: GitPageData;
  pairing: PairingPageData;
}

/** A page that stands alone, with its data in place of the empty block in its source. */
export async function standalonePage<Name extends keyof PageData>(
  { pagesDir, theme }: Pick<WindowSetup, "pagesDir" | "theme">,
  name: Name,
  data: Omit<PageData[Name], "theme">,
): Promise<Page> {
  const html = await readFile(join(pagesDir, "pages", name, "index.html"), "utf8");
  return {
    html: html.replace(/(?<=<script id="data"[^>]*>)[^<]*/, () => toScriptLiteral({ theme: theme(), ...data })),
  };
}

/** "Git — atlas-api", or the kind alone. */
export function windowTitle(kind: string, name: string | undefined): string {
  return name?.trim() ? `${kind} — ${name.trim()}` : kind;
}
