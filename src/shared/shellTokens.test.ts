/*
 * Checks how command lines are cut and coloured: first by tables of visible tokens with their
 * kinds, then by long repetitive lines that must stay fast and lose no character.
 */
import { expect, test } from "vitest";
import { tokenizeShellCommand } from "./shellTokens.ts";
import { shortestRun } from "./testing.ts";

/**
 * Tokens of mere white space are dropped here, so the tables can't show a lost blank; the joined
 * texts further down do.
 */
const kinds = (line: string) =>
  tokenizeShellCommand(line)
    .filter((token) => token.text.trim())
    .map((token) => `${token.text} ${token.kind}`);

// "&>" matches no operator pattern: standing alone it is a whole word found in the operator set,
// but "&>log" is one plain word.
test.each([
  [
    "ls -la ./src | grep foo > out.txt",
    ["ls command", "-la flag", "./src path", "| operator", "grep plain", "foo plain", "> operator", "out.txt plain"],
  ],
  ["VAR=1 make", ["VAR=1 command", "make plain"]],
  ["| grep x", ["| operator", "grep command", "x plain"]],
  ['echo "a b"c', ["echo command", '"a b" string', "c plain"]],
  ["cmd 2>&1 &> log &>log", ["cmd command", "2> operator", "&1 plain", "&> operator", "log plain", "&>log plain"]],
  [
    `x --file=/tmp/x $HOME/bin \${A}b \${} $1`,
    [
      "x command",
      "--file flag",
      "=/tmp/x path",
      "$HOME variable",
      "/bin path",
      `\${A} variable`,
      "b plain",
      `\${} plain`,
      "$1 plain",
    ],
  ],
  ['x "a/b c', ["x command", '"a/b path', "c plain"]],
  ['x "a \\" b', ["x command", '"a \\" string', "b plain"]],
])("%s", (line, tokens) => expect(kinds(line)).toEqual(tokens));

test("nothing is lost, and long odd lines take no time", () => {
  expect(tokenizeShellCommand("")).toEqual([{ text: "", kind: "plain" }]);
  for (const part of ['"', "'", '\\"', '" ', '"\\', "${", "%a", "$", "--", "2>", "`\\` ", "a "]) {
    const line = `"${part.repeat(Math.ceil(40_000 / part.length))}`;
    const tokens = tokenizeShellCommand(line);
    // An unclosed quote or brace must not cause a new scan of the whole rest at each token.
    expect(
      shortestRun(() => tokenizeShellCommand(line)),
      part,
    ).toBeLessThan(20);
    expect(tokens.map((token) => token.text).join("")).toBe(line);
  }
});
