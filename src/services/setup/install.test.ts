/*
 * Runs the doctor and the installer against small shell scripts that stand in for agent programs
 * and for npm, and checks the install plans as plain data. Each test gets its own repository and
 * an empty `bin` directory, to which the harness overrides point, so an agent exists only once
 * `program` has written it. The tests that run scripts are skipped on Windows; those about plans
 * and guidance start no program.
 */
import { chmodSync, mkdirSync, writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DependencyKey, HarnessId } from "../../shared/records/index.ts";
import { createCommandRunner } from "../../utils/run.ts";
import { type TemporaryRepository, temporaryRepository } from "../store/testing.ts";
import { existsInPath } from "./doctor.ts";
import { buildCliInstallPlan } from "./install.ts";
import { InstallerManager } from "./installerManager.ts";
import { mapToActionableDependencies, planSystemInstall } from "./installPlan.ts";

let store: TemporaryRepository;
let installer: InstallerManager;
let bin: string;

beforeEach(() => {
  store = temporaryRepository();
  // Only the repository is given, so the manager uses its real command runner and the scripts are
  // truly executed.
  installer = new InstallerManager({ repository: store.repository });
  bin = join(store.userData, "bin");
  mkdirSync(bin);
  // Whatever agent programs this machine has, these tests look elsewhere.
  const at = (name: string) => ({ binaryOverride: join(bin, name) });
  store.repository.setSettings({
    harnessSettings: { codex: {}, opencode: at("opencode"), gemini: at("gemini"), cursor: at("cursor-agent") },
  });
});

// Stubbed variables such as PATH and HOME belong to the whole process and would leak into the next
// test if they stayed.
afterEach(async () => {
  vi.unstubAllEnvs();
  await store.remove();
});

/**
 * Writes a script into `bin`, replacing one of the same name. Without the executable bit the
 * system would refuse to start it.
 */
function program(name: string, script: string) {
  writeFileSync(join(bin, name), `#!/bin/sh\n${script}\n`);
  chmodSync(join(bin, name), 0o755);
}

test.skipIf(process.platform === "win32")(
  "the doctor tells what is there, in which version, and what is not",
  async () => {
    // Two lines of output, of which only the first may end up as the version.
    program("gemini", "echo 1.2.3; echo more");
    // The program exists but fails: its stderr has to become the message of the row. No script is
    // written for opencode, which is therefore missing.
    program("cursor-agent", "echo broken >&2; exit 2");
    const status = await installer.doctor();
    expect(status.details.map(({ key }) => key)).toEqual("node npm git rg codex opencode gemini cursor".split(" "));
    expect(status).toMatchObject({
      nodeOk: true,
      npmOk: true,
      gitOk: true,
      rgOk: true,
      codexOk: true,
      opencodeOk: false,
    });
    // Cursor is left out because its script exits with 2, opencode because its file doesn't exist.
    expect(status.readyHarnessIds).toEqual(["codex", "gemini"]);
    const row = (key: DependencyKey) => status.details.find((check) => check.key === key);
    expect(row("node")?.version).toMatch(/^v\d+\./);
    expect(row("codex")).toEqual({ key: "codex", ok: true, version: "0.104.0", message: "Codex app server ready" });
    expect(row("gemini")).toEqual({ key: "gemini", ok: true, version: "1.2.3", message: "ok" });
    expect(row("cursor")).toEqual({ key: "cursor", ok: false, message: "broken" });
  },
);

test.skipIf(process.platform === "win32")("finds a program that only the login shell knows", async () => {
  program("only-at-login", "echo 9.9");
  // Bash and zsh read different profiles at login; writing both lets the test work with either as
  // the user's shell.
  for (const profile of [".bash_profile", ".zprofile"]) {
    writeFileSync(join(store.userData, profile), `PATH="${bin}:$PATH"\n`);
  }
  const runner = createCommandRunner();
  // HOME still points to the real home directory here, so the profiles above aren't read yet. This
  // check has to come before the stub to show that the login shell makes the difference.
  expect(await existsInPath(runner, "only-at-login")).toMatchObject({ ok: false });
  vi.stubEnv("HOME", store.userData);
  // Where ZDOTDIR is set, zsh looks for its profile there instead of in HOME.
  vi.stubEnv("ZDOTDIR", undefined);
  expect(await existsInPath(runner, "only-at-login")).toEqual({ ok: true, version: "9.9", message: "ok" });
});

