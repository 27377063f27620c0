/*
 * Tests the hand-over to system programs with small shell scripts in their place. Each script gets
 * the name of a real program and lies in a folder that becomes the whole search path, so the code
 * under test finds these or nothing. The path is restored after each test, and the scripts are
 * deleted at the end.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, afterEach, expect, test } from "vitest";
import { openUrl } from "./open.ts";
import { pickFolderNatively } from "./pick-folder.ts";

const folder = mkdtempSync(join(tmpdir(), "native-"));
const path = process.env.PATH;
afterEach(() => {
  process.env.PATH = path;
});
afterAll(() => rmSync(folder, { recursive: true }));

/** Puts programs of these names, and no others, on the search path. */
function install(programs: Record<string, string>): void {
  // A new folder for each call, so programs from an earlier install can't be found any more.
  const bin = mkdtempSync(join(folder, "bin-"));
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(bin, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  process.env.PATH = bin;
}

test.runIf(process.platform === "linux").each<[string, Record<string, string>, string | null | undefined]>([
  ["a choice", { zenity: "echo '/home/me/my project/'" }, "/home/me/my project"],
  ["the root", { zenity: "echo /" }, "/"],
  ["cancelled: the next dialog isn't tried", { zenity: "exit 1", kdialog: "echo /wrong" }, null],
  [
    "no display for the first",
    { zenity: "echo 'cannot open display: ' >&2; exit 1", kdialog: "echo /second" },
    "/second",
  ],
  ["only the second there", { kdialog: "echo /second" }, "/second"],
  ["none there", {}, undefined],
])("picking a folder: %s", async (_case, programs, expected) => {
  install(programs);
  // toBe tells null, a cancel, from undefined, no dialog at all.
  expect(await pickFolderNatively("Choose")).toBe(expected);
});

test("only web addresses leave the application", async () => {
  // The last two don't parse as addresses at all; the others fail by their protocol.
  for (const url of ["file:///etc/passwd", "javascript:alert(1)", "mailto:a@b.c", "--help", ""]) {
    await expect(openUrl(url)).rejects.toThrow("Only web addresses");
  }
});

test.runIf(process.platform === "linux")(
  "an opener that fails or is missing is told, one that stays isn't awaited",
  async () => {
    install({ "xdg-open": "exit 3" });
    await expect(openUrl("https://example.com")).rejects.toThrow("exit code 3");
    install({});
    await expect(openUrl("https://example.com")).rejects.toThrow("could not be started");
    // Sleep needs its full path, since the search path holds only the script. It outlasts the one
    // second that openUrl waits.
    install({ "xdg-open": "exec /bin/sleep 3" });
    await openUrl("https://example.com");
  },
);
