/*
 * Checks on fake time how growing drafts are held back per thread. Events handed on are collected
 * as short strings, so both order and versions can be compared.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SessionEvent } from "../../shared/records/index.ts";
import { PacedPush } from "./pacedPush.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start() {
  const sent: string[] = [];
  // Drafts have an empty payload and show up by the length of their text.
  const pushes = new PacedPush(({ threadId, payload, data }) =>
    sent.push(`${threadId} ${payload || data?.text?.length}`),
  );
  const draft = (threadId: string, length: number, itemId = "1") => {
    const data = { category: "assistant_draft", itemId, text: "x".repeat(length) };
    pushes.push({ threadId, type: "progress", payload: "", ts: "", data });
  };
  const say = (threadId: string, payload: string) =>
    pushes.push({ threadId, type: "stdout", payload, ts: "" } satisfies SessionEvent);
  return { sent, pushes, draft, say };
}

test("a long text pauses between two versions, of which the latest counts; others don't wait for it", () => {
  const { sent, draft, say } = start();
  // The first goes out at once and brings a pause of 100,000 / 2000 = 50 ms; the second waits and
  // is replaced by the third.
  for (const length of [100_000, 100_001, 100_002]) draft("a", length);
  draft("b", 1);
  expect(sent).toEqual(["a 100000", "b 1"]);
  vi.advanceTimersByTime(49);
  expect(sent).toHaveLength(2);
  vi.advanceTimersByTime(1);
  expect(sent.slice(2)).toEqual(["a 100002"]);
  draft("a", 100_003);
  // An event that isn't a growing text first releases the waiting draft, which keeps the order.
  say("a", "done");
  expect(sent.slice(3)).toEqual(["a 100003", "a done"]);
  vi.runAllTimers();
  expect(sent).toHaveLength(5);
});

test("a new text leaves nothing of the one before behind, and a deleted thread is silent", () => {
  const { sent, draft, pushes } = start();
  draft("a", 50_000);
  draft("a", 50_001);
  // Another item releases 50,001, then waits out the new pause itself until `forget` drops it.
  draft("a", 1, "2");
  expect(sent).toEqual(["a 50000", "a 50001"]);
  pushes.forget("a");
  vi.runAllTimers();
  expect(sent).toHaveLength(2);
});
