// How the open thread's timeline grows: by pages of the log and by what the core pushes. Nothing here has a state.
import type { MessageEvent, MessagePage, SessionEvent } from "../../shared/records/index.ts";
import { SUBTHREAD_FEEDBACK_TAG, SUBTHREAD_PROPOSAL_TAG } from "../../shared/subthreads.ts";
import { cleanConversationText } from "../../shared/terminalText.ts";
import { appendActivityItem, splitStoredMessages } from "../../shared/timeline/activityList.ts";
import { activityEntryFromEvent, isVisibleActivity } from "../../shared/timeline/entries.ts";
import type { Conversation } from "../state/stores.ts";

/** A message that began as a draft. It keeps the row that it had then. */
export interface ShownMessage extends MessageEvent {
  draftId?: string;
}

/** Log entries that a window takes from one page; the rest of a very long run comes by scrolling up. */
const PAGE_ENTRIES = 1000;
/** Entries that a window holds before it lets the oldest go. */
const MOST_ENTRIES = 1500;
const KEPT_ENTRIES = 500;

export function cutPage(page: MessagePage): MessagePage {
  if (page.events.length <= PAGE_ENTRIES) return page;
  const events = page.events.slice(-PAGE_ENTRIES);
  return { events, hasMore: true, nextBeforeStreamSeq: events[0]!.streamSeq };
}

export function withNewestPage(conversation: Conversation, page: MessagePage, missed: SessionEvent[]): Conversation {
  const { restoredMessages: messages, restoredActivity: activity } = splitStoredMessages(page.events);
  // A thought is stored once, when it is complete: its earlier forms are no entries of their own.
  const thoughts = new Set(activity.filter((entry) => entry.category === "reasoning").map((entry) => entry.itemId));
  const later = missed.filter(({ data }) => data?.category !== "reasoning" || !thoughts.has(data.itemId));
  return withEvents({ ...conversation, phase: "ready", messages, activity, drafts: [] }, later);
}

export function withOlderPage(conversation: Conversation, page: MessagePage): Conversation {
  const { restoredMessages, restoredActivity } = splitStoredMessages(page.events);
  return {
    ...conversation,
    messages: inFront(conversation.messages, restoredMessages),
    activity: inFront(conversation.activity, restoredActivity),
  };
}

function inFront<Entry extends { id: string }>(list: Entry[], older: Entry[]): Entry[] {
  const known = new Set(list.map((entry) => entry.id));
  const added = older.filter((entry) => !known.has(entry.id));
  return added.length > 0 ? [...added, ...list] : list;
}

/** Whether the event says all that the one before it said. */
export function supersedes(event: SessionEvent, before: SessionEvent | undefined): boolean {
  const { category, itemId } = event.data ?? {};
  return (
    (category === "assistant_draft" || category === "reasoning") &&
    itemId !== undefined &&
    before?.data?.itemId === itemId &&
    before.data.category === category
  );
}

/** Events that are in the conversation already change nothing. */
export function withEvents(conversation: Conversation, events: readonly SessionEvent[]): Conversation {
  let { messages, activity, drafts } = conversation;
  for (const event of events) {
    const { type, data } = event;
    if (data?.message) messages = withPrompt(messages, data.message);
    else if (type === "stdout") {
      messages = withAnswer(messages, event);
      if (drafts.some((draft) => draft.id === data?.itemId)) {
        drafts = drafts.filter((draft) => draft.id !== data?.itemId);
      }
    } else if (data?.category === "assistant_draft") drafts = withDraft(drafts, event);
    else {
      // What an earlier turn left unfinished was stored with its end.
      if (data?.eventType === "turn.started" && drafts.length > 0) drafts = [];
      const entry = activityEntryFromEvent(event);
      const isNew = entry && isVisibleActivity(entry) && !activity.some((known) => known.id === entry.id);
      if (isNew) activity = appendActivityItem(activity, entry);
    }
  }
  const isSame =
    messages === conversation.messages && activity === conversation.activity && drafts === conversation.drafts;
  return isSame ? conversation : { ...conversation, messages, activity, drafts };
}

