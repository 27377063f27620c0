import { ArrowDown } from "lucide-react";
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { IconButton } from "../../ui/index.ts";
import { useApp } from "../app.ts";

/** Who comes down as near as this has come to the end; who leaves it has left with the first step. */
const tolerance = 24;
/** Above this the page before is asked for. */
const loadAbove = 80;

/**
 * Follows the end while the person is there, and leaves them alone elsewhere: then the browser keeps what they read in
 * its place, whatever changes above it.
 */
export function Scroller({ threadId, children }: { threadId: string; children: ReactNode }) {
  const { conversation, stores } = useApp();
  const box = useRef<HTMLElement>(null);
  const content = useRef<HTMLDivElement>(null);
  const atEnd = useRef(true);
  const [isAway, setAway] = useState(false);

  useLayoutEffect(() => {
    const element = box.current!;
    const loadOlder = () => void conversation.loadOlder(threadId);
    const findEnd = () => element.scrollHeight - element.clientHeight;
    /** Where the end was when the page was last laid out. */
    let end = 0;
    let top = 0;
    const toEnd = () => {
      atEnd.current = true;
      element.scrollTop = element.scrollHeight;
    };
    const look = () => {
      const now = findEnd();
      const isLeaving = element.scrollTop < top;
      top = element.scrollTop;
      // What has just come below is no sign that somebody left the end.
      atEnd.current = top >= Math.min(end, now) - (isLeaving ? 1 : tolerance);
      setAway(now - element.scrollTop > element.clientHeight / 2);
      if (element.scrollTop > loadAbove) return;
      // At the very top the browser would keep the top in view instead of what is read.
      if (now > 0) element.scrollTop ||= 1;
      loadOlder();
    };
    // Runs between layout and painting: nobody sees the step.
    const sizes = new ResizeObserver(() => {
      if (atEnd.current) toEnd();
      end = findEnd();
      look();
    });
    // A page in place of one of the same height changes no size, but may leave room for older ones all the same. That
    // shows once it is drawn.
    const stopFollowing = stores.conversation.subscribe(({ messages }, before) => {
      if (messages === before.messages) return;
      requestAnimationFrame(() => setTimeout(() => element.scrollTop <= loadAbove && loadOlder()));
    });
    sizes.observe(element);
    sizes.observe(content.current!);
    element.addEventListener("scroll", look, { passive: true });
    // Who opens a row wants to read it: what that adds is no reason to move on.
    const stay = ({ target }: Event) => {
      if ((target as Element).closest("[aria-expanded]")) atEnd.current = false;
    };
    element.addEventListener("click", stay);
    toEnd();
    const detach = conversation.attachView({
      isAtEnd: () => atEnd.current,
      scrollToEnd: toEnd,
      turnPage: (step) => element.scrollBy(0, step * 0.85 * element.clientHeight),
    });
    return () => {
      detach();
      stopFollowing();
      sizes.disconnect();
      element.removeEventListener("scroll", look);
      element.removeEventListener("click", stay);
    };
  }, [conversation, stores, threadId]);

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
