import { backgroundOf, standalonePage, type WindowSetup } from "./pages.ts";
import { WindowSlot } from "./slot.ts";

/** The code that a browser elsewhere asks for before it gets in. */
export function createPairingWindow({ host, theme }: WindowSetup) {
  let shownCode = "";
  const slot = new WindowSlot(host, () => ({
    title: "Pair Browser",
    width: 360,
    height: 300,
    background: backgroundOf(theme()),
    bridge: false,
    wishes: { fixedSize: true, centered: true },
  }));
  return {
    /** Leaves a window that shows the code already where it is: strangers can make browsers ask again and again. */
    async show(code: string): Promise<void> {
      if (slot.current && shownCode === code) return;
      await slot.open(async (window) => {
        await window.load(standalonePage(theme, "pairing", { code }));
        shownCode = code;
        window.show({ focus: true });
      });
    },
    close: () => slot.close(),
  };
}
