import { type ComponentProps, useLayoutEffect, useRef } from "react";
import { createPortal } from "react-dom";
import { classes } from "../controls/classes.ts";
import { insideOnly, useLayer } from "./layers.ts";
import { type PlacementOptions, placeAtAnchor, placeAtPoint } from "./placement.ts";
import "./popover.css";

export interface Point {
  x: number;
  y: number;
}

export interface PopoverProps extends PlacementOptions, ComponentProps<"div"> {
  /** What it belongs to, usually the pressed button. A context menu stands at a point instead. */
  anchor: Element | Point;
  /** Asked for by a press outside, Escape, a resize, and when the window loses the focus. */
  onClose(): void;
  /** At least as wide as its anchor. */
  fit?: boolean;
  /** Closes when the person scrolls outside, instead of following its anchor. Points can't be followed. */
  closeOnScroll?: boolean;
  /** Leaves the focus where it is, for lists that a text field controls. */
  keepFocus?: boolean;
}

/**
 * A floating box at an anchor, open while it is rendered:
 * `{anchor && <Popover anchor={anchor} onClose={() => setAnchor(null)}>…</Popover>}`
 */
export function Popover(props: PopoverProps) {
  const { anchor, onClose, fit, closeOnScroll, keepFocus, side, align, gap, className, children, ...rest } = props;
  const box = useRef<HTMLDivElement>(null);
  const element = "ownerDocument" in anchor ? anchor : undefined;
  const page = element?.ownerDocument ?? document;
  useLayer(box, { anchor: element, closeOnScroll: closeOnScroll ?? !element, onClose }, !keepFocus);

  useLayoutEffect(() => {
    const popover = box.current!;
    const view = page.defaultView!;
    let chosen = side;

    function place() {
      if (element && !element.isConnected) return;
      const { style, offsetWidth: width, offsetHeight: height } = popover;
      const window = { width: view.innerWidth, height: view.innerHeight };
      let placement = placeAtPoint(anchor as Point, { width, height }, window);
      if (element) {
        const bounds = element.getBoundingClientRect();
        if (fit) style.minWidth = `${bounds.width}px`;
        placement = placeAtAnchor(bounds, { width: popover.offsetWidth, height }, window, { side: chosen, align, gap });
        // Once chosen, a side is kept: nothing jumps while the content changes.
        chosen = placement.top === undefined ? "above" : "below";
      }
      style.left = `${placement.left}px`;
      style.top = placement.top === undefined ? "auto" : `${placement.top}px`;
      style.bottom = placement.bottom === undefined ? "auto" : `${placement.bottom}px`;
      style.maxHeight = `${placement.maxHeight}px`;
    }

    place();
    const sizes = new ResizeObserver(place);
    sizes.observe(popover);
    const follow = (event: Event) => event.target instanceof Node && !popover.contains(event.target) && place();
    if (element) page.addEventListener("scroll", follow, { capture: true, passive: true });
    return () => {
      sizes.disconnect();
      page.removeEventListener("scroll", follow, { capture: true });
    };
  }, [anchor, element, page, side, align, gap, fit]);

  return createPortal(
    <div tabIndex={-1} {...insideOnly} {...rest} ref={box} className={classes("popover", className)}>
      {children}
    </div>,
    page.body,
  );
}
