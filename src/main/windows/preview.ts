/*
 * Shows a local development server in one reusable window, and lends its navigation helper to the
 * web link window. Both ways in check the address, then share one routine that either moves the
 * living page or loads a fresh one. Which of the two happens depends on the project shown last,
 * which outlives single requests.
 */
import type { HostWindow } from "../../host/types.ts";
import type { PreviewTarget, SideWindows } from "../../ipc/surroundings.ts";
import { NAVIGATE } from "../../shared/pages.ts";
import { isAllowedPreviewUrl, isAllowedWebLinkUrl } from "../../shared/urls.ts";
import { backgroundOf, standalonePage, type WindowSetup, windowTitle } from "./pages.ts";
import { WindowSlot } from "./slot.ts";

/** Sends the open browser page to an address; false when it can't go there and has to be loaded anew. */
export async function navigate(window: HostWindow, url: string): Promise<boolean> {
  // Only a strict true counts: a rejected call or any other answer gives false.
  return (await window.call(NAVIGATE, url).catch(() => false)) === true;
}

/** A project's development server in a small browser of its own. */
export function createPreviewWindow({ broadcasts, host, theme }: WindowSetup): SideWindows["preview"] {
  let shownProject = "";
  const slot = new WindowSlot(
    host,
    () => ({
      title: "Project Preview",
      width: 1200,
      height: 900,
      minWidth: 820,
      minHeight: 620,
      background: backgroundOf(theme()),
      bridge: true,
      views: isAllowedWebLinkUrl,
    }),
    () => broadcasts.previewEvent({ type: "popout_closed" }),
  );

  async function show({ url, projectId = "", projectName, focus = true }: PreviewTarget, keepPage: boolean) {
    // Checked before the slot is touched, so a refused address neither opens a window nor
    // overtakes a request under way.
    if (!isAllowedPreviewUrl(url)) {
      throw new Error("Preview URL must target localhost or 127.0.0.1 over http/https.");
    }
    await slot.open(async (window, isNew) => {
      window.setTitle(windowTitle("Project Preview", projectName));
      // The page is asked last, so a page of another project is never sent anywhere; it is
      // replaced.
      const stays = keepPage && !isNew && shownProject === projectId && (await navigate(window, url));
      if (!stays) await window.load(standalonePage(theme, "browser", { url }));
      shownProject = projectId;
      window.show({ focus });
    });
  }

  return {
    open: (target) => show(target, false),
    navigate: (target) => show(target, true),
    close: () => slot.close(),
    async openDevTools() {
      await slot.current?.openDevTools();
      return slot.current !== null;
    },
  };
}
