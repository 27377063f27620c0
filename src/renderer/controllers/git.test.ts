/*
 * Tests the git controller inside a whole app, with a fake bridge in place of the core. Each test
 * starts with a thread of project "a" open, its snapshot loaded and the list of requests emptied.
 * Tests then replace single answers of the bridge and look at the stores, the log and the requests
 * that were sent. Where order matters, answers are held back and given by hand; one test puts the
 * real git service and real clones behind the bridge.
 */
import { existsSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { commitAll, git, makeClones, writeFiles } from "../../../test/support/repositories.ts";
import { GitService } from "../../services/project/git/gitService.ts";
import type { GitCommandResult, GitFileStatus, GitSnapshot } from "../../shared/records/index.ts";
import type { App } from "../app.ts";
import { createApp } from "../createApp.ts";
import { type FakeBridge, memoryStorage } from "../testing/fakeBridge.ts";
import { createSampleCore } from "../testing/sampleCore.ts";
import { emptyWorld, makeProject, makeThread, sampleWorld } from "../testing/sampleWorld.ts";
import { readWindowMode } from "../windowMode.ts";

let bridge: FakeBridge;
let app: App;

beforeEach(async () => {
  const world = {
    ...emptyWorld(),
    projects: [makeProject("a"), makeProject("b")],
    threads: [makeThread("a-thread", "a"), makeThread("b-thread", "b")],
  };
  const { "atlas-api": changed, storefront: clean } = sampleWorld().git;
  // Project "a" gets the sample with changes, among them `docs/limits.md`, which a later test
  // selects.
  world.git = { a: changed!, b: clean! };
  bridge = createSampleCore(world);
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage: memoryStorage() });
  await app.load.start();
  app.selection.openThread("a", "a-thread");
  // The first snapshot has to be in before the list is emptied, or its request could not be told
  // from those of the test.
  await vi.waitFor(() => expect(project("a").git).toBeDefined());
  bridge.requests.length = 0;
});

const project = (id: string) => app.stores.projects.of(id);
const log = () => app.stores.log.get().lines;
const sent = (prefix: string) => bridge.requests.filter(({ channel }) => channel.startsWith(prefix));
/**
 * Names of the git requests without the prefix of four characters, so "git:fetch" becomes "fetch".
 * Snapshots are left out because each operation is followed by one.
 */
const operations = () =>
  sent("git:")
    .map(({ channel }) => channel.slice(4))
    .filter((name) => name !== "getSnapshot");
const refuse = (stderr: string): GitCommandResult => ({ ok: false, stdout: "", stderr });

/** Answers requests when told to, in any order. */
function held<Answer>() {
  // One resolver for each request, in the order they were made: `answers[1]` settles the second,
  // even while the first is still open.
  const answers: ((answer: Answer) => void)[] = [];
  return { answers, handler: () => new Promise<Answer>((resolve) => answers.push(resolve)) };
}

/**
 * Takes the current snapshot of "a" and replaces only its files, so "a" must have been loaded
 * before.
 */
const snapshotOf = (...paths: string[]): GitSnapshot => {
  const { git } = project("a");
  const files = paths.map((path) => ({ path, indexStatus: " ", workTreeStatus: "M", unstaged: true }) as GitFileStatus);
  return { ...git!, state: { ...git!.state, files } };
};
const paths = (id: string) => project(id).git!.state.files.map(({ path }) => path);

test("an answer that a later one has overtaken doesn't bring the past back", async () => {
  const { answers, handler } = held<GitSnapshot>();
  bridge.answer({ git: { getSnapshot: handler } });
  // The second answer for "a" arrives before the first, which must then be dropped. "b" is counted
  // by itself: its answer counts although it was asked for last and in between nothing of "b" was
  // overtaken.
  const loads = [app.git.refresh("a"), app.git.refresh("a"), app.git.refresh("b")];
  answers[1]!(snapshotOf("new.ts"));
  answers[0]!(snapshotOf("old.ts"));
  answers[2]!(snapshotOf("other.ts"));
  await Promise.all(loads);
  expect([paths("a"), paths("b")]).toEqual([["new.ts"], ["other.ts"]]);
});

test("the selected file stays selected while it is listed, and only its own diff shows", async () => {
  app.git.selectFile("a", "docs/limits.md");
  await app.git.refresh("a");
  expect(project("a").selectedGitFile).toBe("docs/limits.md");

  const { answers, handler } = held<{ ok: boolean; diff: string; truncated: boolean }>();
  bridge.answer({ git: { getDiff: handler, getSnapshot: () => snapshotOf("left.ts") } });
  // The first diff is asked for while `docs/limits.md` is selected. The refresh then no longer
  // lists that file and selects `left.ts`, for which the second diff is asked. The answer for the
  // old file comes last and must not show.
  const loads = [app.git.loadDiff("a")];
  await app.git.refresh("a");
  loads.push(app.git.loadDiff("a"));
  answers[1]!({ ok: true, diff: "+left", truncated: false });
  answers[0]!({ ok: true, diff: "+limits", truncated: false });
  await Promise.all(loads);
  expect(project("a").diff).toEqual({ path: "left.ts", text: "+left" });
});

