import { type KeyboardEvent, type ReactNode, useLayoutEffect, useMemo, useRef, useState } from "react";

interface Row {
  key: string;
  height: number;
}

interface RowListProps<Item extends Row> {
  rows: readonly Item[];
  renderRow(row: Item): ReactNode;
  /** Comes into view whenever it changes. */
  revealKey: string | null;
}

/** Pixels drawn beyond the view, before and after. */
const OVERSCAN = 240;

/** How many of the rows begin above this height. */
function countAbove(tops: readonly number[], height: number): number {
  let low = 0;
  let high = tops.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (tops[middle]! < height) low = middle + 1;
    else high = middle;
  }
  return low;
}

/** Up and down go from row to row, past the buttons inside them. */
function moveFocus(event: KeyboardEvent<HTMLElement>) {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step || event.target instanceof HTMLInputElement) return;
  const rows = Array.from(event.currentTarget.querySelectorAll<HTMLElement>(".sidebar-row"));
  const at = rows.findIndex((row) => row.contains(document.activeElement));
  const next = at < 0 ? undefined : rows[at + step]?.querySelector<HTMLElement>(".sidebar-row-main");
  if (!next) return;
  event.preventDefault();
  next.focus();
}

/** A scrolling list of rows with known heights. Only those near the view exist, and what is in view keeps its place. */
export function RowList<Item extends Row>({ rows, renderRow, revealKey }: RowListProps<Item>) {
  const box = useRef<HTMLDivElement>(null);
  const [view, setView] = useState({ top: 0, height: 0 });
  const tops = useMemo(() => {
    let next = 0;
    return rows.map(({ height }) => {
      const top = next;
      next += height;
      return top;
    });
  }, [rows]);
  const drawn = useRef({ rows, tops });

  useLayoutEffect(() => {
    const element = box.current!;
    const measure = () => setView({ top: element.scrollTop, height: element.clientHeight });
    // Room that a scroll bar takes serves as the margin.
    element.style.setProperty("--scrollbar", `${element.offsetWidth - element.clientWidth}px`);
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);

  // When rows above come or go, the first row in view that is still there stays where it was.
  useLayoutEffect(() => {
    const before = drawn.current;
    drawn.current = { rows, tops };
    const { scrollTop } = box.current!;
    if (before.rows === rows || scrollTop === 0) return;
    const now = new Map(rows.map((row, index) => [row.key, tops[index]!]));
    for (let index = countAbove(before.tops, scrollTop); index < before.rows.length; index++) {
      const top = now.get(before.rows[index]!.key);
      if (top === undefined) continue;
      box.current!.scrollTop = scrollTop + top - before.tops[index]!;
      return;
    }
  }, [rows, tops]);

  const isEmpty = rows.length === 0;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a row that merely moves isn't followed
  useLayoutEffect(() => {
    const element = box.current!;
    const index = rows.findIndex((row) => row.key === revealKey);
    if (index < 0) return;
    const top = tops[index]!;
    const bottom = top + rows[index]!.height;
    if (top < element.scrollTop) element.scrollTop = top - 40;
    else if (bottom > element.scrollTop + element.clientHeight) element.scrollTop = bottom - element.clientHeight + 40;
  }, [revealKey, isEmpty]);

  const start = Math.max(0, countAbove(tops, view.top - OVERSCAN) - 1);
  const end = countAbove(tops, view.top + view.height + OVERSCAN);
  const height = isEmpty ? 0 : tops.at(-1)! + rows.at(-1)!.height;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only moves the focus between its buttons
    <div
      ref={box}
      className="sidebar-list"
      onScroll={(event) => setView({ top: event.currentTarget.scrollTop, height: event.currentTarget.clientHeight })}
      onKeyDown={moveFocus}
    >
      <div style={{ height }}>
        <div style={{ transform: `translateY(${tops[start] ?? 0}px)` }}>{rows.slice(start, end).map(renderRow)}</div>
      </div>
    </div>
  );
}
