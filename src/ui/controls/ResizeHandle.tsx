import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { classes } from "./classes.ts";
import "./resize-handle.css";

interface ResizeHandleProps {
  /** Which edge of the resized part it lies on. */
  edge: "left" | "right" | "top" | "bottom";
  /** The part's size in pixels along that direction. */
  size: number;
  min: number;
  max: number;
  /** Called with every move; write a style variable here rather than rendering a page. */
  onResize(size: number): void;
  /** The drag has ended: the time to store the size. */
  onEnd?(size: number): void;
  /** What is resized. */
  label: string;
}

/** A line between two parts of a window that can be dragged, or moved with the arrow keys. */
export function ResizeHandle({ edge, size, min, max, onResize, onEnd, label }: ResizeHandleProps) {
  const drag = useRef<{ from: number; size: number; now: number }>(null);
  const horizontal = edge === "left" || edge === "right";
  const outwards = edge === "right" || edge === "bottom" ? 1 : -1;
  const within = (value: number) => Math.round(Math.min(Math.max(value, min), max));
  const position = (event: PointerEvent) => (horizontal ? event.clientX : event.clientY);

  function start(event: PointerEvent<HTMLDivElement>) {
    if (event.button !== 0) return;
    event.preventDefault();
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { from: position(event), size, now: size };
  }

  function move(event: PointerEvent) {
    if (!drag.current) return;
    drag.current.now = within(drag.current.size + (position(event) - drag.current.from) * outwards);
    onResize(drag.current.now);
  }

  function end() {
    const last = drag.current;
    drag.current = null;
    if (last) onEnd?.(last.now);
  }

  function step(event: KeyboardEvent) {
    const direction =
      [horizontal ? "ArrowLeft" : "ArrowUp", "", horizontal ? "ArrowRight" : "ArrowDown"].indexOf(event.key) - 1;
    if (Math.abs(direction) !== 1) return;
    event.preventDefault();
    const next = within(size + direction * outwards * 16);
    onResize(next);
    onEnd?.(next);
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a rule can't be dragged
    <div
      role="separator"
      tabIndex={0}
      aria-label={label}
      aria-orientation={horizontal ? "vertical" : "horizontal"}
      aria-valuenow={size}
      aria-valuemin={min}
      aria-valuemax={max}
      className={classes("resize-handle", `resize-handle-${edge}`)}
      onPointerDown={start}
      onPointerMove={move}
      onLostPointerCapture={end}
      onKeyDown={step}
    />
  );
}
