import { buildActivityBundles, type CondensedRow } from "../../shared/timeline/bundles.ts";
import type { ActivityEntry, ActivityFileChange } from "../../shared/timeline/entries.ts";
import { buildGroupedTimelineItems, type TimelineItem } from "../../shared/timeline/items.ts";
import type { Conversation } from "../state/stores.ts";

interface TimelineRows {
  items: TimelineItem[];
  condensed: CondensedRow[];
  /** By the first to-do list of each turn, the latest: that one row is kept current, and later ones only tell of it. */
  todos: ReadonlyMap<ActivityEntry, ActivityEntry>;
  /** What the agent has changed last, unless a prompt came since. */
  newestChange?: ActivityFileChange;
}

/** Reads a conversation's rows. What didn't change since the last reading is the same object again. */
export function createRowReader(): (conversation: Conversation) => TimelineRows {
  let messages: Conversation["messages"] | undefined;
  let activity: Conversation["activity"] | undefined;
  let rows: TimelineRows = { items: [], condensed: [], todos: new Map() };
  return (conversation) => {
    if (conversation.messages === messages && conversation.activity === activity) return rows;
    ({ messages, activity } = conversation);
    // How much a window holds is decided where its lists grow.
    const limit = Number.POSITIVE_INFINITY;
    const items = buildGroupedTimelineItems(messages, activity, { limit, previous: rows.items });
    if (items !== rows.items) {
      const condensed = buildActivityBundles(items, rows.condensed);
      rows = { items, condensed, todos: latestTodos(items), newestChange: findNewestChange(items) };
    }
    return rows;
  };
}

function latestTodos(items: TimelineItem[]): Map<ActivityEntry, ActivityEntry> {
  const latest = new Map<ActivityEntry, ActivityEntry>();
  let first: ActivityEntry | undefined;
  for (const item of items) {
    if (item.kind === "message" && item.message.role === "user") first = undefined;
    if (item.kind !== "event" || item.entry.category !== "plan") continue;
    first ??= item.entry;
    latest.set(first, item.entry);
  }
  return latest;
}

function findNewestChange(items: TimelineItem[]): ActivityFileChange | undefined {
  const last = items.findLast(
    (item) => item.kind === "file-group" || (item.kind === "message" && item.message.role === "user"),
  );
  return last?.kind === "file-group"
    ? last.entries.flatMap((entry) => entry.files).findLast((file) => file.diff)
    : undefined;
}
