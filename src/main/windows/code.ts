/*
 * Holds the one code window in a slot, which makes it when needed and hands it over with word of
 * whether it is new. A new window loads the page, while one that is open is only sent the project
 * to move to, so its page stays. When it closes, the other windows are told by a broadcast.
 */
import type { SideWindows } from "../../ipc/surroundings.ts";
import { IPC_CHANNELS } from "../../shared/bridge.ts";
import { isAllowedPreviewUrl } from "../../shared/urls.ts";
import { backgroundOf, uiPage, type WindowSetup, windowTitle } from "./pages.ts";
import { WindowSlot } from "./slot.ts";

/** The editor. It keeps its page, with what is open in it, and moves to another project when asked. */
export function createCodeWindow({ broadcasts, host, theme }: WindowSetup): SideWindows["code"] {
  const slot = new WindowSlot(
    host,
    () => ({
      title: "Code",
      width: 1420,
      height: 920,
      minWidth: 980,
      minHeight: 620,
      background: backgroundOf(theme()),
      bridge: true,
      views: isAllowedPreviewUrl,
    }),
    () => broadcasts.codePanelEvent({ type: "popout_closed" }),
  );
  return {
    open: (projectId = "", projectName = "") =>
      slot.open(async (window, isNew) => {
        // Blank counts as no project: a new window then loads without codeProjectId, and an open
        // one stays with the project it has.
        const id = projectId.trim();
        window.setTitle(windowTitle("Code", projectName));
        if (isNew) await window.load(uiPage(theme(), { codeWindow: "1", ...(id && { codeProjectId: id }) }));
        else if (id) {
          window.push(IPC_CHANNELS.codePanel.onEvent.event, { type: "focus_project", projectId: id, projectName });
        }
        window.show({ focus: true });
      }),
    close: () => slot.close(),
  };
}