test("an operation belongs to the project it began in, and keeps others from starting", async () => {
  const { answers, handler } = held<GitCommandResult>();
  bridge.answer({ git: { fetch: handler } });
  // Not awaited: the fetch stays open while the selection moves to "b" and the other operations
  // try to start.
  const fetching = app.git.fetch();
  app.selection.openThread("b", "b-thread");
  await Promise.all([app.git.stage(), app.git.commit(), app.git.pushAll(), app.git.switchOrCreateBranch("x")]);
  expect(operations()).toEqual(["fetch"]);
  bridge.requests.length = 0;
  // The part before the carriage return is progress that git has written over, so only "no
  // network" reaches the log.
  answers[0]!(refuse("Fetching 1/2\rno network"));
  await fetching;
  // The list was emptied while the fetch was open, so this one request is the refresh that follows
  // it. It goes to "a", although "b" is selected by now.
  expect(sent("git:").map(({ payload }) => payload)).toEqual([{ projectId: "a" }]);
  expect(log()).toEqual(["Git fetch failed. no network"]);
  expect(app.stores.git.get().busy).toBeNull();
});

test.each([
  ["git refuses it", () => refuse("hook declined"), "Git commit failed. hook declined"],
  ["the request fails", () => Promise.reject(new Error("gone")), "Git commit failed: Error: gone"],
])("a commit message stays when %s, and goes with the commit", async (_, answer, line) => {
  // The spaces show the difference between what is sent, which is trimmed, and what is kept after
  // a failure, which is the text as typed.
  app.stores.projects.patch("a", { commitMessage: " Count by tenant " });
  app.stores.projects.patch("b", { commitMessage: "Other" });
  bridge.answer({ git: { commit: answer as never } });
  await app.git.commit();
  expect(project("a").commitMessage).toBe(" Count by tenant ");
  // A refusal is logged with a full stop and the words of git, a rejected request with a colon and
  // the error. Each makes exactly one line.
  expect(log()).toEqual([line]);
  // That a second commit gets through also shows that the failed one has released the lock.
  bridge.answer({ git: { commit: () => ({ ok: true, stdout: "", stderr: "" }) as never } });
  await app.git.commit();
  expect(sent("git:commit").at(-1)!.payload).toEqual({ projectId: "a", message: "Count by tenant" });
  expect([project("a").commitMessage, project("b").commitMessage]).toEqual(["", "Other"]);
});

/**
 * In the order in which `pushAll` takes them, so the index of the failing step tells how many
 * requests and labels to expect: "stage" has index 2, which makes three of each.
 */
const steps = ["fetch", "pull", "stage", "commit", "push"];

test.each(steps)("a push stops where %s fails", async (failing) => {
  const labels: (string | null)[] = [];
  // The store also changes for other reasons than progress, so a label is noted only when it
  // differs from the last one. The nulls before and after are filtered out below.
  app.stores.git.subscribe(({ progress }) => labels.at(-1) !== progress && labels.push(progress));
  // The refusal "no" doesn't say that nothing was staged, so a failing commit stops the sequence
  // as well.
  bridge.answer({ git: { [failing]: () => refuse("no") } });
  await app.git.pushAll();
  const count = steps.indexOf(failing) + 1;
  expect(operations()).toEqual(steps.slice(0, count));
  expect(labels.filter(Boolean)).toEqual(
    ["Refresh 1/5", "Pull 2/5", "Stage 3/5", "Commit 4/5", "Push 5/5"].slice(0, count),
  );
  expect(log()).toHaveLength(1);
  expect(app.stores.git.get()).toMatchObject({ busy: null, progress: null });
});

