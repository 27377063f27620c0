/*
 * Shows the settings variant of the desktop UI in one reusable window.
 */
import type { SideWindows } from "../../ipc/surroundings.ts";
import { backgroundOf, uiPage, type WindowSetup } from "./pages.ts";
import { WindowSlot } from "./slot.ts";

export function createSettingsWindow({ host, theme }: WindowSetup): SideWindows["settings"] {
  const slot = new WindowSlot(host, () => ({
    title: "Vantorel Settings",
    width: 1040,
    height: 820,
    minWidth: 860,
    minHeight: 620,
    background: backgroundOf(theme()),
    bridge: true,
  }));
  return {
    open: () =>
      slot.open(async (window) => {
        // Runs for a living window too, so every open starts the page afresh with the theme of
        // that moment.
        await window.load(uiPage(theme(), { settingsWindow: "1" }));
        window.show({ focus: true });
      }),
  };
}
