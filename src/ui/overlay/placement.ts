interface Box {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface PlacementOptions {
  /** The wished side of the anchor. The other one serves when it alone has the room. */
  side?: "below" | "above";
  /** Which edges line up. */
  align?: "start" | "center" | "end";
  /** Pixels between anchor and popover. */
  gap?: number;
}

/** Where a popover stands in its window: it hangs from `top` or grows upwards from `bottom`. */
interface Placement {
  left: number;
  top?: number;
  bottom?: number;
  maxHeight: number;
}

/** Pixels that stay free at the window's edges. */
const margin = 8;

const within = (value: number, most: number) => Math.max(margin, Math.min(value, most));

export function placeAtAnchor(anchor: Box, size: Size, view: Size, options: PlacementOptions = {}): Placement {
  const { side = "below", align = "start", gap = 6 } = options;
  const roomBelow = view.height - anchor.bottom - gap - margin;
  const roomAbove = anchor.top - gap - margin;
  const [room, otherRoom] = side === "below" ? [roomBelow, roomAbove] : [roomAbove, roomBelow];
  const below = (size.height <= room || otherRoom <= room) === (side === "below");
  const wishedLeft = {
    start: anchor.left,
    center: (anchor.left + anchor.right - size.width) / 2,
    end: anchor.right - size.width,
  }[align];
  const left = within(wishedLeft, view.width - size.width - margin);
  return below
    ? { left, top: anchor.bottom + gap, maxHeight: roomBelow }
    : { left, bottom: view.height - anchor.top + gap, maxHeight: roomAbove };
}

/** At a point, as a context menu stands: pulled into the window where it would leave it. */
export function placeAtPoint(point: { x: number; y: number }, size: Size, view: Size): Placement {
  return {
    left: within(point.x, view.width - size.width - margin),
    top: within(point.y, view.height - size.height - margin),
    maxHeight: view.height - 2 * margin,
  };
}
