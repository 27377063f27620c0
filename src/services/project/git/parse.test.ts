/*
 * Feeds the parsers short samples of git's output and compares the records they return, without
 * running git. The samples concentrate on where the format is ambiguous: parts that git leaves
 * out, separators that also occur inside names, and the exact length at which a diff is cut.
 */
import { expect, test } from "vitest";
import {
  DIFF_MAX_CHARS,
  parseBranches,
  parseHistoryCommits,
  parseOnelineCommits,
  parseShortStat,
  parseStatus,
  truncateDiff,
} from "./parse.ts";

// Counts that git leaves out become 0, also when the upstream is gone. Without a branch the field
// is missing altogether.
test.each([
  ["## main...origin/main [ahead 2, behind 13]", { branch: "main", upstream: "origin/main", ahead: 2, behind: 13 }],
  ["## main...origin/main [behind 3]", { branch: "main", upstream: "origin/main", ahead: 0, behind: 3 }],
  ["## fix/a...origin/fix/a [gone]", { branch: "fix/a", upstream: "origin/fix/a", ahead: 0, behind: 0 }],
  ["## alone", { branch: "alone", ahead: 0, behind: 0 }],
  ["## HEAD (no branch)", { ahead: 0, behind: 0 }],
  ["## No commits yet on main", { branch: "No commits yet on main", ahead: 0, behind: 0 }],
  ["", { ahead: 0, behind: 0 }],
])("branch line %j", (line, expected) => {
  expect(parseStatus(line)).toEqual({ ...expected, files: [] });
});

// A rename is listed under its new path. Quotes stay on the name, and an arrow inside them does
// not split it.
test.each([
  ["R  old.ts -> new.ts", "new.ts"],
  ['R  "a -> b" -> "c -> d"', '"c -> d"'],
  ['RM plain -> "new name"', '"new name"'],
  ['?? "a -> b"', '"a -> b"'],
  [" M src/a.ts", "src/a.ts"],
])("file line %j names %j", (line, path) => {
  expect(parseStatus(`## main\n${line}`).files.map((file) => file.path)).toEqual([path]);
});

test("a file can be staged and unstaged at once; an untracked one is neither", () => {
  // The first column is the index, the second the working tree: `MM` is changed in both, ` D` in
  // the working tree only.
  const flags = parseStatus("## main\nMM a\nA  b\n D c\n?? d").files.map((file) => [
    file.staged,
    file.unstaged,
    file.untracked,
  ]);
  expect(flags).toEqual([
    [true, true, false],
    [true, false, false],
    [false, true, false],
    [false, false, true],
  ]);
});

test("a local branch and its namesake on origin are one entry", () => {
  // `fork` follows another remote but has a namesake on origin; `renamed` has none, yet its
  // upstream is on origin. Both count as being there. `origin/HEAD` and `other/fork` get no entry.
  const local = "main|origin/main|*\nlocal||\nfork|other/fork|\nrenamed|origin/gone|";
  const remote = "origin/HEAD\norigin/main\norigin/Only-there\nother/fork\norigin/fork";
  expect(parseBranches(local, remote)).toEqual([
    { name: "fork", upstream: "other/fork", isCurrent: false, isLocal: true, isOnOrigin: true },
    { name: "local", isCurrent: false, isLocal: true, isOnOrigin: false },
    { name: "main", upstream: "origin/main", isCurrent: true, isLocal: true, isOnOrigin: true },
    { name: "Only-there", isCurrent: false, isLocal: false, isOnOrigin: true },
    { name: "renamed", upstream: "origin/gone", isCurrent: false, isLocal: true, isOnOrigin: true },
  ]);
});

test("commit lists and line counts", () => {
  // A line without a summary is dropped, as are empty ones.
  expect(parseOnelineCommits("abc123 Add a  b\ndef456 \n\n")).toEqual([{ hash: "abc123", summary: "Add a  b" }]);
  // Only the first three tabs separate fields, and only the outer parentheses come off the refs.
  expect(parseHistoryCommits("a1\t2026-01-02\t (HEAD -> main, tag: v(1))\tOne\ttab\nb2\t2026-01-01\t\tTwo")).toEqual([
    { hash: "a1", date: "2026-01-02", refs: "HEAD -> main, tag: v(1)", summary: "One\ttab" },
    { hash: "b2", date: "2026-01-01", summary: "Two" },
  ]);
  // Git omits the half that is zero.
  expect(parseShortStat("1 file changed, 1 insertion(+)")).toEqual({ addedLines: 1, removedLines: 0 });
  expect(parseShortStat("9 files changed, 12 insertions(+), 30 deletions(-)")).toEqual({
    addedLines: 12,
    removedLines: 30,
  });
});

test("only a diff beyond the limit is cut", () => {
  const longest = "x".repeat(DIFF_MAX_CHARS);
  expect(truncateDiff(longest)).toEqual({ diff: longest, truncated: false });
  // One character too many is replaced by the notice, so the result is longer than the limit.
  expect(truncateDiff(`${longest}y`)).toEqual({ diff: `${longest}\n\n... diff truncated ...`, truncated: true });
});
