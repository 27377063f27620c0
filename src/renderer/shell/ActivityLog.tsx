/*
 * Shows the latest lines of the activity log with a button that clears them. An empty log renders
 * nothing, so clearing also hides the section.
 */
import { Button } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";

const SHOWN_LINES = 80;

/** What went wrong or was done on the side. There while it has something to say. */
export function ActivityLog() {
  const { log } = useApp().stores;
  const lines = useSlice(log, (state) => state.lines);
  if (lines.length === 0) return null;
  // With 200 lines this is 120, and the keys below run from 120 to 199. Keys count from the start
  // of the log, so a line keeps its key as later ones are appended.
  const first = Math.max(0, lines.length - SHOWN_LINES);
  return (
    <section className="activity-log" aria-label="Activity">
      <header>
        <h2>Activity</h2>
        <Button kind="quiet" size="small" onClick={() => log.set({ lines: [] })}>
          Clear
        </Button>
      </header>
      <div className="activity-lines">
        <ol role="log">
          {lines.slice(first).map((line, index) => (
            <li key={first + index}>{line}</li>
          ))}
        </ol>
      </div>
    </section>
  );
}
