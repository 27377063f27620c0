/*
 * Pins down how each text cleaner treats control sequences, noisy lines and ordinary prose, along
 * with a few small text helpers. The terminal cleaners are tested right at their limits, where one
 * character more turns a kept line into a dropped one. The conversation cleaner is held to the
 * opposite rule, returning ordinary text unchanged. A last group runs the cleaners on long
 * repetitive input to catch patterns that backtrack.
 */
import { describe, expect, test } from "vitest";
import {
  cleanConversationText,
  cleanSummaryText,
  cleanTerminalText,
  isNoisyOutputLine,
  sanitizePtyOutput,
  stripAnsi,
  webCleanTerminalText,
} from "./terminalText.ts";
import { shortestRun } from "./testing.ts";
import { cutText, lastPathSegment, truncateFromStart } from "./text.ts";

const ESC = "\x1b";
const BEL = "\x07";

describe("stripAnsi", () => {
  // Without a BEL, removal runs to the last string terminator, so the link texts x and y go too.
  // In the five-digit case the pattern takes four digits and a fifth as the final character,
  // leaving "m".
  test.each([
    [`${ESC}[38;2;255;100;0mRed${ESC}[0m`, "Red"],
    [`${ESC}]0;title${ESC}\\Hello world${BEL}tail`, "tail"],
    [`See${ESC}]8;;a${ESC}\\x${ESC}]8;;${ESC}\\${ESC}]8;;b${ESC}\\y${ESC}]8;;${ESC}\\ end`, "See end"],
    [`${ESC}]0;title`, "itle"],
    ["[31mred[0m plain", "red plain"],
    ["]0;window title\nnext", "\nnext"],
    [`a\tb\rc${ESC}d\x7fe`, `a\tbc${ESC}de`],
    [`${ESC}[12345m`, "m"],
    ["[word] [3]", "[word] [3]"],
  ])("%j", (given, clean) => expect(stripAnsi(given)).toBe(clean));
});

test("sanitizePtyOutput drops noise lines", () => {
  const block = "\u2588";
  // Digits and punctuation alone are dropped from nine characters on, block characters from 17.
  // The x line has 41 characters, one over the limit for colour triples.
  const lines = [
    "",
    "2024-01-01",
    "12345678",
    block.repeat(17),
    block.repeat(16),
    `${"x".repeat(36)}1;2;3`,
    "end  ",
    "",
  ];
  expect(sanitizePtyOutput(lines.join("\r\n"))).toBe(["12345678", block.repeat(16), "end"].join("\n"));
  expect(sanitizePtyOutput(`${"x".repeat(35)}1;2;3`)).not.toBe("");
});

test("the desktop's cleaner judges garbled characters, not punctuation", () => {
  expect(isNoisyOutputLine("\u2019".repeat(17))).toBe(true);
  expect(isNoisyOutputLine("\u2019".repeat(16))).toBe(false);
  expect(isNoisyOutputLine("д".repeat(321))).toBe(true);
  // The ruler stays because this cleaner has no punctuation rule, while "[1s" is taken for a torn
  // sequence.
  expect(cleanTerminalText("a  \r\n\r\n----------\n[1st]")).toBe("a\n----------\nt]");
});

test("the web client keeps blank lines and other escapes", () => {
  expect(webCleanTerminalText("  x  \n\n  y  \n")).toBe("x\n\n  y");
  // The second sequence survives because ">" is not among the parameters this pattern accepts.
  expect(webCleanTerminalText(`${ESC}[31mred${ESC}[0m ${ESC}[>0c`)).toBe(`red ${ESC}[>0c`);
});

describe("conversation text", () => {
  test.each([
    "w-[320px] buf[0x1F] [1st]\n\n---\n| a | b |\n|---|---|\n        );\n",
    `${"длинный текст ".repeat(40)}\n${"\u2019".repeat(20)}`,
    "]0;not a title",
  ])("keeps what was written: %j", (text) => expect(cleanConversationText(text)).toBe(text));

  test("loses real control sequences only", () => {
    const given = `a${ESC}[1;31mb${ESC}[0m\r\n${ESC}]0;t${BEL}c${ESC}]8;;u${ESC}\\d\0${ESC}`;
    expect(cleanConversationText(given)).toBe("ab\ncd");
    expect(cleanSummaryText(" **Plan** it *** ")).toBe("Plan it *");
  });
});

describe("long odd input takes no time", () => {
  const parts = [
    `${ESC}]`,
    `${ESC}]0;`,
    `${ESC}[`,
    `${ESC}`,
    "[1",
    "]1",
    "1;",
    "[1;",
    " ",
    "\t",
    "`",
    `${ESC}]a${ESC}\\`,
  ];
  const inputs = [...parts, "a"].flatMap((part) => [
    part.repeat(Math.ceil(40_000 / part.length)),
    `${ESC}[${part.repeat(Math.ceil(40_000 / part.length))}`,
  ]);
  test.each([stripAnsi, sanitizePtyOutput, cleanTerminalText, webCleanTerminalText, cleanConversationText])(
    "%o",
    (clean) => {
      // The limit matches the one at which shortestRun stops repeating, so one fast run out of
      // five is enough.
      for (const input of inputs)
        expect(
          shortestRun(() => clean(input)),
          JSON.stringify(input.slice(0, 8)),
        ).toBeLessThan(20);
    },
  );
});

test("small text rules", () => {
  expect(cutText("abcdef", 5)).toBe("abcd…");
  expect(truncateFromStart("a".repeat(44))).toHaveLength(44);
  // 45 characters are one too many: three dots and the last 41 make 44 again.
  expect(truncateFromStart(`b${"a".repeat(44)}`)).toBe(`...${"a".repeat(41)}`);
  expect(["C:\\work\\app\\", "//", "a//b"].map(lastPathSegment)).toEqual(["app", "//", "b"]);
});
