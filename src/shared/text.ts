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
