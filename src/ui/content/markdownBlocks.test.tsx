/*
 * Checks the cutting of markdown by its rendered HTML: one renderer runs over the whole text and
 * over its pieces, and both results must agree. Long lists and tables have expected piece counts
 * too, since equal HTML alone would not show that a cut took place.
 */
import { renderToStaticMarkup } from "react-dom/server";
import ReactMarkdown from "react-markdown";
import remarkGfm from "remark-gfm";
import { expect, test } from "vitest";
import { Markdown } from "./Markdown.tsx";
import { splitMarkdown, splitTable } from "./markdownBlocks.ts";

const render = (text: string) =>
  renderToStaticMarkup(<ReactMarkdown remarkPlugins={[remarkGfm]}>{text}</ReactMarkdown>);
/**
 * The renderer puts one line break between top-level blocks, so the join does too; a piece that
 * renders to nothing would add a second one.
 */
const renderPieces = (text: string) => splitMarkdown(text).map(render).filter(Boolean).join("\n");

const samples = {
  prose: "# Title\n\nOne\ntwo\n\nThree\n\n---\n\nSetext\n===",
  "loose and nested lists":
    "Do:\n- a\n\n- b\n\n  more of b\n\n  1. c\n\n     ```\n     x\n\n     y\n     ```\n- d\n\nEnd",
  "numbered list with text between": "1. a\n\n```sh\nls\n\n# no heading\n```\n\n2. b\n\n3. c",
  "fences in fences": "````md\n```js\n\nx\n```\n\n# inside\n````\n\n# outside\n\n~~~\n```\n\n~~~\n\nend",
  "code at the margin": "a\n\n    code\n\n    more\n\nb",
  "table and quote": "| a | b |\n| - | - |\n| 1 | 2 |\n\n> q\n\n> r\n\n<b>x</b>",
  "links by name": "See [it][1] and [^n].\n\nMore\n\n[1]: https://example.com\n[^n]: note",
  "an unfinished fence": "a\n\n```js\nconst x = 1;\n\nconst y",
  "windows line ends": "a\r\n\r\n```\r\nx\r\n\r\ny\r\n```\r\n\r\nb",
};

test.each(Object.entries(samples))("pieces show what the whole would: %s", (_, text) => {
  expect(renderPieces(text)).toBe(render(text));
});

// Ninety items at 20 a piece are cut before items 21, 41, 61 and 81, hence 5. A break in the
// sequence keeps the list whole, even the new marker at index 50, when two cuts were already made.
test.each([
  ["bullets", (index: number) => `- item ${index}\n  goes on\n  - below`, 5],
  ["numbers", (index: number) => `${index + 1}. item`, 5],
  ["numbers that are no list below a line of text", (index: number) => `${index + 3}. item`, 1],
  ["numbers that don't count", () => "1. item", 1],
  ["blank lines between", (index: number) => `- item ${index}\n`, 1],
  ["another marker in the middle", (index: number) => `${index < 50 ? "-" : "*"} item`, 1],
])("a long list comes in pieces that count on: %s", (_, item, pieces) => {
  const text = `Do:\n${Array.from({ length: 90 }, (_, index) => item(index)).join("\n")}`;
  expect(splitMarkdown(text)).toHaveLength(pieces);
  // Each cut closes one list and opens another, for numbers with a start such as 21; without these
  // tags the single list must come back.
  const boundary = pieces > 1 ? /\n<\/([uo]l)>\n<\1(?: start="\d+")?>/g : "";
  expect(renderPieces(text).replace(boundary, "")).toBe(render(text));
});

// The sample with definitions is left out: a definition turns the whole text into one piece, which
// would undo earlier cuts.
test("a growing answer changes its last piece only", () => {
  const { "links by name": _, ...steady } = samples;
  const lines = Object.values(steady).join("\n\n").split("\n");
  let before: string[] = [];
  for (const count of lines.keys()) {
    const pieces = splitMarkdown(lines.slice(0, count + 1).join("\n"));
    expect(pieces.slice(0, Math.max(before.length - 1, 0))).toEqual(before.slice(0, -1));
    before = pieces;
  }
  // If the text stayed in one piece, the loop would compare only empty arrays and prove nothing.
  expect(before.length).toBeGreaterThan(15);
});

test("a long table stays one table while its rows come in pieces", () => {
  const row = (index: number) => `| ${index} | \`a \\| b\` |`;
  const table = `| n | code |\n|:--|---|\n${Array.from({ length: 60 }, (_, index) => row(index)).join("\n")}`;
  // Pieces begin at rows 0, 25 and 50, so the last holds 10.
  expect(splitTable(table)).toHaveLength(3);
  const whole = /<table>.*<\/table>/s.exec(render(table))![0];
  const shown = renderToStaticMarkup(<Markdown content={`Here:\n\n${table}\n\nEnd`} />);
  expect(shown.match(/<table>/g)).toHaveLength(1);
  expect(shown.replaceAll("</tbody><tbody>", "")).toContain(whole);
});

// In the first text the delimiter has one column below a head of two; in the fourth, the last line
// lacks the leading pipe.
test.each(["| a | b |\n|---|\n| 1 | 2 |", "| a | b |", "a | b\n--|--\n1 | 2", "| a |\n|---|\n| 1 |\n> quote", "text"])(
  "left as it is: %j",
  (text) => expect(splitTable(text)).toBeUndefined(),
);
