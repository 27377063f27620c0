/*
 * Compares the launch arguments built for each platform, which needs no terminal, and then, on
 * Linux only, really starts scripts that bear the terminals' names. Those scripts sit in a folder
 * at the front of PATH, and each leaves its folder, name and arguments in one shared record.
 * `started` waits for that record, reads it and deletes it, so a test must read one launch before
 * it causes the next.
 */
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TemporaryRepository, temporaryRepository } from "../../store/testing.ts";
import { terminalCandidates, terminalLaunch } from "./candidates.ts";
import { SystemTerminals } from "./systemTerminals.ts";

/**
 * The empty environment keeps the developer's own TERMINAL and program folders out of the result.
 */
const launchOf = (platform: NodeJS.Platform, id: string, folder: string, command?: string[]) => {
  const candidate = terminalCandidates(platform, {}).find((terminal) => terminal.id === id)!;
  return terminalLaunch(candidate, folder, command);
};

// The columns are platform, terminal id, arguments that open the folder, and what follows them to
// run a command; undefined marks a terminal that can only open folders.
test.each<[NodeJS.Platform, string, string[], string[] | undefined]>([
  ["linux", "ptyxis", ["--new-window", "--working-directory", "/it's"], ["--", "sh", "-lc", "{line}"]],
  ["linux", "wezterm", ["start", "--cwd", "/it's"], ["sh", "-lc", "{line}"]],
  ["linux", "xterm", [], ["-e", "sh", "-lc", "{line}"]],
  ["linux", "tilix", ["--working-directory", "/it's"], undefined],
  ["win32", "windows-terminal", ["-d", "/it's"], ["cmd.exe", "/k", "C:\\My Tools\\oc.cmd", "auth", "log in"]],
  ["win32", "powershell", ["-NoExit"], ["-Command", "& 'C:\\My Tools\\oc.cmd' auth 'log in'"]],
  ["win32", "git-bash", ["--cd=/it's"], ["-c", "{line}"]],
])("on %s, %s opens a folder and runs a command", (platform, id, open, run) => {
  const command = ["C:\\My Tools\\oc.cmd", "auth", "log in"];
  // The apostrophe in `/it's` closes the quote, stands escaped, and opens it again, which gives
  // `'/it'\''s'`.
  const line = `cd '/it'\\''s' && 'C:\\My Tools\\oc.cmd' 'auth' 'log in'; exec "$SHELL" -l`;
  expect(launchOf(platform, id, "/it's")).toEqual({ args: open });
  // A function supplies the replacement because `replace` gives some `$` sequences in a
  // replacement string a meaning of their own.
  expect(launchOf(platform, id, "/it's", command)).toEqual(
    run && { args: [...open, ...run].map((arg) => arg.replace("{line}", () => line)) },
  );
});

// Two layers of quoting meet here: the shell quotes `a\b` as it is, then AppleScript needs its
// backslash doubled and the quotes around `$SHELL` escaped.
test("macOS applications are told what to run by a script", () => {
  expect(launchOf("darwin", "terminal-app", "/p")).toEqual({ program: "open", args: ["-a", "Terminal", "/p"] });
  expect(launchOf("darwin", "iterm-app", "/p", ["a\\b"])).toEqual({
    program: "osascript",
    args: [
      "-e",
      `tell application "iTerm" to create window with default profile command "cd '/p' && 'a\\\\b'; exec \\"$SHELL\\" -l"`,
      "-e",
      'tell application "iTerm" to activate',
    ],
  });
});

// From here on with stand-ins for every terminal, each of which writes down how it was started.
const onLinux = test.skipIf(process.platform !== "linux");
let store: TemporaryRepository;
let terminals: SystemTerminals;
let bin: string;
let folder: string;

beforeEach(() => {
  store = temporaryRepository();
  terminals = new SystemTerminals({ repository: store.repository });
  bin = join(store.userData, "bin");
  folder = join(store.userData, "my project");
  mkdirSync(bin);
  mkdirSync(folder);
  vi.stubEnv("PATH", `${bin}:${process.env.PATH}`);
  vi.stubEnv("TERMINAL", "");
  vi.stubEnv("FLATPAK_ID", "");
  // The arrow function drops the index that `forEach` also passes, which would otherwise become
  // the interpreter.
  for (const { programs } of terminalCandidates("linux", {})) programs.forEach((name) => void install(name));
});

