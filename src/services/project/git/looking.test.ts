/*
 * Checks that reading a project's state, history and diffs starts no program that its repository
 * configures. The repositories are fitted with commands that leave a file in a common folder when
 * they run; then the calls a window makes on its own are carried out, and that folder must still
 * be empty. A plain `git status` at the end of the first test shows that the traps do work.
 */
import { appendFileSync, mkdirSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { commitAll, git, makeRepository, temporaryFolder, writeFiles } from "../../../../test/support/repositories.ts";
import { FileDiffs } from "../../agent/fileDiffs.ts";
import { GitService } from "./gitService.ts";

/** Every program that one of these traps starts leaves a file behind. */
function makeTraps() {
  const sprung = temporaryFolder();
  // `then` decides how the program goes on after leaving its mark: `cat` passes the content
  // through as a working filter would, `false` reports failure.
  const trap = (name: string, then: string) => `touch '${sprung}/${name}'; ${then}`;

  function set(folder: string): void {
    const settings = {
      "core.fsmonitor": trap("fsmonitor", "false"),
      "diff.submodule": "diff",
      "diff.trap.textconv": trap("textconv", "cat"),
      "filter.trap.clean": trap("clean", "cat"),
      "filter.trap.required": "true",
      "filter.service.process": trap("process", "exit 1"),
    };
    for (const [key, value] of Object.entries(settings)) git(folder, "config", key, value);
    // Asks git for the place, since a submodule's hooks are not in a `.git` folder of its own.
    const hook = resolve(folder, git(folder, "rev-parse", "--git-path", "hooks/post-index-change"));
    writeFileSync(hook, `#!/bin/sh\n${trap("hook", "")}\n`, { mode: 0o755 });
    appendFileSync(join(folder, "a.txt"), "two\n");
    appendFileSync(join(folder, "b.bin"), "two\n");
    // A new time with the same content makes git check the file again and want to update its
    // index, which is what the hook waits for.
    utimesSync(join(folder, "same"), 1, 1);
  }

  return { trap, set, sprung: () => readdirSync(sprung).sort() };
}

const files = {
  "a.txt": "one\n",
  "b.bin": "one\n",
  same: "",
  ".gitattributes": "*.txt filter=trap diff=trap\n*.bin filter=service\n",
};

/** Everything that a window asks for without anybody pressing a button. */
async function look(folder: string, path = "a.txt"): Promise<string> {
  const service = new GitService();
  await service.getSnapshot(folder);
  await service.getSharedHistory(folder);
  await service.discoverRepositories(folder);
  await service.buildAutoCommitMessage(folder);
  await new FileDiffs().enrich(folder, [{ path, kind: "update" }]);
  return `${(await service.getDiff(folder)).diff}\n${(await service.getDiff(folder, path)).diff}`;
}

test("looking at a project starts none of the programs that its repository names", async () => {
  const { set, sprung } = makeTraps();
  const folder = makeRepository(files);
  git(folder, "-c", "protocol.file.allow=always", "submodule", "add", makeRepository(files), "inner");
  commitAll(folder, "Inner");
  set(folder);
  set(join(folder, "inner"));
  // Two from the whole diff, for `a.txt` and `b.bin`, and one from the diff of `a.txt` alone. The
  // lines changed in `inner` would add more.
  expect((await look(folder)).match(/^\+two$/gm)).toHaveLength(3);
  await look(folder, "inner");
  expect(sprung()).toEqual([]);
  git(folder, "status");
  expect(sprung()).toContain("fsmonitor");
});

test("nor those of a folder that poses as a repository, or of a remote that is said to have the rest", async () => {
  const { trap, sprung } = makeTraps();
  const posing = temporaryFolder();
  for (const name of ["objects", "refs"]) mkdirSync(join(posing, name));
  // With `HEAD`, `objects` and `refs` directly inside, the folder looks like a repository without
  // a `.git`.
  const config = `[core]\nrepositoryFormatVersion = 0\nbare = false\nworktree = .\nfsmonitor = "${trap("posing", "false")}"\n`;
  writeFiles(posing, { HEAD: "ref: refs/heads/main\n", config });
  await look(posing);

  const partial = makeRepository(files);
  const settings = {
    "core.repositoryFormatVersion": "1",
    "extensions.partialClone": "origin",
    "remote.origin.url": partial,
    "remote.origin.uploadPack": trap("remote", "git-upload-pack"),
  };
  for (const [key, value] of Object.entries(settings)) git(partial, "config", key, value);
  const blob = git(partial, "rev-parse", "HEAD:a.txt");
  // Removes the committed `a.txt` from the object store, where the first two digits of a hash name
  // the folder. A diff needs it, and git would fetch it from the remote, starting the trap.
  rmSync(join(partial, ".git/objects", blob.slice(0, 2), blob.slice(2)), { force: true });
  appendFileSync(join(partial, "a.txt"), "two\n");
  await look(partial);
  expect(sprung()).toEqual([]);
});
