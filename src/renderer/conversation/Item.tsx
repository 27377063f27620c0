import { memo } from "react";
import type { ActivityEntry } from "../../shared/timeline/entries.ts";
import type { TimelineItem } from "../../shared/timeline/items.ts";
import { CommandLines, ExplorationLine } from "./CommandLines.tsx";
import { EventLine } from "./EventLine.tsx";
import { FileLines } from "./FileLines.tsx";
import { Message } from "./Message.tsx";
import { TodoList } from "./TodoList.tsx";

/** One row of the full timeline. `todos` is the latest state of the to-do list that this row keeps current. */
export const Item = memo(function Item({ item, todos }: { item: TimelineItem; todos?: ActivityEntry }) {
  switch (item.kind) {
    case "message":
      return <Message message={item.message} />;
    case "command-group":
      return <CommandLines item={item} />;
    case "read-group":
      return <ExplorationLine item={item} />;
    case "file-group":
      return <FileLines item={item} />;
    case "event":
      if (item.entry.todos.length > 0) return <TodoList entry={item.entry} latest={todos} />;
      return <EventLine item={item} />;
  }
});
