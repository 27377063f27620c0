/*
 * Runs the git service against real repositories in temporary folders and checks its results
 * against files on disk and git's own answers. Each test builds its folders first, changes them
 * through plain git or direct writes, then calls the service, so a failure points at the service
 * and not at a mock. Only the agent is faked, by handing functions to a separate `GitService`. The
 * environment is shared by the whole process, so it is stubbed before each test and put back
 * afterwards.
 */
import { once } from "node:events";
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  commitAll,
  git,
  makeClones,
  makeRepository,
  temporaryFolder,
  writeFiles,
} from "../../../../test/support/repositories.ts";
import { GitService } from "./gitService.ts";
import { runGit } from "./run.ts";

/**
 * One instance serves all tests that need no agent: it holds nothing but its agent tasks, here
 * none, and so carries no state from one test to the next.
 */
const service = new GitService();
const read = (folder: string, path: string) => readFileSync(join(folder, path), "utf8");

// A folder without a login profile: the developer's own may take long or print something.
beforeEach(() => {
  vi.stubEnv("HOME", tmpdir());
});

// Also undoes what single tests stub, such as `SHELL` or `GIT_ASKPASS`; otherwise a shell that
// does not exist would stay set for the tests that follow.
afterEach(() => {
  vi.unstubAllEnvs();
});

test("a folder outside any repository has an empty state, and every operation says so", async () => {
  const folder = temporaryFolder();
  const { state, outgoingCommits } = await service.getSnapshot(folder);
  expect(state).toMatchObject({ insideRepo: false, clean: true, files: [], branches: [] });
  expect(outgoingCommits).toEqual([]);
  expect(await service.getSharedHistory(folder)).toEqual([]);
  const stderr = "Project is not a git repository.";
  expect(await service.getDiff(folder)).toEqual({ ok: false, diff: "", truncated: false, stderr });
  expect(await service.commit(folder, "x")).toMatchObject({ ok: false, stderr, message: "" });
  // A folder that does not exist counts as outside a repository and does not make the call throw.
  expect((await service.getState(join(folder, "missing"))).insideRepo).toBe(false);
});

test("a new repository names its branch before the first commit", async () => {
  const folder = temporaryFolder();
  expect((await service.init(folder)).ok).toBe(true);
  // The second call finds the repository and returns `init`'s own sentence with `ok: true`,
  // without running `git init` again.
  expect((await service.init(folder)).stdout).toBe("Repository already initialized.");
  writeFiles(folder, { a: "1\n" });
  // The file has a line, yet `addedLines` is 0: an untracked file shows up in `untrackedCount`
  // only.
  expect(await service.getState(folder)).toMatchObject({
    branch: "No commits yet on main",
    branches: [],
    untrackedCount: 1,
    addedLines: 0,
  });
});

