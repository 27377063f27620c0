/*
 * Checks the diffs that FileDiffs attaches to a list of changed files, using real folders and real
 * git. The cases cover where a diff comes from, how file names reach git and come back, what is
 * shown where there is no repository, and when an earlier answer may be used again. The last test
 * takes the line counting by itself.
 */
import { rmSync, utimesSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { commitAll, git, makeRepository, temporaryFolder, writeFiles } from "../../../test/support/repositories.ts";
import { runGit } from "../project/git/run.ts";
import { diffStatsFromText, FileDiffs } from "./fileDiffs.ts";

test("each changed file gets its diff, from wherever git has one", async () => {
  const folder = makeRepository({ "src/a.ts": "one\n", "b.ts": "one\n", "c.ts": "one\n" });
  // Each file ends up in a different state: a.ts changed but not staged, b.ts staged, c.ts
  // deleted, new.ts unknown to git. The expected sources below follow from that.
  writeFiles(folder, { "src/a.ts": "two\n", "b.ts": "two\n", "new.ts": "1\n2\n" });
  git(folder, "add", "b.ts");
  rmSync(join(folder, "c.ts"));
  const entries = await new FileDiffs().enrich(folder, [
    { path: "src\\a.ts", kind: "update" },
    { path: join(folder, "b.ts"), kind: "update" },
    { path: "c.ts", kind: "delete" },
    { path: "new.ts", kind: "add" },
    { path: "same.ts", kind: "update" },
  ]);
  expect(entries.map(({ diffSource, diffStats, diffError }) => [diffSource ?? diffError, diffStats])).toEqual([
    ["git_diff_worktree", { added: 1, removed: 1 }],
    ["git_diff_cached", { added: 1, removed: 1 }],
    ["git_diff_worktree", { added: 0, removed: 1 }],
    ["git_diff_no_index", { added: 2, removed: 0 }],
    ["No git diff output for this change.", undefined],
  ]);
  // The path comes back as it was given, backslash included, although git found the file.
  expect(entries[0]).toMatchObject({ path: "src\\a.ts", kind: "update", diffTruncated: false });
});

test("names with brackets and letters beyond ASCII are taken and shown as they are", async () => {
  // Read as a pattern, [id].ts also matches i.ts. That file changes too, so a pattern would spoil
  // the count of one line added and one removed.
  const folder = makeRepository({ "[id].ts": "one\n", "i.ts": "one\n", "größe.ts": "one\n" });
  writeFiles(folder, { "[id].ts": "two\n", "i.ts": "two\n", "größe.ts": "two\n" });
  // Forces colour codes even into a pipe; they would break the match on the header line below.
  git(folder, "config", "color.ui", "always");
  const changes = ["[id].ts", "größe.ts"].map((path) => ({ path, kind: "update" }));
  const [brackets, letters] = await new FileDiffs().enrich(folder, changes);
  expect(brackets?.diffStats).toEqual({ added: 1, removed: 1 });
  expect(letters?.diff).toMatch(/^diff --git a\/größe\.ts b\/größe\.ts$/m);
});

test("outside git, new files are shown as far as 180 lines and 12,000 characters go", async () => {
  const folder = temporaryFolder();
  // Each file exceeds one limit only: 1000 short lines make 2000 characters, and 20,000 characters
  // stand in a single line.
  writeFiles(folder, { "long.txt": "x\n".repeat(1000), "wide.txt": "x".repeat(20_000) });
  const [long, wide, gone] = await new FileDiffs().enrich(folder, [
    { path: "long.txt", kind: "add" },
    { path: "wide.txt", kind: "add" },
    { path: "gone.txt", kind: "delete" },
  ]);
  expect(long).toMatchObject({ diffSource: "file_snapshot", diffStats: { added: 180, removed: 0 } });
  expect(long?.diff).toContain("+++ b/long.txt\n@@ -0,0 +1,180 @@\n+x\n");
  expect(wide?.diff).toHaveLength(12_000);
  expect(wide?.diffTruncated).toBe(true);
  expect(gone).toEqual({ path: "gone.txt", kind: "delete", diffError: "Project is not a git repository." });
});

test("a project that becomes a repository has diffs from then on", async () => {
  const folder = temporaryFolder();
  writeFiles(folder, { "a.ts": "one\n" });
  // The same instance looks twice, so the first answer, that there is no repository, must not
  // stick.
  const files = new FileDiffs();
  const look = async () => (await files.enrich(folder, [{ path: "a.ts", kind: "update" }]))[0];
  expect((await look())?.diffError).toBe("Project is not a git repository.");
  git(folder, "init");
  commitAll(folder, "Start");
  writeFiles(folder, { "a.ts": "two\n" });
  expect((await look())?.diffStats).toEqual({ added: 1, removed: 1 });
});

test("git is asked again only when the file has changed, and always about deleted files", async () => {
  const folder = makeRepository({ "a.ts": "one\n" });
  let diffs = 0;
  const files = new FileDiffs((cwd, args, options) => {
    if (args.includes("diff")) diffs++;
    return runGit(cwd, args, options);
  });
  const look = async (kind = "update") => (await files.enrich(folder, [{ path: "a.ts", kind }]))[0]?.diff;
  writeFiles(folder, { "a.ts": "two\n" });
  // The file is untouched between the two looks, so the second must come without another diff.
  expect(await look()).toBe(await look());
  expect(diffs).toBe(1);
  writeFiles(folder, { "a.ts": "three\n" });
  // Gives the file a time that surely differs from the last one, even if both writes fall within
  // the same tick.
  utimesSync(join(folder, "a.ts"), 1, 1);
  expect(await look()).toContain("+three");

  rmSync(join(folder, "a.ts"));
  expect(await look("delete")).toContain("-one");
  // A deleted file has no time or size left to compare. Committing other content before deleting
  // it again shows that git is really asked anew.
  writeFiles(folder, { "a.ts": "other\n" });
  git(folder, "commit", "-am", "Other");
  rmSync(join(folder, "a.ts"));
  expect(await look("delete")).toContain("-other");
});

test("headers are no changed lines", () => {
  // Counting the two header lines as changes would give 3 added and 2 removed.
  expect(diffStatsFromText("--- a\n+++ b\n@@ -1 +1 @@\n-x\n+y\n+z\n same")).toEqual({ added: 2, removed: 1 });
});
