import { formatStoredActivity, shouldPersistActivityEvent } from "../../shared/activity.ts";
import type {
  MessageEvent,
  SessionEvent,
  SessionEventData,
  SessionEventType,
  ThreadRunState,
} from "../../shared/records/index.ts";
import type { Repository } from "../store/repository.ts";
import { PacedPush } from "./pacedPush.ts";

/** A session event before it has its time. */
export type NewSessionEvent = Omit<SessionEvent, "ts">;

type Store = Pick<Repository, "appendMessage" | "appendPtyLog">;

/** The one way out for everything that an agent run reports: pushed to the windows, and stored where it is activity. */
export class SessionEvents {
  readonly #store: Store;
  readonly #windows: PacedPush;
  readonly #deleted = new Set<string>();
  /** Reasoning grows by the word: only the last text of an item is stored, once the item or its run ends. */
  readonly #reasoning = new Map<string, Map<string, SessionEvent>>();

  /** Hears every event before the windows do: what it emits in turn comes first. */
  onEvent: (event: NewSessionEvent) => void = () => {};

  constructor(store: Store, push: (event: SessionEvent) => void) {
    this.#store = store;
    this.#windows = new PacedPush(push);
  }

  emit(threadId: string, type: SessionEventType, payload: string, data?: SessionEventData): void {
    if (this.#deleted.has(threadId)) return;
    const given: NewSessionEvent = { threadId, type, payload, ...(data && { data }) };
    this.onEvent(given);
    const event = { ...given, ts: new Date().toISOString() };
    this.#windows.push(event);
    if (!shouldPersistActivityEvent(type, data)) return;
    if (data?.category === "reasoning" && data.itemId) this.#keepReasoning(event, data.itemId);
    else this.#storeActivity(event);
  }

  progress(threadId: string, payload: string, data?: SessionEventData): void {
    this.emit(threadId, "progress", payload, data);
  }

  /** Tells the windows alone; nothing that runs hears it as a step of the agent. */
  #announce(threadId: string, payload: string, data: SessionEventData): void {
    if (this.#deleted.has(threadId)) return;
    const ts = new Date().toISOString();
    this.#windows.push({ threadId, type: "progress", payload, ts, data: { category: "turn", ...data } });
  }

  announceRunState(threadId: string, runState: ThreadRunState): void {
    this.#announce(threadId, `Run state: ${runState}`, { runState });
  }

  /** Stores what a user, or somebody in a user's name, says to the agent, and shows it in every window. */
  storePrompt(entry: Pick<MessageEvent, "threadId" | "content" | "attachments">): MessageEvent {
    const message = this.#store.appendMessage({ ...entry, role: "user" });
    this.#announce(entry.threadId, "Prompt stored", { message });
    return message;
  }

  /** Stores and shows a piece of the agent's answer. */
  storeAnswer(threadId: string, text: string, data?: SessionEventData): void {
    if (this.#deleted.has(threadId)) return;
    this.#store.appendPtyLog(threadId, text);
    const { id, streamSeq } = this.#store.appendMessage({ threadId, role: "assistant", content: text });
    this.emit(threadId, "stdout", text, { ...data, messageId: id, streamSeq });
  }

  /** Stores the thoughts that a run left unfinished. */
  flushReasoning(threadId: string): void {
    const unfinished = this.#reasoning.get(threadId);
    this.#reasoning.delete(threadId);
    for (const event of unfinished?.values() ?? []) if (event.data?.text) this.#storeActivity(event);
  }

  /** Late events of these threads go nowhere: their rows are about to be deleted. */
  forget(threadIds: Iterable<string>): void {
    for (const threadId of threadIds) {
      this.#deleted.add(threadId);
      this.#windows.forget(threadId);
      this.#reasoning.delete(threadId);
    }
  }

  #keepReasoning(event: SessionEvent, itemId: string): void {
    const items = this.#reasoning.get(event.threadId) ?? new Map<string, SessionEvent>();
    if (event.data?.eventType === "item.completed") {
      items.delete(itemId);
      this.#storeActivity(event);
    } else {
      items.set(itemId, event);
      this.#reasoning.set(event.threadId, items);
    }
  }

  #storeActivity({ threadId, ...activity }: SessionEvent): void {
    const content = formatStoredActivity(activity);
    this.#store.appendMessage({ threadId, role: "system", content, ts: activity.ts });
  }
}
