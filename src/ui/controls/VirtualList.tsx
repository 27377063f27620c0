import { type ReactNode, useEffect, useLayoutEffect, useRef, useState } from "react";
import { classes } from "./classes.ts";
import "./virtual-list.css";

interface VirtualListProps {
  count: number;
  rowHeight: number;
  /** Give the row a key of its own thing, so that it keeps its state while the list scrolls. */
  renderRow(index: number): ReactNode;
  /** Rows drawn beyond the view, before and after. */
  overscan?: number;
  /** Stays in view whenever it changes: the row that the arrow keys are at. */
  activeIndex?: number;
  className?: string;
}

/** A scrolling list of equally high rows that draws only those in view. Its own height comes from the style sheet. */
export function VirtualList(props: VirtualListProps) {
  const { count, rowHeight, renderRow, overscan = 6, activeIndex, className } = props;
  const box = useRef<HTMLDivElement>(null);
  const [view, setView] = useState({ top: 0, height: 0 });

  useLayoutEffect(() => {
    const element = box.current!;
    const measure = () => setView({ top: element.scrollTop, height: element.clientHeight });
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);

  useEffect(() => {
    if (activeIndex === undefined || activeIndex < 0) return;
    const element = box.current!;
    const top = activeIndex * rowHeight;
    if (top < element.scrollTop) element.scrollTop = top;
    else if (top + rowHeight > element.scrollTop + element.clientHeight) {
      element.scrollTop = top + rowHeight - element.clientHeight;
    }
  }, [activeIndex, rowHeight]);

  const first = Math.max(0, Math.floor(view.top / rowHeight) - overscan);
  const end = Math.min(count, first + Math.ceil(view.height / rowHeight) + 2 * overscan);
  return (
    <div
      ref={box}
      className={classes("virtual-list", className)}
      onScroll={(event) => setView({ top: event.currentTarget.scrollTop, height: event.currentTarget.clientHeight })}
    >
      <div className="virtual-list-all" style={{ height: count * rowHeight }}>
        <div className="virtual-list-rows" style={{ top: first * rowHeight }}>
          {Array.from({ length: Math.max(0, end - first) }, (_, at) => renderRow(first + at))}
        </div>
      </div>
    </div>
  );
}
