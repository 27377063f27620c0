import type { Store } from "../state/store.ts";
import type { Shell } from "../state/stores.ts";

/** Below this width the sidebar is a drawer over the content, and so is the right pane. */
const WIDE_LAYOUT = 960;
const SIDEBAR_WIDTH = 300;
const CONVERSATION_MIN_WIDTH = 360;

export const PANE_MIN_WIDTH = 360;
export const PREVIEW_WIDTH = 520;

/** The widest right pane that leaves the conversation readable. */
export function paneMaxWidth(narrow: boolean): number {
  const room = narrow ? innerWidth * 0.72 : innerWidth - SIDEBAR_WIDTH - CONVERSATION_MIN_WIDTH;
  return Math.max(PANE_MIN_WIDTH, Math.min(920, Math.floor(room)));
}

/** Keeps the layout in step with the window. The answer ends that. */
export function followWindowWidth(shell: Store<Shell>): () => void {
  const narrow = matchMedia(`(width < ${WIDE_LAYOUT}px)`);
  const follow = () => shell.set({ narrow: narrow.matches, ...(!narrow.matches && { sidebarOpen: false }) });
  const closeDrawer = (event: KeyboardEvent) => {
    if (event.key === "Escape" && !event.defaultPrevented) shell.set({ sidebarOpen: false });
  };
  follow();
  narrow.addEventListener("change", follow);
  addEventListener("keydown", closeDrawer);
  return () => {
    narrow.removeEventListener("change", follow);
    removeEventListener("keydown", closeDrawer);
  };
}