test("a push takes changes to the remote of a real repository, and earlier commits when nothing has changed", async () => {
  // A folder without a login profile: the developer's own may take long or print something.
  vi.stubEnv("HOME", tmpdir());
  onTestFinished(() => void vi.unstubAllEnvs());
  // Two clones of one remote: what "mine" has pushed must turn up in "theirs" after a pull.
  const { mine, theirs } = makeClones({ a: "1\n" });
  const service = new GitService();
  bridge.answer({
    git: {
      // The project id of the request is ignored; each call works on the folder of the real clone.
      getSnapshot: () => service.getSnapshot(mine),
      fetch: () => service.fetch(mine),
      pull: () => service.pull(mine),
      stage: () => service.stage(mine),
      commit: () => service.commit(mine),
      push: () => service.push(mine),
    },
  });
  // Replaces the sample snapshot with that of the clone, as `pushAll` looks at the loaded state
  // before it starts.
  await app.git.refresh("a");
  writeFiles(mine, { b: "2\n" });
  await app.git.pushAll();
  writeFiles(mine, { c: "3\n" });
  // With the work committed already, the commit step of the next push finds nothing staged. The
  // push itself must still happen.
  commitAll(mine, "By hand");
  await app.git.pushAll();
  git(theirs, "pull");
  expect([existsSync(join(theirs, "b")), existsSync(join(theirs, "c"))]).toEqual([true, true]);
  expect(project("a").git!.state).toMatchObject({ clean: true, ahead: 0 });
  // The only line comes from that second commit step. Its refusal is logged but doesn't end the
  // sequence.
  expect(log()).toEqual(["Git commit failed. No staged changes to commit."]);
});

// A branch that the snapshot lists is checked out, and an unknown one is created under its trimmed
// name. Names with inner spaces or nothing but spaces never reach git.
test.each([
  ["release/2.4", "git:checkoutBranch", []],
  [" new-one ", "git:createBranch", []],
  ["two words", undefined, ["Branch name cannot contain spaces."]],
  ["  ", undefined, ["Branch name is required."]],
])("the branch name %j", async (name, channel, refusal) => {
  expect(await app.git.switchOrCreateBranch(name)).toBe(Boolean(channel));
  expect(log()).toEqual(refusal);
  expect(sent("git:").find((request) => request.channel !== "git:getSnapshot")?.channel).toBe(channel);
});

test("conflicts go to one coding thread of Codex, whatever the open thread runs", async () => {
  // The second path is in git's quoted form, where `\303\274` are the two UTF-8 bytes of "ü" in
  // octal. The prompt must name the file as "two ü.ts".
  const files = ["one.ts", '"two \\303\\274.ts"'].map((path) => ({ path, indexStatus: "U", workTreeStatus: "U" }));
  const { git: snapshot } = project("a");
  app.stores.projects.patch("a", {
    git: { ...snapshot!, state: { ...snapshot!.state, files: files as GitFileStatus[] } },
  });
  // Another default harness, to show that the thread is made for Codex all the same.
  app.stores.settings.set(({ current }) => ({ current: { ...current, defaultHarnessId: "gemini" } }));
  // Both calls begin before the first thread exists, yet only one thread and one prompt may come
  // of them.
  await Promise.all([app.git.resolveConflicts(), app.git.resolveConflicts()]);
  expect(sent("threads:create").map(({ payload }) => payload)).toEqual([
    { projectId: "a", title: "Resolve merge conflicts (2)", harnessId: "codex", provider: "codex" },
  ]);
  const { threadId } = app.stores.selection.get();
  const prompts = sent("sessions:sendInput").map(({ payload }) => payload);
  expect(prompts).toMatchObject([{ threadId, options: { model: "gpt-5.4", collaborationMode: "coding" } }]);
  // The start of the session follows from opening the thread and isn't awaited by the controller,
  // hence the polling. It must carry the same mode as the prompt.
  await vi.waitFor(() =>
    expect(sent("sessions:start").at(-1)?.payload).toMatchObject({
      threadId,
      options: { collaborationMode: "coding" },
    }),
  );
  expect(prompts[0]).toHaveProperty("input", expect.stringContaining("- one.ts\n- two ü.ts"));
});

test("the git window follows the selected project behind the main window, until somebody closes it", async () => {
  bridge.answer({ git: { openPopout: () => ({ ok: true }) } });
  await app.git.togglePopout();
  app.selection.openThread("b", "b-thread");
  // From here on the window counts as closed, so selecting "a" again sends no third request.
  bridge.push("git", "onEvent", { type: "popout_closed" });
  app.selection.openThread("a", "a-thread");
  expect(sent("git:openPopout").map(({ payload }) => payload)).toEqual([
    { projectId: "a", projectName: "a" },
    { projectId: "b", projectName: "b", focus: false },
  ]);
});

test("the changes of an agent show when its run has ended", async () => {
  bridge.answer({ git: { getSnapshot: () => snapshotOf("by-agent.ts") } });
  const end = (threadId: string) =>
    bridge.push("sessions", "onEvent", { threadId, type: "progress", payload: "", ts: "", data: { runState: "idle" } });
  // This thread belongs to "b", which isn't selected, so its end must not ask for a snapshot. The
  // count of one at the end covers that.
  end("b-thread");
  end("a-thread");
  await vi.waitFor(() => expect(paths("a")).toEqual(["by-agent.ts"]));
  expect(sent("git:getSnapshot")).toHaveLength(1);
});