afterEach(async () => {
  vi.unstubAllEnvs();
  await store.remove();
});

/**
 * The script writes to a `.part` file and renames it, so a reader never meets half a record. An
 * interpreter that doesn't exist makes a program that is found but can't be started.
 */
function install(name: string, interpreter = "/bin/sh") {
  const log = join(store.userData, "started");
  writeFileSync(
    join(bin, name),
    `#!${interpreter}\nprintf '%s\\n' "$PWD" ${name} "$@" > "${log}.part" && mv "${log}.part" "${log}"\n`,
  );
  chmodSync(join(bin, name), 0o755);
}

/** Where the last terminal was started, its name and its arguments. */
async function started(): Promise<string[]> {
  const log = join(store.userData, "started");
  // `open` returns once the process has been spawned, which is before the script has written
  // anything.
  await vi.waitFor(() => expect(existsSync(log)).toBe(true), 5_000);
  const lines = readFileSync(log, "utf8").trimEnd().split("\n");
  rmSync(log);
  return lines;
}

onLinux("lists every known terminal, the preferred one as the default", async () => {
  const before = await terminals.list();
  expect(before).toHaveLength(18);
  expect(before[0]).toEqual({
    id: "env-terminal",
    label: "Configured Terminal",
    command: "$TERMINAL",
    available: false,
    isDefault: false,
  });
  // Without a preference the first installed candidate is the default. The configured terminal is
  // unavailable here, so the second row takes its place.
  const defaults = async () => (await terminals.list()).filter(({ isDefault }) => isDefault).map(({ id }) => id);
  expect(await defaults()).toEqual(["xdg-terminal-exec"]);
  store.repository.setSettings({ preferredSystemTerminalId: "kitty" });
  expect(await defaults()).toEqual(["kitty"]);
  // The whole trimmed setting is shown, but only its first word, `xterm`, is looked up.
  vi.stubEnv("TERMINAL", " xterm -fa Mono ");
  expect((await terminals.list())[0]).toMatchObject({ command: "xterm -fa Mono", available: true });
});

onLinux("opens the chosen terminal in the folder, else the preferred one", async () => {
  store.repository.setSettings({ preferredSystemTerminalId: "xfce4-terminal" });
  await terminals.open(folder, "kitty");
  expect(await started()).toEqual([folder, "kitty", "--directory", folder]);
  await terminals.open(folder, "no-such-terminal");
  expect(await started()).toEqual([folder, "xfce4-terminal", "--working-directory", folder]);
  // This one can't run commands: the first that can does.
  await terminals.openCommand(folder, "opencode", ["auth", "login"]);
  // The fifth entry, the shell line, is left out of the comparison.
  expect((await started()).slice(0, 4)).toEqual([folder, "xdg-terminal-exec", "sh", "-lc"]);
});

onLinux("a terminal that doesn't start is passed over", async () => {
  install("kitty", "/no/such/interpreter");
  await terminals.open(folder, "kitty");
  expect((await started())[1]).toBe("xdg-terminal-exec");
  // A working folder that doesn't exist makes every spawn fail, so the loop runs out of terminals.
  await expect(terminals.open(join(folder, "gone"))).rejects.toThrow("Failed to launch a system terminal.");
  await expect(terminals.openCommand(join(folder, "gone"), "ls")).rejects.toThrow(
    "Failed to launch a terminal command.",
  );
});

onLinux("inside Flatpak, a terminal of the host is started there", async () => {
  vi.stubEnv("FLATPAK_ID", "org.example");
  vi.stubEnv("TERMINAL", "only-on-the-host --option");
  // The fake `flatpak-spawn` answers `which` with success for one name only, and records its
  // arguments for anything else.
  const record = `printf '%s\\n' "$@" > "${store.userData}/part" && mv "${store.userData}/part" "${store.userData}/started"`;
  writeFileSync(
    join(bin, "flatpak-spawn"),
    `#!/bin/sh\n[ "$2" = which ] && { [ "$3" = only-on-the-host ]; exit; }\n${record}\n`,
  );
  chmodSync(join(bin, "flatpak-spawn"), 0o755);
  await terminals.open(folder);
  // The local start fails first, since the name exists on the host alone. `--option` is missing
  // because only the first word of TERMINAL is used.
  expect(await started()).toEqual(["--host", `--directory=${folder}`, "only-on-the-host"]);
});
