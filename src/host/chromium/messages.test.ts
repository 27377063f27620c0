/*
 * Checks how messages queued before a page connects are split into batches, with a fake session
 * that records each script.
 */
import { expect, test } from "vitest";
import type { Session } from "./connection.ts";
import { Messages } from "./messages.ts";

test("what piles up for a page goes in parts that a browser can take, in order", async () => {
  const batches: unknown[][] = [];
  const session = {
    async send(_method: string, { expression }: { expression: string }) {
      // Parsed twice: the script's argument is a string literal that holds the JSON array.
      batches.push(JSON.parse(JSON.parse(expression.slice("receive(".length, -1))));
    },
  } as unknown as Session;
  const messages = new Messages(session, "receive", () => {});
  const text = "x".repeat(1_000_000);
  for (let number = 0; number < 10; number++) messages.push("event", { number, text });
  messages.connect({ id: 1, uniqueId: "1" });
  await new Promise((resolve) => setImmediate(resolve));
  // Three messages stay below 4,000,000 characters, so a fourth joins and ends the batch.
  expect(batches.map((batch) => batch.length)).toEqual([4, 4, 2]);
  const numbers = batches.flat().map((message) => (message as [string, { number: number }])[1].number);
  expect(numbers).toEqual([0, 1, 2, 3, 4, 5, 6, 7, 8, 9]);
});
