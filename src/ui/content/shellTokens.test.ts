/*
 * Checks the cutting of a command line into tokens and the kind given to each, then an empty line
 * and the time a long one takes.
 */
import { expect, test } from "vitest";
import { readShellTokens } from "./shellTokens.ts";

// Expected tokens are written as text:kind, without the blanks. A path or a variable in first
// place uses up the command position, so the word after "./gradlew" is plain.
test.each([
  [
    "ls -la ./src | grep foo > out.txt",
    "ls:command -la:flag ./src:path |:operator grep:plain foo:plain >:operator out.txt:plain",
  ],
  ["| grep x", "|:operator grep:command x:plain"],
  ["./gradlew build", "./gradlew:path build:plain"],
  ["VAR=1 make", "VAR=1:command make:plain"],
  ['echo "a b"', 'echo:command "a b":string'],
  ['echo "a \\" b', 'echo:command "a \\":string b:plain'],
  ['echo "a b', 'echo:command "a:plain b:plain'],
  ["cmd 2>&1", "cmd:command 2>:operator &1:plain"],
  ["cmd &> log", "cmd:command &>:operator log:plain"],
  ["cmd &>log", "cmd:command &>log:plain"],
  ["--file=/tmp/x", "--file:flag =/tmp/x:path"],
  // biome-ignore lint/suspicious/noTemplateCurlyInString: a shell's variables
  ["$HOME/bin ${A B} %TEMP% $1 ${}", "$HOME:variable /bin:path ${A B}:variable %TEMP%:variable $1:plain ${}:plain"],
  ["a&&b", "a&&b:command"],
])("reads %s", (line, expected) => {
  const tokens = readShellTokens(line);
  expect(tokens.map((token) => token.text).join("")).toBe(line);
  expect(
    tokens
      .filter((token) => token.text.trim())
      .map((token) => `${token.text}:${token.kind}`)
      .join(" "),
  ).toBe(expected);
});

test("an empty command line has one empty token", () => {
  // The pattern finds no match in an empty text, so the fallback supplies this one token.
  expect(readShellTokens("")).toEqual([{ text: "", kind: "plain" }]);
});

// The 4000 repeats make about 24,000 characters, enough for a pattern that backtracks heavily to
// exceed the limit.
test("a long line with many open quotes takes no time", () => {
  const started = performance.now();
  readShellTokens(`echo ${"'\"`\\x ".repeat(4000)}`);
  expect(performance.now() - started).toBeLessThan(300);
});
