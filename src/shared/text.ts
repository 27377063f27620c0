/** At most `limit` characters, the last one an ellipsis when something was cut. */
export function cutText(text: string, limit: number): string {
  return text.length > limit ? `${text.slice(0, limit - 1)}…` : text;
}

/** Keeps the end, which tells more of a path than its start. */
export function truncateFromStart(text: string, limit = 44): string {
  return text.length > limit ? `...${text.slice(3 - limit)}` : text;
}

/** The last name in a path with slashes or backslashes; the text itself when it holds none. */
export function lastPathSegment(path: string): string {
  return path.replaceAll("\\", "/").split("/").filter(Boolean).at(-1) ?? path;
}

/** "1 file", "2 files". */
export function pluralize(count: number, singular: string, plural: string): string {
  return `${count} ${count === 1 ? singular : plural}`;
}

/** Every run of white space, line breaks included, becomes one blank. */
export function toOneLine(text: string): string {
  return text.trim().replace(/\s+/g, " ");
}

const isBlank = (character: string | undefined): boolean => character === " " || character === "\t";

/** Tidies blanks and tabs of a prompt, whose line breaks and empty lines stay. */
export function collapseWhitespace(text: string): string {
  const lines = text.split("\n").map((line, index, all) => {
    let start = 0;
    let end = line.length;
    if (index < all.length - 1) while (end > start && isBlank(line[end - 1])) end--;
    if (index > 0) while (start < end && isBlank(line[start])) start++;
    return line.slice(start, end).replace(/[ \t]{2,}/g, " ");
  });
  return lines.join("\n").trim();
}
