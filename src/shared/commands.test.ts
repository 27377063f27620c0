/*
 * Checks the command rules from three sides: the text left once quotes and shells are off, the two
 * verdicts on that text, and the running time on long odd input. Both verdicts start from the
 * unwrapped, lower-cased command, so a slip in unwrapping can fail rows further down as well.
 */
import { describe, expect, test } from "vitest";
import {
  classifyCommandIntent,
  isReadOnlyInspectionCommand,
  stripOuterQuotes,
  unwrapShellCommand,
  writesToFile,
} from "./commands.ts";
import { shortestRun } from "./testing.ts";

// A lone quote is its own opening and closing one and leaves nothing. `"a" "b"` stays whole
// because a bare quote stands inside, and only one pair comes off per call.
test.each([
  ["'", ""],
  [`"a" "b"`, `"a" "b"`],
  [`"say \\"hi\\""`, `say \\"hi\\"`],
  [`' "a" '`, `"a"`],
  [`'a"`, `'a"`],
])("outer quotes of %j", (given, text) => expect(stripOuterQuotes(given)).toBe(text));

// Each pass drops one shell and one backslash before each escaped quote. The `echo` row needs
// three: two for the shells, one for the backslashes still left before `hi`. The last three rows
// match no wrapper and stay as they are.
test.each([
  ["bash -lc 'sh -lc pwd'", "pwd"],
  ["/bin/zsh -lc \"bash -lc 'git diff'\"", "git diff"],
  ["cmd.exe /d /s /c 'bash -lc \\'ls -la\\''", "ls -la"],
  ['"C:\\Program Files\\PowerShell\\7\\pwsh.exe" -Command "Get-Content x"', "Get-Content x"],
  ["C:\\Windows\\powershell.exe -Command Get-ChildItem", "Get-ChildItem"],
  ['bash -lc "sh -lc \\"echo \\\\\\"hi\\\\\\"\\""', 'echo "hi"'],
  ["bash -lc 'cat <<EOF\na\nEOF'", "cat <<EOF\na\nEOF"],
  ["bash -c ls", "bash -c ls"],
  ["/usr/bin/bash -lc ls", "/usr/bin/bash -lc ls"],
  ["cd src && bash -lc ls", "cd src && bash -lc ls"],
])("%s runs %s", (given, command) => expect(unwrapShellCommand(given)).toBe(command));

describe("what a command does", () => {
  // The two verdicts use different word lists: `cat` alone is "other" yet read-only, and `less a`
  // is "read" yet not read-only.
  test.each([
    ["bash -lc 'cat README.md'", "read", true],
    ["cat", "other", true],
    ["GIT  Status --short", "read", true],
    ["less a", "read", false],
    ["npm view react", "read", false],
    ["lsof", "other", false],
    ["git log", "other", false],
    ["sed -i s/a/b/ f", "write", false],
    ["git commit -m x", "write", false],
    ["mkdir", "other", false],
    ["bash -c ls", "other", false],
    ["", "other", false],
    ["cat > notes.md <<'EOF'\n# a\nEOF", "write", false],
    ["bash -lc \"cat <<'EOF' >> src/a.ts\nx\nEOF\"", "write", false],
    ["cat a.txt 2>/dev/null", "read", true],
    ["rg foo 2>&1 | head", "read", true],
    ["rg 'a -> b' src", "read", true],
    ["grep -n 'x > y\nz' f", "read", true],
    ["Get-Content a 2> $null", "read", true],
    ["cat <<EOF\na > b\nEOF", "read", true],
  ])("%j is %s", (command, intent, readOnly) => {
    expect(classifyCommandIntent(command)).toBe(intent);
    expect(isReadOnlyInspectionCommand(command)).toBe(readOnly);
  });
});

test("long odd commands take no time", () => {
  // Pieces that could make a pattern or a quote scan start over at each position. With 6 framings
  // and 4 functions they give 312 timed runs.
  const parts = ["\\", "'", '"', "\\'", "sh -lc ", "sh -lc '", " ", ">", "> ", ">&1 ", "/", '"powershell', "a\\"];
  for (const part of parts) {
    const long = part.repeat(Math.ceil(40_000 / part.length));
    for (const command of [long, `"${long}`, `${long}'`, `cat "${long}`, `"${long}"`, `bash -lc ${long}"`]) {
      for (const judge of [unwrapShellCommand, writesToFile, classifyCommandIntent, isReadOnlyInspectionCommand]) {
        expect(
          shortestRun(() => judge(command)),
          `${judge.name} ${JSON.stringify(command.slice(0, 20))}`,
        ).toBeLessThan(20);
      }
    }
  }
});
