/*
 * Checks the quoting for three readers: a POSIX shell, AppleScript and the Windows command
 * interpreter. POSIX lines go through a real shell, while the others are compared as text and so
 * run on every system.
 */
import { execFileSync } from "node:child_process";
import { describe, expect, it } from "vitest";
import { batchCommandLine, joinCommandLine, newWindowCommandLine, quoteAppleScript } from "./quote.ts";

describe("POSIX quoting", () => {
  const nasty = ["", "it's", "$HOME `id` $(id)", 'a "b" \\ c', "two\nlines", "$'&$1", "'"];

  it.skipIf(process.platform === "win32")("brings every text through a real shell", () => {
    const printed = (line: string) => execFileSync("sh", ["-c", line], { encoding: "utf8" });
    // printf repeats its format for each argument, so an empty text still shows up as a lone bar.
    expect(printed(joinCommandLine("printf", ["%s|", ...nasty]))).toBe(nasty.map((text) => `${text}|`).join(""));
  });
});

it("escapes AppleScript texts", () => {
  // The backslash is doubled and each quote gains one; escaping quotes first would double their
  // new backslashes too.
  expect(quoteAppleScript('say "a\\b"')).toBe('say \\"a\\\\b\\"');
});

describe("Windows batch files", () => {
  it.each([
    ["plain", "--version", "--version"],
    ["empty", "", '""'],
    ["with blanks", "a b", '"a b"'],
    ["with a quote that would end the argument", 'x" & calc & "', '"x"" & calc & """'],
    ["with a variable", "%PATH%", '"%%cd:~,%PATH%%cd:~,%"'],
    ["ending in a backslash", "C:\\dir\\", '"C:\\dir\\\\"'],
    ["with a backslash before a quote", 'a\\"', '"a\\\\"""'],
  ])("take an argument %s", (_, argument, quoted) => {
    // The last element is the whole command line. Its outer quotes are the pair that the
    // interpreter strips because of /s.
    expect(batchCommandLine("C:\\npm.cmd", [argument]).at(-1)).toBe(`""C:\\npm.cmd" ${quoted}"`);
  });

  it("and programs in a new window are started by the command interpreter", () => {
    const line = newWindowCommandLine("C:\\Program Files\\pwsh.exe", ["-NoExit", "-Command", "& 'a b' c"]);
    // Without the empty title, start would take the quoted path for the title.
    expect(line.at(-1)).toBe(`"start "" "C:\\Program Files\\pwsh.exe" -NoExit -Command "& 'a b' c""`);
  });

  it("refuse what can't be passed", () => {
    expect(() => batchCommandLine("C:\\npm.cmd", ["a\nb"])).toThrow("no argument with a line break");
  });
});
