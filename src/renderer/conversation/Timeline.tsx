import { memo, useDeferredValue, useState } from "react";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import { Bundle } from "./Bundle.tsx";
import type { ShownMessage } from "./entries.ts";
import { NewestChange } from "./FileLines.tsx";
import { Item } from "./Item.tsx";
import { Message } from "./Message.tsx";
import { createRowReader } from "./rows.ts";

const MessageRow = memo(Message);

/** About what a screen holds: they are drawn at once, the rows above them in the moment after. */
const firstRows = 30;

/** The conversation's rows, with activity folded between messages or in full, and what is being written at the end. */
export function Timeline() {
  const { conversation, stores } = useApp();
  const [readRows] = useState(createRowReader);
  const { items, condensed, todos, newestChange } = useSlice(stores.conversation, readRows);
  const drafts = useSlice(stores.conversation, (conversation) => conversation.drafts);
  const isCondensed = useSlice(stores.settings, (settings) => settings.current.condenseActivityTimeline !== false);
  const isDrawn = useDeferredValue(true, false);
  const [openChange, setOpenChange] = useState(newestChange);
  // Only before the eyes of who follows the end: nothing folds while it is read.
  if (openChange !== newestChange && conversation.isAtEnd()) setOpenChange(newestChange);
  const rows = (isCondensed ? condensed : items).slice(isDrawn ? 0 : -firstRows);
  // One list, in which a finished answer takes over the row of its draft: nothing of it is built anew.
  const elements = [
    ...rows.map((row, index) => {
      if (row.kind === "activity-bundle") {
        return <Bundle key={row.id} bundle={row} isLast={index === rows.length - 1 && drafts.length === 0} />;
      }
      const item = "item" in row ? row.item : row;
      if (item.kind === "message") {
        const { draftId, id }: ShownMessage = item.message;
        return <MessageRow key={draftId ?? id} message={item.message} />;
      }
      return <Item key={row.id} item={item} todos={item.kind === "event" ? todos.get(item.entry) : undefined} />;
    }),
    ...drafts.map((draft) => <MessageRow key={draft.id} message={draft} isDraft />),
  ];
  return (
    <NewestChange value={openChange}>
      <div className="timeline-rows">{elements}</div>
    </NewestChange>
  );
}
