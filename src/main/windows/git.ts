/*
 * Shows the git view of one project in a single window that later requests use again. A living
 * page is asked to change projects in place, and a page load is the fallback. When the window goes
 * and no newer one has replaced it, a broadcast says so.
 */
import type { SideWindows } from "../../ipc/surroundings.ts";
import { SET_GIT_PROJECT } from "../../shared/pages.ts";
import { backgroundOf, standalonePage, type WindowSetup, windowTitle } from "./pages.ts";
import { WindowSlot } from "./slot.ts";

/** Changes, branches and commits of one project, with room for the diff. */
export function createGitWindow({ broadcasts, host, theme }: WindowSetup): SideWindows["git"] {
  const slot = new WindowSlot(
    host,
    () => ({
      title: "Git",
      width: 1320,
      height: 900,
      minWidth: 980,
      minHeight: 520,
      background: backgroundOf(theme()),
      bridge: true,
    }),
    () => broadcasts.gitWindowEvent({ type: "popout_closed" }),
  );
  return {
    open: ({ projectId, projectName, focus = true }) =>
      slot.open(async (window, isNew) => {
        const name = projectName?.trim() || "Project";
        window.setTitle(windowTitle("Git", projectName));
        // A rejected call counts as "not switched" and leads to a load, so it never fails the
        // request.
        const switched =
          !isNew &&
          (await window.call(SET_GIT_PROJECT, projectId, name).then(
            () => true,
            () => false,
          ));
        if (!switched) await window.load(standalonePage(theme, "git", { projectId, projectName: name }));
        window.show({ focus });
      }),
    close: () => slot.close(),
  };
}
