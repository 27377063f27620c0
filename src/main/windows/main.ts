import type { MainPageData } from "../../shared/pages.ts";
import { isAllowedPreviewUrl } from "../../shared/urls.ts";
import { backgroundOf, uiPage, uiServerUrl, type WindowSetup } from "./pages.ts";
import { WindowSlot } from "./slot.ts";

/** The window that the application starts with, and that starting it again brings back. */
export function createMainWindow({ host, theme }: WindowSetup, data: () => Promise<MainPageData>) {
  const slot = new WindowSlot(host, () => ({
    title: "Vantorel",
    width: 1520,
    height: 980,
    minWidth: 1100,
    minHeight: 700,
    background: backgroundOf(theme()),
    bridge: true,
    views: isAllowedPreviewUrl,
    childWindows: /^tamsel-terminal-|^tamsel-plan-viewer$/,
  }));
  return {
    /** Shows it, and creates it when there is none. */
    open() {
      slot.current?.show({ focus: true });
      return slot.open(async (window, isNew) => {
        if (!isNew) return;
        await window.load(uiPage(theme(), { bootSplash: "1" }, data));
        if (uiServerUrl()) await window.openDevTools().catch(console.warn);
      });
    },
  };
}
