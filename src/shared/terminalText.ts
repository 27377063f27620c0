// Two kinds of cleaning. Terminal output is noisy: `sanitizePtyOutput` and `cleanTerminalText` drop whole lines of it.
// What a person or an agent wrote loses nothing but real control sequences: `cleanConversationText`.

/** Escape sequences, then what is left of them when their first character got lost. Applied in this order. */
export const ansiLeftoverPatterns: readonly RegExp[] = [
  /[\x1b\x9b][[\]()#;?]*(?:\d{1,4}(?:;\d{0,4})*)?[\dA-PR-TZcf-nq-uy=><~]/g,
  /\[[?\d][\d;]*[A-Za-z]/g,
  /\[(?:\d{1,3};){1,12}\d{1,3}m/g,
  /\]\d+;[^\n\x07]*\x07?/g,
];

/** All but tab, line feed and escape. */
const controlCharacters = /[\x00-\x08\x0b-\x1a\x1c-\x1f\x7f]/g;

/**
 * Characters that show up when UTF-8 is read as Windows-1252. Correct text has few of them in a line; a progress bar
 * or a box drawn with the wrong encoding has many.
 */
export const garbledCharacterPattern =
  /[\u0081\u008d\u008f\u00a0\u00a1\u00a2\u00a6\u00ac\u00b0\u00b9\u00bd\u00be\u00c2\u00c3\u00c5\u00c6\u00e2\u0153\u0161\u017e\u0192\u2019\u201a\u201c\u201e\u2020\u2026\u20ac\u2122]/g;

const colourTriple = /\d{1,3};\d{1,3};\d{1,3}/;
const blockCharacters = /[\u2581-\u258f\u2591-\u2593]/g;
const punctuationOnly = /^[\s\d[\];?=><:.,'"\-\\/_|~+()*`]*$/;

const count = (text: string, pattern: RegExp): number => text.match(pattern)?.length ?? 0;
const removeAll = (text: string, patterns: readonly RegExp[]): string =>
  patterns.reduce((rest, pattern) => rest.replace(pattern, ""), text);

/**
 * Removes operating-system commands such as window titles: each up to the next BEL, or, when no BEL follows, up to the
 * last string terminator. One pass, since this runs on everything that a terminal writes.
 */
function removeSystemCommands(text: string): string {
  let kept = "";
  let position = 0;
  while (true) {
    const start = text.indexOf("\x1b]", position);
    if (start < 0) return kept + text.slice(position);
    const bell = text.indexOf("\x07", start + 2);
    const terminator = bell < 0 ? text.lastIndexOf("\x1b\\") : -1;
    const end = bell >= 0 ? bell + 1 : terminator >= start + 2 ? terminator + 2 : -1;
    if (end < 0) return kept + text.slice(position);
    kept += text.slice(position, start);
    position = end;
  }
}

/** Terminal output without control sequences and control characters. */
export function stripAnsi(text: string): string {
  return removeAll(removeSystemCommands(text), ansiLeftoverPatterns).replace(controlCharacters, "");
}

function keepLines(text: string, isNoise: (line: string) => boolean): string {
  const lines = text.split("\n").map((line) => line.trimEnd());
  return lines
    .filter((line) => !isNoise(line))
    .join("\n")
    .trim();
}

const isDrawing = (line: string): boolean =>
  (line.length > 40 && colourTriple.test(line)) || (line.length > 320 && !/[A-Za-z]/.test(line));

/** What the core keeps of terminal output: plain text without blank lines, rulers, progress bars and torn sequences. */
export function sanitizePtyOutput(text: string): string {
  return keepLines(
    stripAnsi(text),
    (line) =>
      line === "" ||
      (line.length > 8 && punctuationOnly.test(line)) ||
      count(line, blockCharacters) > 16 ||
      isDrawing(line),
  );
}

export function isNoisyOutputLine(line: string): boolean {
  return line.trim() === "" || count(line, garbledCharacterPattern) > 16 || isDrawing(line);
}

/** What the desktop shows of terminal output. */
export function cleanTerminalText(text: string): string {
  return keepLines(removeAll(text, ansiLeftoverPatterns).replace(controlCharacters, ""), isNoisyOutputLine);
}

/** What the web client shows of command output: every line stays, blank ones too. */
export function webCleanTerminalText(text: string): string {
  const plain = text.replace(/\x1b\[[\d;?]*[ -/]*[@-~]/g, "").replace(controlCharacters, "");
  return plain
    .split("\n")
    .map((line) => line.trimEnd())
    .join("\n")
    .trim();
}

/** Whole control sequences, and control characters but tab and line feed. */
const conversationControls =
  /(?:\x1b\[|\x9b)[0-?]*[ -/]*[@-~]|\x1b\][^\x07\x1b\n]*(?:\x07|\x1b\\)|\x1b[()*+][0-9A-Za-z]|\x1b[78=>]|[\x00-\x08\x0b-\x1f\x7f]/g;

/**
 * Prompts, answers, plans and reasoning: real control sequences, carriage returns and control characters go, every
 * line and all other text stay. Text without any comes back as it is, at the cost of one look through it.
 */
export function cleanConversationText(text: string): string {
  return text.replace(conversationControls, "");
}

/** A reasoning summary without its bold marks. */
export function cleanSummaryText(text: string): string {
  return cleanConversationText(text).replaceAll("**", "").trim();
}
