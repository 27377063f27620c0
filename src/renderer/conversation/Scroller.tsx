import { ArrowDown } from "lucide-react";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { IconButton } from "../../ui/index.ts";
import { useApp } from "../app.ts";

/** Still counts as the end. */
const tolerance = 24;
/** Above this the page before is asked for. */
const loadAbove = 80;

/**
 * Follows the end while the person is there, and leaves them alone elsewhere: then the browser keeps what they read in
 * its place, whatever changes above it.
 */
export function Scroller({ threadId, children }: { threadId: string; children: ReactNode }) {
  const { conversation } = useApp();
  const box = useRef<HTMLElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const atEnd = useRef(true);
  const [isAway, setAway] = useState(false);

  useLayoutEffect(() => {
    const element = box.current!;
    const toEnd = () => {
      atEnd.current = true;
      element.scrollTop = element.scrollHeight;
    };
    const look = () => {
      const left = element.scrollHeight - element.scrollTop - element.clientHeight;
      atEnd.current = left <= tolerance;
      setAway(left > element.clientHeight / 2);
      if (element.scrollTop > loadAbove) return;
      // At the very top the browser would keep the top in view instead of what is read.
      if (left > 0) element.scrollTop ||= 1;
      void conversation.loadOlder(threadId);
    };
    // Runs between layout and painting: nobody sees the step.
    const sizes = new ResizeObserver(() => {
      if (atEnd.current) toEnd();
      look();
    });
    sizes.observe(element);
    sizes.observe(content.current!);
    element.addEventListener("scroll", look, { passive: true });
    // Who opens a row wants to read it: what that adds is no reason to move on.
    const afterClick = () => requestAnimationFrame(look);
    element.addEventListener("click", afterClick);
    toEnd();
    const detach = conversation.attachView({ isAtEnd: () => atEnd.current, scrollToEnd: toEnd });
    return () => {
      detach();
      sizes.disconnect();
      element.removeEventListener("scroll", look);
      element.removeEventListener("click", afterClick);
    };
  }, [conversation, threadId]);

  return (
    <div className="timeline">
      <section ref={box} className="timeline-scroller" aria-label="Conversation">
        <div ref={content} className="timeline-column">
          {children}
        </div>
      </section>
      {isAway && (
        <IconButton
          kind="outline"
          className="timeline-to-end"
          label="Jump to the end"
          tooltipSide="above"
          onClick={conversation.scrollToEnd}
        >
          <ArrowDown />
        </IconButton>
      )}
    </div>
  );
}
