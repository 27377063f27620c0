/*
 * Draws one bundle of timeline items in one of two forms. A bundle of few lines shows its items in
 * full and has no heading. A longer one gets a heading that switches between all its items and
 * only the outcome picked from them.
 */
import { ChevronRight } from "lucide-react";
import { memo, useEffect, useState } from "react";
import { formatDayRelativeTime } from "../../shared/time.ts";
import type { ActivityBundle } from "../../shared/timeline/bundles.ts";
import type { TimelineItem } from "../../shared/timeline/items.ts";
import { classes, DurationLabel } from "../../ui/index.ts";
import { Item } from "./Item.tsx";
import { outcomeOf } from "./outcome.ts";

/** Up to here each thing that was done keeps its own line, one press away from its details. */
const fewLines = 16;

function countLines(items: TimelineItem[]): number {
  return items.reduce((sum, item) => {
    // Groups count by what they hold: three commands, two files and one message make 3 + 2 + 1 = 6
    // lines.
    if (item.kind === "command-group") return sum + item.runs.length;
    return sum + (item.kind === "file-group" ? item.files.length : 1);
  }, 0);
}

const show = (items: TimelineItem[]) => items.map((item) => <Item key={item.id} item={item} />);

/** Everything the agent did between two messages: a few lines, or how many steps it took and what came of them. */
export const Bundle = memo(function Bundle({ bundle, isLast }: { bundle: ActivityBundle; isLast: boolean }) {
  const [open, setOpen] = useState(isLast);
  const [wasOpen, setWasOpen] = useState(isLast);
  // Opens a bundle that becomes the last one. Nothing closes it when another follows, and a
  // person's own closing stands until then.
  useEffect(() => {
    if (isLast) setOpen(true);
  }, [isLast]);
  // Never set back: items drawn once stay mounted and are only hidden, so rows keep their own
  // state.
  if (open && !wasOpen) setWasOpen(true);

  const { items, chips, tsMs, durationMs } = bundle;
  const isFew = countLines(items) <= fewLines;
  const isWhole = isFew || open;
  return (
    <div className={classes("bundle", open && "is-open")}>
      {!isFew && (
        <button type="button" className="work-heading" aria-expanded={open} onClick={() => setOpen(!open)}>
          <ChevronRight className="bundle-chevron" />
          <span>Activity</span>
          <span className="bundle-chips">{chips.join(" · ")}</span>
          <span className="work-end">
            <span className="bundle-time">{formatDayRelativeTime(tsMs)}</span>
            <DurationLabel ms={durationMs} />
          </span>
        </button>
      )}
      {!isWhole && <div>{show(outcomeOf(items))}</div>}
      {(isWhole || wasOpen) && <div hidden={!isWhole}>{show(items)}</div>}
    </div>
  );
});
