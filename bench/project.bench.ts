/*
 * Measures the git snapshot and the file index of a project against the bare `git` and `rg`
 * commands, on data made in a temporary folder. The repository is built once, with diverging
 * branches and 300 changes, and its snapshot is checked before it is timed, so that a fast answer
 * of the wrong size can't pass. `medians` runs each pair in turn and also watches how long the
 * event loop stands still, which only the index reports. Limits are ratios to the bare commands,
 * apart from that pause.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { listProjectFiles } from "../src/services/project/files/listing.ts";
import { GitService } from "../src/services/project/git/gitService.ts";
import { resolveBundledRipgrepBinaryPath } from "../src/utils/programs.ts";
import { run } from "../src/utils/run.ts";
import type { Report } from "./run.ts";

const COMMITS = 5000;
const FILES = 3000;
const CHANGED = 300;

export default async function measure(report: Report): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), "vantorel-bench-"));
  try {
    const repository = join(folder, "repository");
    makeRepository(repository);
    await measureSnapshot(repository, report);
    await measureIndex(join(folder, "one"), 1, report);
    await measureIndex(join(folder, "many"), 1000, report);
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}

async function measureSnapshot(folder: string, report: Report): Promise<void> {
  const commands = [
    "rev-parse --is-inside-work-tree",
    "status --porcelain -b",
    "branch --format=%(refname:short)|%(upstream:short)|%(HEAD)",
    "branch --remotes --format=%(refname:short)",
    "diff --shortstat HEAD",
    "log --oneline @{u}..HEAD -n 30",
    "log --oneline HEAD..@{u} -n 30",
  ];
  const service = new GitService();
  const { state, outgoingCommits, incomingCommits } = await service.getSnapshot(folder);
  // The other branch leaves main at mark 4950, so main has 50 commits of its own, of which 30 are
  // listed, and the other has 20.
  if (state.files.length !== CHANGED || outgoingCommits.length !== 30 || incomingCommits.length !== 20) {
    throw new Error("The snapshot is not that of the repository.");
  }
  const [snapshot, bare] = await medians(
    () => service.getSnapshot(folder),
    async () => {
      for (const command of commands) await run("git", command.split(" "), { cwd: folder });
    },
  );
  report({
    name: "git snapshot, 5,000 commits and 300 changed files",
    value: snapshot.time,
    unit: "ms",
    comparedWith: "for the bare git commands, one after another",
    baseline: bare.time,
    limit: "1.5 times",
    ok: snapshot.time <= 1.5 * bare.time,
  });
}

/** Both branches have commits that the other lacks; a third of the changes is staged, a third untracked. */
function makeRepository(folder: string): void {
  mkdirSync(folder);
  const git = (args: string[], input?: string) => execFileSync("git", args, { cwd: folder, input, stdio: "pipe" });
  const blob = (content: string) => `data ${Buffer.byteLength(content)}\n${content}\n`;
  // Marks start at 1, hence `i + 1`. A commit without `from` follows the last one on its branch.
  // Since 3,000 is a multiple of 60, commit 3000 writes `src/0/0.ts` again like commit 0, and main
  // ends with 3,000 files.
  const commit = (branch: string, i: number, from = "") =>
    `commit ${branch}\nmark :${i + 1}\ncommitter Test <test@example.com> ${1.7e9 + i} +0000\n${blob(`Commit ${i}`)}${from}` +
    `M 100644 inline src/${i % 60}/${i % FILES}.ts\n${blob(`// ${i}\n`.repeat(100))}\n`;
  const history = Array.from({ length: COMMITS }, (_, i) => commit("refs/heads/main", i));
  const theirs = Array.from({ length: 20 }, (_, i) =>
    commit("refs/remotes/origin/main", COMMITS + i, i === 0 ? `from :${COMMITS - 50}\n` : ""),
  );
  git(["init", "-q", "-b", "main"]);
  git(["fast-import", "--quiet"], [...history, ...theirs].join(""));
  git(["config", "remote.origin.url", "none"]);
  // Together with the two lines below this lets git resolve `@{u}` to `origin/main`; nothing is
  // fetched.
  git(["config", "remote.origin.fetch", "+refs/heads/*:refs/remotes/origin/*"]);
  git(["config", "branch.main.remote", "origin"]);
  git(["config", "branch.main.merge", "refs/heads/main"]);
  // The import fills only objects and refs; this writes the index and the files.
  git(["reset", "-q", "--hard"]);
  for (let i = 0; i < CHANGED; i++) {
    // Runs once, at 100: changes 0 to 99 get staged, 100 to 199 stay unstaged, and from 200 on the
    // files are new.
    if (i === CHANGED / 3) git(["add", "-A"]);
    const name = i < (2 * CHANGED) / 3 ? `src/${i % 60}/${i}.ts` : `src/${i % 60}/new-${i}.ts`;
    writeFileSync(join(folder, name), "changed\n");
  }
}

async function measureIndex(folder: string, folders: number, report: Report): Promise<void> {
  for (let i = 0; i < folders; i++) {
    // A thousand folders lie 50 each under 20 parents, with 100 files in each; a single one takes
    // all 100,000.
    const path = join(folder, String(i % 20), String(i));
    mkdirSync(path, { recursive: true });
    for (let file = 0; file < 100_000 / folders; file++) writeFileSync(join(path, `${file}.ts`), "");
  }
  const ripgrep = resolveBundledRipgrepBinaryPath() ?? "rg";
  const [index, search] = await medians(
    () => listProjectFiles(folder, 8000),
    () => run(ripgrep, ["--files", folder]),
  );
  const name = `file index, 100,000 files in ${folders === 1 ? "one folder" : `${folders} folders`}`;
  report({
    name,
    value: index.time,
    unit: "ms",
    comparedWith: "for rg --files",
    baseline: search.time,
    limit: "2 times",
    ok: index.time <= 2 * search.time,
  });
  report({
    name: `${name}: longest pause of the core`,
    value: index.pause,
    unit: "ms",
    limit: "50 ms",
    ok: index.pause <= 50,
  });
}

interface Measured {
  time: number;
  /** The longest time that nothing else could run. */
  pause: number;
}

/** The median times of some runs, taken in turn so that whatever else the machine does weighs on all of them. */
async function medians<Works extends (() => Promise<unknown>)[]>(
  ...works: Works
): Promise<{ [Index in keyof Works]: Measured }> {
  const times = works.map((): number[] => []);
  const pauses = works.map(() => 0);
  for (let i = 0; i < 9; i++) {
    for (const [index, work] of works.entries()) {
      let last = performance.now();
      // Runs on each turn of the event loop and keeps the longest gap since the last one: work
      // that blocks for 80 ms shows as a pause of at least 80.
      const tick = () => {
        pauses[index] = Math.max(pauses[index]!, performance.now() - last);
        last = performance.now();
        next = setImmediate(tick);
      };
      let next = setImmediate(tick);
      const start = performance.now();
      await work();
      times[index]!.push(performance.now() - start);
      // One more turn lets the waiting tick measure the last stretch of the work before it is
      // cleared.
      await new Promise((resolve) => setImmediate(resolve));
      clearImmediate(next);
    }
  }
  // Index 4 is the middle of nine, so it has to follow the number of rounds. The pause is the
  // worst of all nine, not a median.
  const measured = works.map((_, index) => ({
    time: times[index]!.sort((a, b) => a - b)[4]!,
    pause: pauses[index]!,
  }));
  return measured as { [Index in keyof Works]: Measured };
}