test.skipIf(process.platform === "win32")("installs what is missing and logs every line at once", async () => {
  // `bin` comes first, so the npm script written below wins over the real npm, while git and the
  // shell's tools are still found.
  vi.stubEnv("PATH", `${bin}${delimiter}${process.env.PATH}`);
  const lines: string[] = [];
  const install = (targets: DependencyKey[]) => {
    // Emptied in place for each install, so that `lines` can be compared with the logs of the
    // latest one alone.
    lines.length = 0;
    return installer.installDependencies(targets, (line) => lines.push(line));
  };

  // Answers the doctor's `--version` with success, so npm itself counts as present, and fails at
  // anything else. The blank line, the indent and the carriage return in its output must not reach
  // the log.
  program("npm", `[ "$1" = --version ] && exit 0; printf 'no\\n\\n  network\\r\\n' >&2; exit 4`);
  // opencode is named twice but may be installed only once; git is already there and gets no step.
  const failed = await install(["opencode", "git", "opencode"]);
  expect(failed.ok).toBe(false);
  // The two lines of npm's output appear twice: first while the step runs, then again from its
  // stderr after the failure is logged.
  expect(failed.logs).toEqual([
    "Running (Install opencode CLI): npm install -g opencode-ai",
    "no",
    "network",
    "Step failed (Install opencode CLI) with exit code 4.",
    "no",
    "network",
    "Setup incomplete. Missing: opencode.",
  ]);
  expect(lines).toEqual(failed.logs);

  // This npm "installs" by copying itself to `bin/opencode`. The copy also answers `--version`
  // with success, so the doctor finds opencode afterwards. In `npm install -g opencode-ai` the
  // third argument is the package name.
  program(
    "npm",
    `[ "$1" = --version ] && exit 0; cp "${join(bin, "npm")}" "${join(bin, "opencode")}"; echo "added $3"`,
  );
  const done = await install(["opencode"]);
  expect(done).toMatchObject({ ok: true, status: { opencodeOk: true } });
  // The first entry, which names the command, was already compared in the failing run.
  expect(done.logs.slice(1)).toEqual([
    "added opencode-ai",
    "Step completed (Install opencode CLI).",
    "Automatic setup completed successfully.",
  ]);

  // An empty list is not the same as no list: the default targets don't step in, and nothing is
  // missing.
  expect((await install([])).logs).toEqual(["All selected dependencies are already available."]);
  // Nothing can install it: Cursor brings an installer of its own.
  const impossible = await install(["cursor"]);
  expect(impossible).toMatchObject({ ok: false, status: { cursorOk: false } });
  expect(impossible.logs).toEqual(["No supported package manager found for automatic installation on this system."]);
});

// Each row holds a package manager, the missing programs and the expected command lines. npm turns
// into node, so npm and node together give one package; codex and cursor are dropped, which leaves
// the last row without any step. Winget gets a command per program, the others a single one.
test.each<[string, DependencyKey[], string[]]>([
  [
    "winget",
    ["npm", "rg"],
    [
      "winget install --exact --id OpenJS.NodeJS.LTS --accept-package-agreements --accept-source-agreements --silent",
      "winget install --exact --id BurntSushi.ripgrep.MSVC --accept-package-agreements --accept-source-agreements --silent",
    ],
  ],
  ["choco", ["node", "git"], ["choco install -y nodejs-lts git"]],
  ["brew", ["npm", "node", "codex"], ["brew install node"]],
  [
    "apt-get",
    ["git", "npm", "rg"],
    [
      "sh -lc if command -v sudo >/dev/null 2>&1; then sudo -n apt-get update && sudo -n apt-get install -y git nodejs ripgrep; else apt-get update && apt-get install -y git nodejs ripgrep; fi",
    ],
  ],
  ["apt-get", ["cursor"], []],
])("plans an install with %s of %j", (manager, missing, commandLines) => {
  // Nothing is executed here, so the plans for every listed manager can be checked on any system.
  const plan = planSystemInstall(manager, mapToActionableDependencies(missing));
  expect(plan.map(({ command, args }) => [command, ...args].join(" "))).toEqual(commandLines);
});

test("tells how to get each agent program", () => {
  const lines = (id: string) => installer.installCli(id as HarnessId);
  // Codex and Cursor yield no step, so the package name of Gemini is the only one left.
  expect(buildCliInstallPlan(["codex", "cursor", "gemini"]).map(({ args }) => args.at(-1))).toEqual([
    "@google/gemini-cli",
  ]);
  expect(lines("codex")).toMatchObject({ ok: true, logs: [/bundled with the desktop app/, /first Codex thread/] });
  expect(lines("gemini").logs[1]).toBe("Install it with: npm install -g @google/gemini-cli");
  expect(lines("cursor").logs[1]).toMatch(/^Install it from the official docs: https:\/\//);
  expect(lines("other")).toEqual({ ok: false, logs: ["Unsupported provider: other"] });
});
