/*
 * Checks which words of a text count as mentions, and what becomes of them in the prompt for the
 * agent.
 */
import { expect, test } from "vitest";
import { findMentions, writePrompt } from "./prompt.ts";

const skills = [{ name: "Review", path: "/review", description: "", enabled: true, scope: "user" }];
const files = ["docs/limits.md", "src/a.ts", "[id].ts"].map((path) => ({ path, updatedAtMs: 0 }));
/**
 * The first path is the beginning of the second, so the longer one must win where both fit. The
 * last is in no file list and counts only because it was picked.
 */
const mentionable = { skills, files, picked: ["my notes.md", "my notes.md.bak", "gone.ts"] };

// The last row holds near misses: a letter before "@", a longer file ending, a folder, and a skill
// in brackets.
test.each([
  ["See @docs/limits.md, (@src/a.ts) and $review", ["@docs/limits.md", "@src/a.ts", "$review"]],
  ["@my notes.md.bak @my notes.md @gone.ts.", ["@my notes.md.bak", "@my notes.md", "@gone.ts"]],
  ["@[id].ts /REVIEW\n/review", ["@[id].ts", "/REVIEW", "/review"]],
  ["me@src/a.ts @src/a.tsx @src $reviews a/review (/review) @", []],
])("mentions in %j", (text, expected) => {
  expect(findMentions(text, mentionable).map(({ start, end }) => text.slice(start, end))).toEqual(expected);
});

test("the agent gets the text as typed, without its skills, and the list of its files", () => {
  const text = "Fix @src/a.ts:\n\n    if  x:\n$review @src/a.ts @docs/limits.md\n";
  const { words, prompt } = writePrompt({ text, attachments: [], files: [] }, mentionable);
  expect(words).toBe("Fix @src/a.ts:\n\n    if  x:\n@src/a.ts @docs/limits.md");
  expect(prompt.input).toBe(`${words}\n\nReferenced files:\n- src/a.ts\n- docs/limits.md`);
  expect(prompt.skills).toEqual([{ name: "Review", path: "/review" }]);
});
