// The rows of a conversation: messages and activity in order of time, with runs of like activity folded into groups.
// Both lists are built anew after each batch of events. Given the former result, rows that didn't change are the same
// objects as before, so that a view draws only the others.
import { isReadOnlyInspectionCommand } from "../commands.ts";
import type { MessageEvent } from "../records/index.ts";
import { type CommandRun, mergeCommandRuns } from "./commandRuns.ts";
import {
  type ActivityEntry,
  type ActivityFileChange,
  commandFromActivityTitle,
  countEditStatuses,
  type EditStatus,
  isVisibleActivity,
  mergeFileChanges,
} from "./entries.ts";
import { formatExplorationLabel } from "./exploration.ts";

/** Rows shown at first; a window raises its limit by what each older page adds. */
const DEFAULT_TIMELINE_LIMIT = 300;

interface Row {
  id: string;
  /** Milliseconds since the epoch; a group has the time of its first entry. */
  tsMs: number;
}

interface Group extends Row {
  entries: ActivityEntry[];
}

export type MessageItem = Row & { kind: "message"; message: MessageEvent };
export type EventItem = Row & { kind: "event"; entry: ActivityEntry };
export type CommandGroupItem = Group & {
  kind: "command-group";
  label: string;
  runs: CommandRun[];
  stateSummary: ReturnType<typeof countEditStatuses>;
};
export type ReadGroupItem = Group & { kind: "read-group"; label: string; runs: CommandRun[] };
export type FileGroupItem = Group & { kind: "file-group"; files: ActivityFileChange[]; status: EditStatus };
export type TimelineItem = MessageItem | EventItem | CommandGroupItem | ReadGroupItem | FileGroupItem;

type GroupKind = Exclude<TimelineItem["kind"], "message" | "event">;

interface Placed {
  id: string;
  tsMs: number;
  order: number;
  source: MessageEvent | ActivityEntry;
  /** Absent for messages. */
  traits?: Traits;
}

interface Traits {
  visible: boolean;
  tsMs: number;
  groupKind?: GroupKind;
}

/** Entries never change, so what follows from one is worked out once. */
const knownTraits = new WeakMap<ActivityEntry, Traits>();

function traitsOf(entry: ActivityEntry): Traits {
  let traits = knownTraits.get(entry);
  if (!traits) {
    traits = { visible: isVisibleActivity(entry), tsMs: Date.parse(entry.ts), groupKind: groupKindOf(entry) };
    knownTraits.set(entry, traits);
  }
  return traits;
}

function groupKindOf(entry: ActivityEntry): GroupKind | undefined {
  if (entry.category === "file_change") return "file-group";
  if (entry.category === "file_read") return "read-group";
  if (entry.category !== "command") return undefined;
  const command = entry.command ?? commandFromActivityTitle(entry.title) ?? "";
  return isReadOnlyInspectionCommand(command) ? "read-group" : "command-group";
}

/**
 * At one instant the message at position i comes before the entry at position k when i is at most k. All that is
 * reported of one thing stands where it began, however late its end comes: of a search or a tool call the last report,
 * of commands and changes each, for a group puts them together.
 */
function placeInTime(messages: readonly MessageEvent[], activity: readonly ActivityEntry[]): Placed[] {
  const placed: Placed[] = messages.map((source, index) => {
    const tsMs = Date.parse(source.ts);
    return { id: source.id, tsMs: Number.isNaN(tsMs) ? index : tsMs, order: 2 * index, source };
  });
  const reported = new Map<string, Placed>();
  let position = 0;
  for (const source of activity) {
    const traits = traitsOf(source);
    if (!traits.visible) continue;
    const { groupKind } = traits;
    const begun = reported.get(source.itemId ?? "");
    const earlier = begun?.traits?.groupKind === groupKind ? begun : undefined;
    if (earlier && !groupKind) {
      earlier.source = source;
      continue;
    }
    const own = { tsMs: Number.isNaN(traits.tsMs) ? position : traits.tsMs, order: 2 * position + 1 };
    const { tsMs, order } = earlier ?? own;
    const entry = { id: source.id, tsMs, order, source, traits };
    if (source.itemId && !earlier) reported.set(source.itemId, entry);
    placed.push(entry);
    position++;
  }
  return placed.sort((a, b) => a.tsMs - b.tsMs || a.order - b.order);
}

/** Whether both hold the very same objects. */
export const sameElements = (a: readonly unknown[], b: readonly unknown[]): boolean =>
  a.length === b.length && a.every((element, index) => element === b[index]);

function makeGroup(kind: GroupKind, id: string, tsMs: number, entries: ActivityEntry[]): TimelineItem {
  const group = { id, tsMs, entries };
  if (kind === "file-group") return { kind, ...group, ...mergeFileChanges(entries) };
  const runs = mergeCommandRuns(entries);
  if (kind === "read-group") return { kind, ...group, label: formatExplorationLabel(runs), runs };
  return { kind, ...group, label: "Commands", runs, stateSummary: countEditStatuses(runs) };
}

export function buildGroupedTimelineItems(
  messages: readonly MessageEvent[],
  activity: readonly ActivityEntry[],
  { limit = DEFAULT_TIMELINE_LIMIT, previous = [] }: { limit?: number; previous?: TimelineItem[] } = {},
): TimelineItem[] {
  const former = new Map(previous.map((item) => [item.id, item]));
  const placed = placeInTime(messages, activity).slice(-limit);
  const items: TimelineItem[] = [];
  for (let index = 0; index < placed.length; ) {
    const { id: sourceId, tsMs, source, traits } = placed[index]!;
    const groupKind = traits?.groupKind;
    let end = index + 1;
    if (groupKind) while (placed[end]?.traits?.groupKind === groupKind) end++;
    const id = groupKind ? `${groupKind}-event-${sourceId}` : `${traits ? "event" : "msg"}-${sourceId}`;
    const known = former.get(id);
    if (groupKind) {
      const entries = placed.slice(index, end).map((member) => member.source as ActivityEntry);
      const unchanged = known && "entries" in known && sameElements(known.entries, entries);
      items.push(unchanged ? known : makeGroup(groupKind, id, tsMs, entries));
    } else if (traits) {
      const entry = source as ActivityEntry;
      items.push(known?.kind === "event" && known.entry === entry ? known : { kind: "event", id, tsMs, entry });
    } else {
      const message = source as MessageEvent;
      items.push(
        known?.kind === "message" && known.message === message ? known : { kind: "message", id, tsMs, message },
      );
    }
    index = end;
  }
  return sameElements(items, previous) ? previous : items;
}
