import type { Session } from "./connection.ts";

interface Size {
  width: number;
  height: number;
}

/** Centred, and no larger than the screen leaves room for. */
function centerOn(screen: Size & { left: number; top: number }, wanted: Size) {
  const width = Math.min(wanted.width, screen.width);
  const height = Math.min(wanted.height, screen.height);
  const left = screen.left + ((screen.width - width) >> 1);
  const top = screen.top + ((screen.height - height) >> 1);
  return { left, top, width, height };
}

/** Browsers put new windows where they like. `page` is the window's own session, `root` the browser's. */
export async function placeWindow(page: Session, root: Session, targetId: string, size: Size): Promise<void> {
  const expression = `({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })`;
  const [{ result }, { windowId }] = await Promise.all([
    page.send("Runtime.evaluate", { expression, returnByValue: true }),
    root.send("Browser.getWindowForTarget", { targetId }),
  ]);
  await root.send("Browser.setWindowBounds", { windowId, bounds: centerOn(result.value, size) });
}
