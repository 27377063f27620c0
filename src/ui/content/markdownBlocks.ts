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
  return blocks;
}
