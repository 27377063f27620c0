import { parseStoredActivityEvent } from "../activity.ts";
import { normalizeImageAttachments } from "../attachments.ts";
import type { MessageEvent } from "../records/index.ts";
import { cleanConversationText } from "../terminalText.ts";
import { type ActivityEntry, activityEntryFromEvent } from "./entries.ts";

/**
 * Adds an entry to a thread's activity. A thought that goes on replaces what was shown of it, under the id it had. An
 * event that is there already (pushed while its page was loading) changes nothing: the very same list comes back.
 */
export function appendActivityItem(list: ActivityEntry[], entry: ActivityEntry): ActivityEntry[] {
  for (let index = list.length - 1; list[index]?.ts === entry.ts; index--)
    if (list[index]!.id === entry.id) return list;
  const last = list.at(-1);
  if (entry.category !== "reasoning" || last?.category !== "reasoning") return [...list, entry];
  if (last.title === entry.title) return list;
  if (!last.itemId || last.itemId !== entry.itemId) return [...list, entry];
  return [...list.slice(0, -1), { ...entry, id: last.id }];
}

/** A page of the log as the conversation shows it: what was said, and what the agent did. */
export function splitStoredMessages(page: readonly MessageEvent[]): {
  restoredActivity: ActivityEntry[];
  restoredMessages: MessageEvent[];
} {
  let restoredActivity: ActivityEntry[] = [];
  const restoredMessages: MessageEvent[] = [];
  for (const message of page) {
    if (message.role === "system") {
      const event = parseStoredActivityEvent(message);
      const entry = event && activityEntryFromEvent(event);
      if (entry) restoredActivity = appendActivityItem(restoredActivity, entry);
      continue;
    }
    const content = cleanConversationText(message.content);
    const attachments = normalizeImageAttachments(message.attachments);
    if (content.trim() || attachments.length > 0) restoredMessages.push({ ...message, content, attachments });
  }
  return { restoredActivity, restoredMessages };
}
