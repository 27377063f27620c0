/** Words that say nothing about what a thread is for. */
export const THREAD_LABEL_STOP_WORDS: ReadonlySet<string> = new Set(
  (
    "a an and are as at be by can could do does for from get give go has have help how i if in into is it its let make me " +
    "my need new of on or our please should so some that the their them then there these this thread to up us use want " +
    "was we were what when where which who why will with would you your"
  ).split(" "),
);

/** A title's words in lower case without punctuation, and those among them that make a label. */
export function normalizeLabelWords(title: string): { normalized: string; deduped: string[] } | undefined {
  const normalized = title
    .toLowerCase()
    .replace(/[`*_#>()[\]{}:;,.!?/\\|-]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  if (!normalized) return undefined;
  const words = normalized.split(" ").filter((word) => word.length > 1 && !THREAD_LABEL_STOP_WORDS.has(word));
  return { normalized, deduped: [...new Set(words)] };
}

export const capitalizeWord = (word: string): string => word.slice(0, 1).toUpperCase() + word.slice(1);

/** Up to three words that tell a thread from others, for the line under its title. */
export function deriveThreadLabel(title: string): string {
  const words = normalizeLabelWords(title);
  if (!words) return "General Task";
  const chosen = words.deduped.slice(0, 3).map(capitalizeWord);
  if (chosen.length === 1) return `${chosen[0]} Task`;
  if (chosen.length > 1) return chosen.join(" ");
  const first = words.normalized.split(" ").slice(0, 2).map(capitalizeWord);
  return first.length === 2 ? first.join(" ") : "General Task";
}
