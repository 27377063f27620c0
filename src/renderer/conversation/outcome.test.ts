/*
 * Covers how checks are told from other commands and how a stretch of work is reduced to its
 * outcome. The second test sends made-up activity through the real grouping first, so it also
 * depends on how `buildGroupedTimelineItems` forms its groups.
 */
import { expect, test } from "vitest";
import type { ActivityEntry } from "../../shared/timeline/entries.ts";
import { buildGroupedTimelineItems } from "../../shared/timeline/items.ts";
import { isCheck, outcomeOf } from "./outcome.ts";

test("only tests and the like pass or fail", () => {
  const pick = (commands: string[]) => commands.filter((command) => isCheck({ command } as never));
  const checks = [
    "npm test",
    "npm run build && npx tsc --noEmit",
    "pytest -q",
    "./gradlew test",
    "go test ./...",
    "cd a; make check",
  ];
  expect(pick(checks)).toEqual(checks);
  // "echo npm test" fails because a runner must come first or follow "&&" or ";". "npm run build"
  // has a runner but no word for a check.
  const others = [
    "git add tests",
    "git commit -m 'Add tests'",
    "mkdir test",
    "npm run build",
    "npm install",
    "git checkout x",
    "echo npm test",
  ];
  expect(pick(others)).toEqual([]);
});

test("the outcome of some work is its last check and each changed file once, as it is now", () => {
  const file = (path: string, added: number) => ({
    path,
    kind: "update",
    diffTruncated: false,
    diffStats: { added, removed: 0 },
  });
  const steps: Partial<ActivityEntry>[] = [
    { category: "command", command: "npm test", status: "failed" },
    { category: "file_change", files: [file("a.ts", 1), file("b.ts", 1)] },
    { category: "command", command: "npm test", status: "completed" },
    { category: "command", command: "git push", status: "completed" },
    { category: "file_change", files: [file("a.ts", 5)] },
    { category: "reasoning", title: "Done" },
  ];
  // The entries lie one second apart, in the order of the steps. `step` is spread last so that it
  // overrides the defaults.
  const entries = steps.map((step, index) => {
    const ts = new Date(index * 1000).toISOString();
    return { id: String(index), ts, title: "", files: [], todos: [], tone: "info", ...step } as ActivityEntry;
  });
  // "git push" is the later command but no check, so the second "npm test" counts. For a.ts the 5
  // added lines replace the 1.
  const [check, edits, ...others] = outcomeOf(buildGroupedTimelineItems([], entries));
  expect(check).toMatchObject({ kind: "command-group", runs: [{ command: "npm test", status: "completed" }] });
  expect(edits).toMatchObject({ kind: "file-group", files: [file("a.ts", 5), file("b.ts", 1)] });
  expect(others).toEqual([]);
});
