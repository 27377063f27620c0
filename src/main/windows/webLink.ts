/*
 * Shows web links in one window shared by all projects. An open request checks the address, then
 * moves the living page there or loads the browser page, and remembers the address for state
 * queries.
 */
import type { SideWindows } from "../../ipc/surroundings.ts";
import { isAllowedWebLinkUrl } from "../../shared/urls.ts";
import { backgroundOf, standalonePage, type WindowSetup, windowTitle } from "./pages.ts";
import { navigate } from "./preview.ts";
import { WindowSlot } from "./slot.ts";

/** The web links of all projects, in one small browser. */
export function createWebLinkWindow({ host, theme }: WindowSetup): SideWindows["webLink"] {
  // Set once the page has been moved or loaded. It isn't cleared on closing; state() looks at the
  // slot first and so leaves a stale address out.
  let shownUrl: string | undefined;
  const slot = new WindowSlot(host, () => ({
    title: "Website",
    width: 1200,
    height: 840,
    minWidth: 720,
    minHeight: 520,
    background: backgroundOf(theme()),
    bridge: true,
    views: isAllowedWebLinkUrl,
  }));
  return {
    async open({ url, name, projectName, focus = true }) {
      if (!isAllowedWebLinkUrl(url)) throw new Error("Website URL must use http/https.");
      await slot.open(async (window, isNew) => {
        window.setTitle(windowTitle(name?.trim() || "Website", projectName));
        if (isNew || !(await navigate(window, url))) await window.load(standalonePage(theme, "browser", { url }));
        shownUrl = url;
        window.show({ focus });
      });
    },
    state: () => (slot.current ? { open: true, url: shownUrl } : { open: false }),
  };
}
