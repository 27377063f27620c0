/*
 * Shows its children cut short by a style and offers a button for the rest, but only while
 * something is really cut off. Once opened it stays open, as nothing sets `whole` back.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { classes } from "../../ui/index.ts";

/** The beginning of something long, and the rest on request: nothing scrolls inside the conversation. */
export function Excerpt({ children }: { children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  const [isCut, setCut] = useState(false);
  const [whole, setWhole] = useState(false);

  useLayoutEffect(() => {
    const element = box.current!;
    // Both heights are whole numbers, so up to 2 pixels of difference pass as rounding.
    const measure = () => setCut(element.scrollHeight > element.clientHeight + 2);
    measure();
    // Content that grows or a window that narrows can change the answer later.
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);

  return (
    <>
      <div ref={box} className={classes("excerpt", !whole && "is-short")}>
        {children}
      </div>
      {isCut && (
        <button
          type="button"
          className="excerpt-more"
          aria-label="Expand trace output"
          aria-expanded={false}
          onClick={() => setWhole(true)}
        >
          ...
        </button>
      )}
    </>
  );
}
