import { pluralize } from "../text.ts";
import { type EventItem, type MessageItem, sameElements, type TimelineItem } from "./items.ts";

/** All activity between two messages, as one quiet line. */
export interface ActivityBundle {
  kind: "activity-bundle";
  id: string;
  /** In order, never empty. */
  items: TimelineItem[];
  chips: string[];
  /** The time of the last item. */
  tsMs: number;
  durationMs: number;
}

export type CondensedRow =
  | { kind: "message"; id: string; item: MessageItem }
  | { kind: "plan" | "notice"; id: string; item: EventItem }
  | ActivityBundle;

const counters = [
  ["thought", "thoughts"],
  ["exploration", "exploration steps"],
  ["command", "commands"],
  ["edit", "edits"],
  ["search", "searches"],
  ["update", "updates"],
] as const;

/** Which counter an item adds to, and how much. */
function countOf(item: TimelineItem): [(typeof counters)[number][0], number] {
  if (item.kind === "command-group") return ["command", item.runs.length];
  if (item.kind === "read-group") return ["exploration", item.runs.length];
  if (item.kind === "file-group") return ["edit", item.files.length || 1];
  const category = item.kind === "event" ? item.entry.category : undefined;
  if (category === "reasoning") return ["thought", 1];
  return [category === "web_search" ? "search" : "update", 1];
}

function makeBundle(id: string, items: TimelineItem[]): ActivityBundle {
  const counts = new Map<string, number>();
  for (const [counter, count] of items.map(countOf)) counts.set(counter, (counts.get(counter) ?? 0) + count);
  const chips = counters.flatMap(([singular, plural]) => {
    const count = counts.get(singular);
    return count ? [pluralize(count, singular, plural)] : [];
  });
  const tsMs = items.at(-1)!.tsMs;
  return { kind: "activity-bundle", id, items, chips, tsMs, durationMs: Math.max(0, tsMs - items[0]!.tsMs) };
}

const noticeCategories = new Set(["user_input_request", "context_compaction", "review"]);

/** What a person must see in any case: nothing for activity that can be folded away. */
function aloneAs(item: TimelineItem): "message" | "plan" | "notice" | undefined {
  if (item.kind === "message") return "message";
  if (item.kind !== "event") return undefined;
  const { category = "", tone } = item.entry;
  if (category === "plan") return "plan";
  return tone === "error" || noticeCategories.has(category) ? "notice" : undefined;
}

/** Messages, plans and notices (failures, questions, reviews) stay rows of their own. Given the former result, unchanged rows are the same objects. */
export function buildActivityBundles(items: readonly TimelineItem[], previous: CondensedRow[] = []): CondensedRow[] {
  const former = new Map(previous.map((row) => [row.id, row]));
  const rows: CondensedRow[] = [];
  let open: TimelineItem[] = [];
  const close = () => {
    if (open.length === 0) return;
    const id = `activity-bundle-${open[0]!.id}`;
    const known = former.get(id);
    const unchanged = known?.kind === "activity-bundle" && sameElements(known.items, open);
    rows.push(unchanged ? known : makeBundle(id, open));
    open = [];
  };
  for (const item of items) {
    const kind = aloneAs(item);
    if (!kind) {
      open.push(item);
      continue;
    }
    close();
    const known = former.get(item.id);
    if (known && "item" in known && known.item === item) rows.push(known);
    else rows.push({ kind, id: item.id, item } as CondensedRow);
  }
  close();
  return sameElements(rows, previous) ? previous : rows;
}