test("a snapshot tells branch, changes and the commits on both sides", async () => {
  const { mine, theirs } = makeClones({ a: "1\n2\n", b: "1\n" });
  writeFiles(theirs, { c: "" });
  commitAll(theirs, "Theirs");
  git(theirs, "push");
  // Gives origin a branch without a local counterpart, which the list below must show as `isLocal:
  // false`.
  git(theirs, "push", "origin", "HEAD:elsewhere");
  writeFiles(mine, { b: "2\n" });
  commitAll(mine, "Mine");
  git(mine, "fetch");
  writeFiles(mine, { a: "1\n3\n4\n", new: "x\n" });
  // What people set for their own eyes does not reach the records.
  for (const [key, value] of [
    ["color.ui", "always"],
    ["column.ui", "always"],
    ["diff.external", "echo"],
    ["log.decorate", "short"],
  ]) {
    // Each of these would alter text that has to be parsed: colour codes even in a pipe, names
    // side by side in columns, `echo` in place of the diff, and ref names in the log.
    git(mine, "config", key!, value!);
  }

  const { state, outgoingCommits, incomingCommits } = await service.getSnapshot(mine);
  expect(state).toMatchObject({
    insideRepo: true,
    branch: "main",
    upstream: "origin/main",
    ahead: 1,
    behind: 1,
    clean: false,
    addedLines: 2,
    removedLines: 1,
    stagedCount: 0,
    unstagedCount: 1,
    untrackedCount: 1,
  });
  expect(state.branches).toEqual([
    { name: "elsewhere", isCurrent: false, isLocal: false, isOnOrigin: true },
    { name: "main", upstream: "origin/main", isCurrent: true, isLocal: true, isOnOrigin: true },
  ]);
  expect((await service.getDiff(mine)).diff).toContain("-2\n+3\n+4");
  expect(outgoingCommits.map((commit) => commit.summary)).toEqual(["Mine"]);
  expect(incomingCommits.map((commit) => commit.summary)).toEqual(["Theirs"]);
  expect(await service.getOutgoingCommits(mine)).toEqual(outgoingCommits);
  expect(await service.getIncomingCommits(mine)).toEqual(incomingCommits);
  // "Mine" sits directly on "Start", so `HEAD~1` is the last commit that both sides have. "Mine"
  // and "Theirs" each exist on one side only and must not appear.
  expect(await service.getSharedHistory(mine)).toEqual([
    {
      hash: git(mine, "rev-parse", "--short", "HEAD~1"),
      date: expect.stringMatching(/^\d{4}-\d\d-\d\d$/),
      summary: "Start",
    },
  ]);

  // Without a branch there is no upstream to compare with, so nothing is outgoing. Git still lists
  // an entry in parentheses as the current one, and the state keeps it.
  git(mine, "checkout", "--detach", "-q");
  const detached = await service.getSnapshot(mine);
  expect([detached.state.branch, detached.outgoingCommits]).toEqual([undefined, []]);
  expect(detached.state.branches.find((branch) => branch.isCurrent)?.name).toMatch(/^\(HEAD detached at/);
});

// Names that git quotes, that are patterns to it, or that look like a rename.
const AWKWARD = ["two words.txt", "grüße.txt", 'say "hi".txt', "[id].tsx", "a -> b.txt", "*"];

test.each(["the repository itself", "a folder inside a repository"])(
  "every changed file can be staged, unstaged, shown and discarded by its path in the state: %s",
  async (place) => {
    // As a pattern, `[id].tsx` matches `i.tsx` and `d.tsx`. These neighbours are changed too, so
    // they reveal any operation that takes a path for a pattern.
    const neighbours = ["i.tsx", "d.tsx", "sub/i.tsx"];
    // The same names at the top and below `sub`, so that a project in `sub` also has to reach
    // files outside its own folder. That makes 12 names, and 15 files with the neighbours.
    const names = [...AWKWARD, ...AWKWARD.map((name) => `sub/${name}`)];
    const repository = makeRepository(Object.fromEntries([...names, ...neighbours].map((name) => [name, "old\n"])));
    const project = place === "the repository itself" ? repository : join(repository, "sub");
    writeFiles(repository, Object.fromEntries([...names, ...neighbours].map((name) => [name, "new\n"])));

    const { files } = await service.getState(project);
    // All 15 are listed even when the project is `sub`: the state covers the whole repository,
    // with paths from its root.
    expect(files).toHaveLength(names.length + neighbours.length);
    const awkward = files.filter((file) => !file.path.endsWith("i.tsx") && !file.path.endsWith("d.tsx"));
    expect(awkward).toHaveLength(names.length);
    for (const { path } of awkward) {
      const { diff } = await service.getDiff(project, path);
      // Exactly one added line proves that the diff holds one file. Read as a pattern, `*` would
      // bring in the others.
      expect(diff.match(/^\+new$/gm), path).toHaveLength(1);
      expect(await service.stage(project, path)).toMatchObject({ ok: true });
      const staged = (await service.getState(project)).files.filter((file) => file.staged);
      expect(staged.map((file) => file.path)).toEqual([path]);
      // Empties the index again; otherwise the next round would find two staged files.
      expect(await service.unstage(project, path)).toMatchObject({ ok: true });
      expect(await service.discard(project, path)).toMatchObject({ ok: true });
    }
    // The neighbours have kept their changes, so no discard reached beyond the path it was given.
    expect((await service.getState(project)).files.map((file) => file.path)).toEqual(["d.tsx", "i.tsx", "sub/i.tsx"]);
  },
);

test("discarding removes untracked files and folders, and keeps staged and ignored ones", async () => {
  const folder = makeRepository({ a: "1", b: "1", ".gitignore": "ignored" });
  writeFiles(folder, { a: "2", b: "2", "new/deep/x": "", other: "", ignored: "" });
  // Staging is what protects `b`: a discard puts `a` back to "1", while `b` keeps its staged "2".
  git(folder, "add", "b");
  // Nothing to restore there, yet it is gone.
  expect((await service.discard(folder, "new/")).ok).toBe(false);
  expect(existsSync(join(folder, "new"))).toBe(false);
  expect(existsSync(join(folder, "other"))).toBe(true);
  // Without a path it covers the whole folder: `other` goes, and the ignored file stays.
  expect((await service.discard(folder)).ok).toBe(true);
  expect([read(folder, "a"), read(folder, "b")]).toEqual(["1", "2"]);
  expect([existsSync(join(folder, "other")), existsSync(join(folder, "ignored"))]).toEqual([false, true]);
});

test("git sees what the login profile sets, and nothing of what else the profile does", async () => {
  const folder = makeRepository({ a: "1" });
  const elsewhere = makeRepository({ a: "1" });
  for (const repository of [folder, elsewhere]) writeFiles(repository, { a: "changed", untracked: "" });
  const home = temporaryFolder();
  // Three effects of a profile: output that could mix with git's, a variable that git should see,
  // and a change of folder that could send git to the wrong repository.
  writeFiles(home, {
    ".bash_profile": `echo Welcome\nexport GIT_AUTHOR_NAME="From the profile"\ncd '${elsewhere}'\n`,
  });
  vi.stubEnv("HOME", home);
  vi.stubEnv("SHELL", " /bin/bash ");
  // The anchor at the start matters: with "Welcome" ahead of the name, the match would fail.
  expect((await runGit(folder, ["var", "GIT_AUTHOR_IDENT"])).stdout).toMatch(/^From the profile </);
  // A discard is the telling command here: run where the profile's `cd` leads, it would wipe the
  // changes in `elsewhere`, which are checked last.
  expect(await service.discard(folder)).toMatchObject({ ok: true });
  expect([read(folder, "a"), existsSync(join(folder, "untracked"))]).toEqual(["1", false]);
  expect([read(elsewhere, "a"), existsSync(join(elsewhere, "untracked"))]).toEqual(["changed", true]);
});

test("arguments reach git unchanged, and git works without a login shell", async () => {
  const folder = makeRepository({ a: "1" });
  // Quotes, a variable, backticks, a backslash, a format sign and a line break: each means
  // something to a shell or to `printf`. The empty argument in the call below must not get lost
  // either.
  const text = `it's "$HOME" \`x\` \\ %s\nsecond line`;
  vi.stubEnv("SHELL", "/no/such/shell");
  // `--sq-quote` prints the arguments as git received them, so equal output means equal arguments.
  expect((await runGit(folder, ["rev-parse", "--sq-quote", text, ""])).stdout).toBe(
    git(folder, "rev-parse", "--sq-quote", text, ""),
  );
});

test("a very long diff is cut", async () => {
  const folder = makeRepository({ a: "" });
  // 5.5 million characters of text. The result must still begin with the diff's header, so it is
  // the end that is cut, and the cut does not turn `ok` to false.
  writeFiles(folder, { a: "0123456789\n".repeat(500_000) });
  const { ok, diff, truncated } = await service.getDiff(folder);
  expect([ok, truncated, diff.startsWith("diff --git"), diff.length < 121_000]).toEqual([true, true, true, true]);
});

test.each(["before the first commit", "later"])("a new file shows whole, staged or not: %s", async (when) => {
  const folder = makeRepository(when === "later" ? { a: "1\n" } : {});
  writeFiles(folder, { "neu ü": "one\n", staged: "one\n", "folder/b": "" });
  git(folder, "add", "staged");
  // Now the index holds one line of `staged` and the working tree two, which tells apart what each
  // kind of diff compares.
  writeFiles(folder, { staged: "one\ntwo\n" });
  // Collects the added lines. The `+++` header does not match, as a word character must follow the
  // first plus; without any added line, `match` gives null.
  const added = async (path?: string) => {
    const { ok, diff } = await service.getDiff(folder, path);
    return [ok, diff.match(/^\+\w+/gm)];
  };
  const untracked = (await service.getState(folder)).files.filter((file) => file.untracked).map(({ path }) => path);
  // The first is what lies in `folder`, where the only file is empty: a success without added
  // lines, not a failure.
  expect(await Promise.all(untracked.map(added))).toEqual([
    [true, null],
    [true, ["+one"]],
  ]);
  // With a path, both lines show in either case. Before the first commit the diff against `HEAD`
  // fails, the status starts with `A`, and the file is compared with `/dev/null`.
  expect(await added("staged")).toEqual([true, ["+one", "+two"]]);
  // Without a path and without a commit, `getDiff` falls back to `--cached`, which knows the
  // staged line only. Later, `HEAD` is compared with the working tree and both lines appear.
  expect(await added()).toEqual([true, when === "later" ? ["+one", "+two"] : ["+one"]]);
});

test("a pull whose kept changes no longer fit has failed, and a sync ends there", async () => {
  const { mine, theirs } = makeClones({ a: "1\n", b: "1\n" });
  writeFiles(theirs, { a: "theirs\n" });
  commitAll(theirs, "Theirs");
  git(theirs, "push");

  // The commit touches `b` only and so fits on top of "Theirs". Just the uncommitted change to `a`
  // collides, after the pull itself has worked.
  writeFiles(mine, { b: "mine\n" });
  commitAll(mine, "Mine");
  writeFiles(mine, { a: "uncommitted\n" });
  const result = await service.sync(mine);
  expect(result).toMatchObject({ ok: false, stderr: expect.stringMatching(/conflict/) });
  expect(read(mine, "a")).toContain("<<<<<<<");
  // Origin as the other clone sees it: "Mine" is missing, so the sync stopped before its push.
  git(theirs, "fetch");
  expect(git(theirs, "log", "--format=%s", "origin/main")).toBe("Theirs\nStart");

  // Drops the conflicting change and takes `a` as committed, after which the same sync goes
  // through. The log then shows "Mine" on top of "Theirs", with no merge commit.
  git(mine, "checkout", "HEAD", "--", "a");
  expect(await service.sync(mine)).toMatchObject({ ok: true });
  git(theirs, "fetch");
  expect(git(theirs, "log", "--format=%s", "origin/main")).toBe("Mine\nTheirs\nStart");
});

test("a remote that wants a password is a failure, not a question at a terminal", async () => {
  const server = createServer((_request, response) => {
    // Every request is refused with a demand for a login, which is the moment when git would ask
    // for a name and password.
    response.writeHead(401, { "WWW-Authenticate": 'Basic realm="git"' }).end();
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a free one, and `address()` knows it only once the server
  // listens.
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const { mine } = makeClones({ a: "1" });
  git(mine, "remote", "set-url", "origin", `http://127.0.0.1:${port}/x.git`);
  // `undefined` removes the variables. With a helper program set there, git would ask through it
  // and never get as far as the terminal prompt.
  vi.stubEnv("GIT_ASKPASS", undefined).stubEnv("SSH_ASKPASS", undefined);
  expect(await service.push(mine)).toMatchObject({ ok: false, stderr: expect.stringContaining("prompts disabled") });
  server.close();
});

test("a commit takes what is staged, else everything", async () => {
  const folder = makeRepository({ a: "1" });
  expect(await service.commit(folder)).toMatchObject({
    ok: false,
    stderr: "No staged changes to commit.",
    autoStaged: false,
  });
  // Nothing is staged, so the commit below takes both files. Its message is a blank, which counts
  // as none, and the names of the files make up the text.
  writeFiles(folder, { grüße: "", "two words": "" });
  expect(await service.commit(folder, " ")).toMatchObject({
    ok: true,
    message: "Update grüße, two words",
    autoGenerated: true,
    autoStaged: true,
  });
  writeFiles(folder, { a: "2", b: "", c: "", d: "", e: "" });
  // Only `a` goes into the next commit. `b`, `c`, `d` and `e` are left for the last one, where
  // four files are counted and not named.
  git(folder, "add", "a");
  expect(await service.commit(folder, "Say 'it'\n\nwith more")).toMatchObject({ ok: true, autoGenerated: false });
  expect(git(folder, "log", "-1", "--format=%B")).toBe("Say 'it'\n\nwith more");
  expect((await service.commit(folder)).message).toBe("Update 4 files");
});

test("the agent words the commit; its first line counts", async () => {
  const folder = makeRepository({ a: "1" });
  // One answer for each commit: a Windows line break that must not stay in the message, a line cut
  // from 130 to 120 characters, an empty first line and no answer at all. The last two fall back
  // to the message made from file names.
  const suggestions = ["Say more\r\nand more", "x".repeat(130), "\nsecond line", null];
  const suggestCommitMessage = vi.fn(async () => suggestions.shift());
  const withAgent = new GitService({ suggestCommitMessage });
  const messages: string[] = [];
  // New content each time, as a commit without changes would fail.
  for (const content of ["2", "3", "4", "5"]) {
    writeFiles(folder, { a: content });
    messages.push((await withAgent.commit(folder)).message);
  }
  expect(messages).toEqual(["Say more", "x".repeat(120), "Update a", "Update a"]);
  expect(suggestCommitMessage.mock.calls[0]).toEqual([
    { cwd: folder, files: ["a"], diff: expect.stringContaining("+2") },
  ]);
});

test("hooks see patterns as git means them", async () => {
  const folder = makeRepository({ a: "1" });
  // The hook records what its pattern matches. If it inherited a setting that takes paths
  // literally, `*.ts` would match no file and `seen` would be empty.
  const hook = `#!/bin/sh\ngit diff --cached --name-only -- '*.ts' > seen\n`;
  writeFiles(folder, { "a.ts": "", ".git/hooks/pre-commit": hook });
  // Git skips a hook that is not executable.
  chmodSync(join(folder, ".git/hooks/pre-commit"), 0o755);
  expect(await service.commit(folder, "x")).toMatchObject({ ok: true });
  expect(read(folder, "seen")).toBe("a.ts\n");
});

test("switching branches never takes a name for a file or an option", async () => {
  const { mine, theirs } = makeClones({ notes: "1" });
  git(theirs, "push", "origin", "HEAD:feature/x");
  git(mine, "fetch");
  // An uncommitted change under the name that is tried as a branch. Taken for a file, `notes` or
  // `.` would restore the committed "1", and `-f` could throw the change away.
  writeFiles(mine, { notes: "precious" });
  for (const name of ["notes", ".", "-f", "--detach"]) {
    expect(await service.checkoutBranch(mine, name), name).toMatchObject({
      ok: false,
      stderr: expect.stringMatching(/./),
    });
  }
  expect(read(mine, "notes")).toBe("precious");

  // The branch exists on origin only; switching to it creates a local one that follows it.
  expect(await service.checkoutBranch(mine, "feature/x")).toMatchObject({ ok: true });
  expect(await service.getState(mine)).toMatchObject({ branch: "feature/x", upstream: "origin/feature/x" });
  expect(await service.createBranch(mine, "-D")).toMatchObject({ ok: false });
  // `false` creates the branch without switching to it. The next call leaves the argument out and
  // does switch, so `now` is current at the end.
  expect(await service.createBranch(mine, "later", false)).toMatchObject({ ok: true });
  expect(await service.createBranch(mine, "now")).toMatchObject({ ok: true });
  expect(git(mine, "branch", "--format=%(refname:short)").split("\n")).toEqual(["feature/x", "later", "main", "now"]);
  expect(git(mine, "branch", "--show-current")).toBe("now");
});

/** Two branches that changed the same files, in the middle of their merge. */
function makeConflicts(files: Record<string, [mine: string | Uint8Array, theirs: string | Uint8Array]>): string {
  // Each path starts out the same and is then changed on both branches: index 1 of the pair on
  // `theirs`, index 0 on `main`, which stays checked out.
  const paths = Object.keys(files);
  const folder = makeRepository(Object.fromEntries(paths.map((path) => [path, "start\n"])));
  git(folder, "checkout", "-q", "-b", "theirs");
  writeFiles(folder, Object.fromEntries(paths.map((path) => [path, files[path]![1]])));
  commitAll(folder, "Theirs");
  git(folder, "checkout", "-q", "main");
  writeFiles(folder, Object.fromEntries(paths.map((path) => [path, files[path]![0]])));
  commitAll(folder, "Mine");
  // The merge has to fail. The check also catches the error that the helper throws, leaving the
  // repository with its conflicts open.
  expect(() => git(folder, "merge", "theirs")).toThrow();
  return folder;
}

test("the agent resolves conflicts, in a folder inside the repository too", async () => {
  const repository = makeConflicts({ "sub/two words": ["mine\n", "theirs\n"], top: ["mine\n", "theirs\n"] });
  // Stands in for the agent by deleting the marker lines, which keeps both sides: "mine" followed
  // by "theirs".
  const resolveMergeConflicts = vi.fn(async ({ files }: { files: { path: string; content: string }[] }) => ({
    files: files.map(({ path, content }) => ({ path, content: content.replace(/^[<=>]{7}.*\n/gm, "") })),
  }));
  const withAgent = new GitService({ resolveMergeConflicts });
  expect(await withAgent.resolveConflictsAi(join(repository, "sub"))).toEqual({
    ok: true,
    stdout: "AI resolved and staged 2 conflicted file(s).",
    stderr: "",
  });
  // Called from `sub`, it still covers `top`, and the agent gets paths from the repository's root.
  expect(resolveMergeConflicts.mock.calls[0]![0].files.map((file) => file.path)).toEqual(["sub/two words", "top"]);
  expect([read(repository, "sub/two words"), read(repository, "top")]).toEqual(["mine\ntheirs\n", "mine\ntheirs\n"]);
  expect(await withAgent.resolveConflictsAi(repository)).toMatchObject({ stderr: "No merge conflicts detected." });
});

test.each([
  ["still has markers", "<<<<<<< HEAD\nmine\n", "left conflict markers in b"],
  ["is missing", undefined, "did not return content for b."],
])("a resolution that %s is not staged", async (_, content, message) => {
  const folder = makeConflicts({ a: ["mine\n", "theirs\n"], b: ["mine\n", "theirs\n"] });
  // Without content, `b` is left out of the answer altogether; `a` is resolved properly in both
  // cases.
  const files = [{ path: "a", content: "both\n" }, ...(content ? [{ path: "b", content }] : [])];
  const withAgent = new GitService({ resolveMergeConflicts: async () => ({ files }) });
  expect(await withAgent.resolveConflictsAi(folder)).toMatchObject({
    ok: false,
    stderr: expect.stringContaining(message),
  });
  expect(read(folder, "b")).toContain("<<<<<<<");
  // Both files are still unmerged: one bad resolution keeps the good one for `a` from being staged
  // too.
  expect((await service.getState(folder)).files.map((file) => file.indexStatus)).toEqual(["U", "U"]);
});

test("files that are no UTF-8 text or too large are not sent to the agent", async () => {
  const resolveMergeConflicts = vi.fn();
  const withAgent = new GitService({ resolveMergeConflicts });
  // In Latin-1 the ü is the single byte FC, which can't occur in UTF-8.
  const latin1 = makeConflicts({ a: [Buffer.from("gr\xfc\n", "latin1"), "theirs\n"] });
  expect((await withAgent.resolveConflictsAi(latin1)).stderr).toBe(
    "Conflicted file a appears to be binary and cannot be AI-resolved.",
  );
  // 15,000 lines of 100 characters, 1.5 million in all.
  const large = makeConflicts({ a: [`${"x".repeat(99)}\n`.repeat(15_000), "theirs\n"] });
  expect((await withAgent.resolveConflictsAi(large)).stderr).toBe(
    "Conflicted files are too large for a single AI resolution pass.",
  );
  // The index still lists `a` as conflicted, so reading it fails, and the error comes back in the
  // result.
  rmSync(join(large, "a"));
  expect((await withAgent.resolveConflictsAi(large)).stderr).toMatch(
    /^Failed to read conflicted file a: Error: ENOENT/,
  );
  expect(resolveMergeConflicts).not.toHaveBeenCalled();
  expect((await service.resolveConflictsAi(large)).stderr).toBe("AI merge conflict resolver is not configured.");
});

test("repositories are found four levels down and cloned under a free name", async () => {
  const root = temporaryFolder();
  // `deep` lies four levels down and is found, `too-deep` lies five down. `B/inner` is inside a
  // repository and `.hidden` is hidden, so neither is entered.
  for (const path of ["B", "a/b/c/deep", "a/b/c/d/too-deep", "B/inner", ".hidden/x"]) {
    mkdirSync(join(root, path), { recursive: true });
    git(join(root, path), "init");
  }
  git(join(root, "B"), "remote", "add", "origin", "https://example.com/b.git");
  const found = [
    { name: "B", path: join(root, "B"), remoteUrl: "https://example.com/b.git" },
    { name: "deep", path: join(root, "a/b/c/deep") },
  ];
  expect(await service.discoverRepositories(root)).toEqual(found);
  // The search starts with the folder itself, so a repository given as the root is found and not
  // searched further.
  expect(await service.discoverRepositories(join(root, "B"))).toEqual([found[0]]);

  const source = makeRepository({ a: "1" });
  const names = [];
  // Both spellings become `My-App`, so the second clone gets a number. Without a name the folder's
  // name is not fixed here, hence only two are compared.
  for (const name of ["My App", "My  App", undefined]) {
    const { ok, path } = await service.cloneRepository(` ${source} `, root, name);
    expect([ok, read(path, "a")]).toEqual([true, "1"]);
    names.push(path);
  }
  expect(names.slice(0, 2)).toEqual([join(root, "My-App"), join(root, "My-App-2")]);
  // A URL that looks like an option has to end as a failed clone. An empty one is rejected with an
  // error instead of a result.
  expect(await service.cloneRepository("--upload-pack=touch hacked", root)).toMatchObject({ ok: false });
  await expect(service.cloneRepository(" ", root)).rejects.toThrow("Repository URL is required.");
});