function withDraft(drafts: MessageEvent[], { threadId, ts, data }: SessionEvent): MessageEvent[] {
  const id = data?.itemId ?? "";
  const content = withoutOpenBlock(cleanConversationText(data?.text ?? ""));
  const at = drafts.findIndex((draft) => draft.id === id);
  if (at >= 0) return drafts.with(at, { ...drafts[at]!, content });
  return [...drafts, { id, threadId, role: "assistant", content, ts, streamSeq: 0 }];
}

const blockTags = ["proposed_plan", SUBTHREAD_PROPOSAL_TAG, SUBTHREAD_FEEDBACK_TAG];

/** The head of a table that has no rows yet is no table, but a line of strokes. */
const openTable = /(?:^|\n\n)\|[^\n]*(?:\n[| \t:-]*)?$/;

/** Cuts off what can't be shown before it is complete: a block for machines, the beginning of its tag, a table's head. */
function withoutOpenBlock(given: string): string {
  const text = given.replace(openTable, "");
  const tag = text.slice(text.lastIndexOf("<"));
  if (tag.startsWith("<") && blockTags.some((name) => `<${name}>`.startsWith(tag))) return text.slice(0, -tag.length);
  for (const name of blockTags) {
    const start = text.lastIndexOf(`<${name}>`);
    if (start >= 0 && !text.includes(`</${name}>`, start)) return text.slice(0, start);
  }
  return text;
}

function withAnswer(messages: MessageEvent[], { threadId, payload, ts, data }: SessionEvent): MessageEvent[] {
  const content = cleanConversationText(payload);
  const { messageId: id = crypto.randomUUID(), streamSeq = 0, itemId: draftId } = data ?? {};
  if (!content.trim() || messages.some((message) => message.id === id)) return messages;
  const answer: ShownMessage = { id, threadId, role: "assistant", content, ts, streamSeq, draftId };
  return [...messages, answer];
}

/** Prompts that the window has added itself are at no position of the log yet. */
export const isStored = (message: MessageEvent): boolean => message.streamSeq > 0;

function withPrompt(messages: MessageEvent[], stored: MessageEvent): MessageEvent[] {
  const [prompt] = splitStoredMessages([stored]).restoredMessages;
  if (!prompt || messages.some((message) => message.id === prompt.id)) return messages;
  const own = messages.findIndex((message) => !isStored(message) && isSamePrompt(message, prompt));
  return own < 0 ? [...messages, prompt] : messages.with(own, prompt);
}

/** Adds a prompt that is on its way, unless its stored entry has come first. */
export function withLocalPrompt(conversation: Conversation, prompt: MessageEvent): Conversation {
  const last = conversation.messages.findLast((message) => message.role === "user");
  if (last && isSamePrompt(last, prompt)) return conversation;
  return { ...conversation, messages: [...conversation.messages, prompt] };
}

const isSamePrompt = (a: MessageEvent, b: MessageEvent): boolean =>
  a.role === "user" && a.content === b.content && (a.attachments?.length ?? 0) === (b.attachments?.length ?? 0);

/**
 * Lets the oldest entries of a conversation go that has grown for hours. They can be loaded again from `olderCursor`
 * on, so it is cut at a message: only those have a position in the log.
 */
export function forgetOldest(conversation: Conversation): { conversation: Conversation; olderCursor: number } | null {
  const { messages, activity } = conversation;
  if (messages.length + activity.length <= MOST_ENTRIES) return null;
  const laterThan = (ts: string) => {
    const at = activity.findIndex((entry) => entry.ts >= ts);
    return at < 0 ? activity.length : at;
  };
  const at = messages.findLastIndex((message, index) => {
    const left = messages.length - index + activity.length - laterThan(message.ts);
    return index > 0 && isStored(message) && left >= KEPT_ENTRIES;
  });
  const first = messages[at];
  if (!first) return null;
  return {
    conversation: { ...conversation, messages: messages.slice(at), activity: activity.slice(laterThan(first.ts)) },
    olderCursor: first.streamSeq,
  };
}
