// A page bridge for tests: answers from a table of handlers, records every request, and pushes events at will.
import { createDesktopApi, type DesktopApi, IPC_CHANNELS, type RequestHandlers } from "../../shared/bridge.ts";

type PartialHandlers = {
  [Namespace in keyof RequestHandlers<void>]?: Partial<RequestHandlers<void>[Namespace]>;
};

export interface FakeBridge {
  api: DesktopApi;
  requests: { channel: string; payload: unknown }[];
  /** Pushes one event to every listener of a subscription, e.g. `push("sessions", "onEvent", event)`. */
  push(namespace: keyof DesktopApi, subscription: string, event: unknown): void;
  /** Adds or replaces handlers. */
  answer(handlers: PartialHandlers): void;
}

/** Requests without a handler stay open for ever, like a core that is busy. */
export function createFakeBridge(handlers: PartialHandlers = {}): FakeBridge {
  const byChannel = new Map<string, (payload: unknown) => unknown>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const requests: FakeBridge["requests"] = [];
  const answer = (table: PartialHandlers) => {
    for (const [namespace, operations] of Object.entries(table)) {
      const entries = IPC_CHANNELS[namespace as keyof typeof IPC_CHANNELS] as Record<string, { channel: string }>;
      for (const [name, handler] of Object.entries(operations ?? {})) {
        byChannel.set(entries[name]!.channel, handler as (payload: unknown) => unknown);
      }
    }
  };
  answer(handlers);
  return {
    requests,
    answer,
    api: createDesktopApi({
      async request(channel, payload) {
        requests.push({ channel, payload });
        const handler = byChannel.get(channel);
        return handler ? await handler(payload) : new Promise(() => {});
      },
      subscribe(event, listener) {
        const group = listeners.get(event) ?? new Set();
        listeners.set(event, group.add(listener));
        return () => group.delete(listener);
      },
    }),
    push(namespace, subscription, event) {
      const entry = (IPC_CHANNELS[namespace] as unknown as Record<string, { event: string }>)[subscription]!;
      for (const listener of listeners.get(entry.event) ?? []) listener(event);
    },
  };
}

/** Local storage that starts empty and ends with the page. */
export function memoryStorage(entries: Record<string, string> = {}) {
  const map = new Map(Object.entries(entries));
  return {
    getItem: (key: string) => map.get(key) ?? null,
    setItem: (key: string, text: string) => void map.set(key, text),
    removeItem: (key: string) => void map.delete(key),
  };
}
