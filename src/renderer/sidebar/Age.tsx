import { useSyncExternalStore } from "react";
import { formatRelativeTimeShort } from "../../shared/time.ts";

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

function everyMinute(listener: () => void) {
  listeners.add(listener);
  timer ??= setInterval(() => {
    for (const tell of listeners) tell();
  }, 60_000);
  return () => {
    listeners.delete(listener);
    if (listeners.size > 0) return;
    clearInterval(timer);
    timer = undefined;
  };
}

/** How long ago, in a few letters that keep up with the clock. */
export function Age({ time }: { time: string | undefined }) {
  return useSyncExternalStore(everyMinute, () => formatRelativeTimeShort(time));
}
