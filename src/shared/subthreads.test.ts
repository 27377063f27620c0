/*
 * Checks the text formats that parent and child threads exchange: proposal and feedback blocks are
 * parsed from messages, and a resume prompt is written and then read back. The last test feeds the
 * parsers long, nearly matching text to keep their running time in bounds.
 */
import { describe, expect, test } from "vitest";
import {
  formatParentResumePrompt,
  parseOrchestrationCompletion,
  parseSubthreadFeedback,
  parseSubthreadOutcomeLine,
  parseSubthreadProposal,
  parseSubthreadProposalJson,
  summarizeChildOutput,
} from "./subthreads.ts";
import { shortestRun } from "./testing.ts";

/**
 * `more` is spread last, so a case can blank the prompt that the helper sets.
 */
const task = (key: string, more = {}) => ({ key, title: "T", prompt: "P", ...more });
const json = (tasks: unknown[]) => JSON.stringify({ reason: " r ", parentGoal: "g", tasks });
/**
 * The tags are in mixed case on purpose, as they are matched without regard to case.
 */
const block = (tasks: unknown[]) => `Text\n<SUBTHREAD_proposal_v1>\n${json(tasks)}\n</subthread_PROPOSAL_v1> more`;

describe("proposals", () => {
  test("a sound block is read, and only the first one", () => {
    const message = `${block([task("API", { expectedOutput: " " }), task("ui")])}${block([task("other")])}`;
    expect(parseSubthreadProposal(message)).toEqual({ reason: "r", parentGoal: "g", tasks: [task("api"), task("ui")] });
  });

  test.each([
    ["nine tasks", Array.from({ length: 9 }, (_, index) => task(`${index}`))],
    ["keys that differ in case only", [task("a"), task("A")]],
    ["a task without a prompt", [task("a"), task("b", { prompt: " " })]],
    ["no task", []],
  ])("%s: nothing to act on", (_, tasks) => {
    // The strict reader refuses the whole block, while the display reader below keeps the sound
    // tasks: 9, 2, 1 and, with no proposal at all, 0.
    expect(parseSubthreadProposal(block(tasks))).toBeUndefined();
    expect(parseSubthreadProposalJson(json(tasks))?.tasks.length ?? 0).toBe(
      tasks.filter((t) => t.prompt.trim()).length,
    );
  });

  test("feedback keeps its sound entries", () => {
    const updates = [{ childThreadId: "c", feedback: "go" }, { childThreadId: "d" }, null];
    const message = `<subthread_feedback_v1>${JSON.stringify({ updates })}</subthread_feedback_v1>`;
    expect(parseSubthreadFeedback(message)).toEqual([{ childThreadId: "c", feedback: "go" }]);
    expect(parseSubthreadFeedback("<subthread_feedback_v1>{</subthread_feedback_v1>")).toEqual([]);
  });
});

test("the resume prompt is read back as it was written", () => {
  // These texts imitate the line's own separators: "[core]" isn't followed by a colon, so the scan
  // moves on to "[completed]", and the error is split at the first mark only, which keeps its
  // second "| error:".
  const outcomes = [
    { title: "Fix [core] part", status: "completed", childThreadId: "t-1", summary: "Done: a | b" },
    { title: "Docs", status: "failed", summary: summarizeChildOutput(undefined), error: "no | error: again" },
  ];
  const prompt = formatParentResumePrompt({ status: "failed", goal: "Ship\nit", outcomes });
  // Four opening lines, two outcomes and five closing lines make 11; the line break in the goal
  // must be folded, or there would be 12.
  expect(prompt.split("\n")).toHaveLength(11);
  expect(parseOrchestrationCompletion(`\r\n\n${prompt}`)).toMatchObject({
    status: "failed",
    goal: "Ship it",
    outcomes,
    canSpawnFollowUp: true,
    feedbackTag: "subthread_feedback_v1",
  });
  expect(parseOrchestrationCompletion(prompt.replace("Sub-thread outcomes:", ""))).toBeUndefined();
  expect(summarizeChildOutput("x ".repeat(200))).toMatch(/^.{280}\.\.\.$/);
});

// An id can't hold "|" or ":", so "x | y" fails the whole line. An error mark with nothing behind
// it stays part of the summary.
test.each([
  ["- A [b] c [done]: ok", { title: "A [b] c", status: "done", summary: "ok" }],
  ["- A [done] | childThreadId: x | y: ok", undefined],
  ["- A [done]: ok | error:", { title: "A", status: "done", summary: "ok | error:" }],
  ["- A [done]:", undefined],
  ["- [done]: ok", undefined],
  ["A [done]: ok", undefined],
])("outcome line %s", (line, outcome) => expect(parseSubthreadOutcomeLine(line)).toEqual(outcome));

test("long odd text takes no time", () => {
  for (const part of [
    "[",
    " [",
    "[ ",
    " [a]",
    " [a] | childThreadId: ",
    " | ",
    " ",
    "] ",
    " | error:",
    "<subthread_proposal_v1>",
  ]) {
    const long = part.repeat(Math.ceil(40_000 / part.length));
    // The three forms strain the title scan, the search for an error mark, and a closing bracket
    // that comes only at the very end.
    for (const line of [`- a${long}`, `- a [b]: ${long}x`, `- a${long}]`])
      for (const parse of [parseSubthreadOutcomeLine, parseSubthreadProposal]) {
        expect(
          shortestRun(() => parse(line)),
          `${parse.name} ${part}`,
        ).toBeLessThan(20);
      }
  }
});
