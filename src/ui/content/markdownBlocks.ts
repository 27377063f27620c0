const fenceStart = /^\s*(?:(?:[-*+]|\d+[.)])\s+)*(?:(`{3,})[^`]*|(~{3,}).*)$/;
const listItem = /^ {0,3}(?:[-*+]|\d{1,9}[.)])(?:\s|$)/;
const definition = /^ {0,3}\[[^\]]+\]:/;

/**
 * Cuts markdown into pieces that render alone as they do together, so that a growing answer renders only its last piece
 * anew. Where that isn't certain the text stays in one piece.
 */
export function splitMarkdown(text: string): string[] {
  const lines = text.split("\n");
  const blocks: string[] = [];
  let start = 0;
  let fence = "";
  let hasList = false;
  for (const [at, line] of lines.entries()) {
    if (fence) {
      const trimmed = line.trim();
      if (trimmed.length >= fence.length && trimmed === fence[0]!.repeat(trimmed.length)) fence = "";
      continue;
    }
    // A definition serves links in every other piece.
    if (definition.test(line)) return [text];
    const afterBlank = at > start && !lines[at - 1]!.trim();
    const continues = /^\s/.test(line) || (hasList && listItem.test(line));
    if (afterBlank && line && !continues) {
      blocks.push(lines.slice(start, at).join("\n"));
      start = at;
      hasList = false;
    }
    hasList ||= listItem.test(line);
    const opening = fenceStart.exec(line);
    fence = opening?.[1] ?? opening?.[2] ?? "";
  }
  blocks.push(lines.slice(start).join("\n"));
  return blocks.flatMap(splitList);
}

const itemsPerPiece = 20;
const topItem = /^(?:[-*+]|(\d{1,9})[.)]) +\S/;

/**
 * A long list is slow to render as a whole. Its pieces are lists of their own, which the style sheet joins; a list with
 * blank lines is spaced by all of its items, so it stays whole.
 */
function splitList(block: string): string[] {
  const end = block.trimEnd().length;
  if (/^[ \t]*<|\n[ \t]*\n|```|~~~/.test(block.slice(0, end))) return [block];
  const lines = block.split("\n");
  const pieces: string[] = [];
  let start = 0;
  let items = 0;
  let marker = "";
  for (const [at, line] of lines.entries()) {
    const item = topItem.exec(line);
    if (!item) continue;
    // Numbers count on from the first one, whatever the others say; another marker begins another list; and below a
    // line of text only a list that begins with 1 is one.
    const next = item[1] ?? line[0]!;
    const counted = item[1] === undefined ? marker : String(Number(marker) + 1);
    const expected = items > 0 ? counted : at > 0 && item[1] ? "1" : next;
    if (next !== expected) return [block];
    marker = next;
    if (items > 0 && items % itemsPerPiece === 0) {
      pieces.push(lines.slice(start, at).join("\n"));
      start = at;
    }
    items++;
  }
  return [...pieces, lines.slice(start).join("\n")];
}

const rowsPerPiece = 25;
const columnsOf = (row: string): number => row.replace(/\|\s*$/, "").split(/(?<!\\)\|/).length;

/** A table in pieces of some rows, each below a copy of its head; nothing for any other text. */
export function splitTable(block: string): string[] | undefined {
  const [head = "", delimiter = "", ...rows] = block.trimEnd().split("\n");
  const isTable = /^\|[\s:|-]*-[\s:|-]*$/.test(delimiter) && columnsOf(head) === columnsOf(delimiter);
  if (!isTable || ![head, ...rows].every((line) => line.startsWith("|"))) return undefined;
  const pieces: string[] = [];
  for (let at = 0; at === 0 || at < rows.length; at += rowsPerPiece) {
    pieces.push([head, delimiter, ...rows.slice(at, at + rowsPerPiece)].join("\n"));
  }
  return pieces;
}
