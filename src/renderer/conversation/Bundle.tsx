import { ChevronRight } from "lucide-react";
import { memo, useEffect, useState } from "react";
import { cutText, lastPathSegment, toOneLine } from "../../shared/text.ts";
import { formatDayRelativeTime } from "../../shared/time.ts";
import type { ActivityBundle } from "../../shared/timeline/bundles.ts";
import type { TimelineItem } from "../../shared/timeline/items.ts";
import { classes, DurationLabel, LineCounts } from "../../ui/index.ts";
import { isCheck } from "./CommandLines.tsx";
import { Item } from "./Item.tsx";

/** They say more than the one line that would stand for them. */
const fewLines = 4;

function countLines(items: TimelineItem[]): number {
  return items.reduce((sum, item) => {
    if (item.kind === "command-group") return sum + item.runs.length;
    return sum + (item.kind === "file-group" ? item.files.length : 1);
  }, 0);
}

/** Everything the agent did between two messages: a few lines, or one that says what the many were. */
export const Bundle = memo(function Bundle({ bundle, isLast }: { bundle: ActivityBundle; isLast: boolean }) {
  const [open, setOpen] = useState(isLast);
  const [wasOpen, setWasOpen] = useState(isLast);
  useEffect(() => {
    if (isLast) setOpen(true);
  }, [isLast]);
  if (open && !wasOpen) setWasOpen(true);

  const { items, chips, tsMs, durationMs } = bundle;
  const isFew = countLines(items) <= fewLines;
  return (
    <div className={classes("bundle", open && "is-open")}>
      {!isFew && (
        <button type="button" className="work-heading" aria-expanded={open} onClick={() => setOpen(!open)}>
          <ChevronRight className="bundle-chevron" />
          <span>Activity</span>
          <span className="bundle-chips">{chips.join(" · ")}</span>
          <Results bundle={bundle} />
          <span className="work-end">
            <span className="bundle-time">{formatDayRelativeTime(tsMs)}</span>
            <DurationLabel ms={durationMs} />
          </span>
        </button>
      )}
      {(isFew || wasOpen) && (
        <div className="bundle-body" hidden={!isFew && !open}>
          {items.map((item) => (
            <Item key={item.id} item={item} />
          ))}
        </div>
      )}
    </div>
  );
});

/** What came of the work: how the last tests went, and what changed. */
function Results({ bundle: { items } }: { bundle: ActivityBundle }) {
  const runs = items.flatMap((item) => (item.kind === "command-group" ? item.runs : []));
  const lastCheck = runs.findLast((run) => isCheck(run) && run.status !== "in_progress");
  const failed = runs.filter((run) => run.status === "failed").length;
  const files = items.flatMap((item) => (item.kind === "file-group" ? item.files : []));
  const names = [...new Set(files.map((file) => lastPathSegment(file.path)))];
  const count = (name: "added" | "removed") => files.reduce((sum, file) => sum + (file.diffStats?.[name] ?? 0), 0);
  return (
    <>
      {lastCheck && (
        <span className={`bundle-result is-${lastCheck.status}`}>
          {cutText(toOneLine(lastCheck.command), 32)} {lastCheck.status === "failed" ? "failed" : "passed"}
        </span>
      )}
      {!lastCheck && failed > 0 && <span className="bundle-result is-failed">{failed} failed</span>}
      {names.length > 0 && (
        <>
          <span className="bundle-files">{names.join(", ")}</span>
          <LineCounts added={count("added")} removed={count("removed")} />
        </>
      )}
    </>
  );
}
