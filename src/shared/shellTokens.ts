// A command line cut into tokens for colouring. Display only.

export type ShellTokenKind = "operator" | "string" | "variable" | "flag" | "path" | "command" | "plain";

export interface ShellToken {
  text: string;
  kind: ShellTokenKind;
}

export const SHELL_OPERATORS: ReadonlySet<string> = new Set([
  "|",
  "||",
  "&&",
  ";",
  ">",
  ">>",
  "<",
  "<<",
  "2>",
  "2>>",
  "&>",
  "1>",
  "1>>",
]);

/** Tried in this order where a token begins. Strings and "${...}" come first, found by a scan. */
const patterns: [RegExp, ShellTokenKind | undefined][] = [
  [/\s+/y, "plain"],
  [/\$[A-Za-z_]\w*|%[A-Za-z_]\w*%/y, "variable"],
  [/[12]>>?|>>|<<|\|\||&&|[|;<>]/y, "operator"],
  [/--?[A-Za-z0-9][\w-]*/y, "flag"],
  [/\S+/y, undefined],
];

/** Where the string that opens at `start` ends: behind its closing quote, else behind the last escaped one; or -1. */
function endOfString(line: string, start: number): number {
  const quote = line[start];
  let lastEscaped = -1;
  for (let at = start + 1; at < line.length; at++) {
    if (line[at] === quote) return at + 1;
    if (line[at] === "\\" && line[++at] === quote) lastEscaped = at + 1;
  }
  return lastEscaped;
}

function nextToken(line: string, start: number, lastBrace: number): [end: number, kind: ShellTokenKind | undefined] {
  if (`"'\``.includes(line[start]!)) {
    const end = endOfString(line, start);
    if (end > 0) return [end, "string"];
  }
  if (line.startsWith("${", start) && line[start + 2] !== "}" && start < lastBrace)
    return [line.indexOf("}", start) + 1, "variable"];
  for (const [pattern, kind] of patterns) {
    pattern.lastIndex = start;
    if (pattern.test(line)) return [pattern.lastIndex, kind];
  }
  return [line.length, undefined];
}

function classifyWord(word: string, commandMayStand: boolean): ShellTokenKind {
  if (SHELL_OPERATORS.has(word)) return "operator";
  if (/^[.~]|[/\\]/.test(word)) return "path";
  return commandMayStand ? "command" : "plain";
}

/** The tokens' texts joined give the line back. Only the first word can be the command. */
export function tokenizeShellCommand(line: string): ShellToken[] {
  const tokens: ShellToken[] = [];
  const lastBrace = line.lastIndexOf("}");
  let commandMayStand = true;
  for (let start = 0; start < line.length; ) {
    const [end, found] = nextToken(line, start, lastBrace);
    const text = line.slice(start, end);
    const kind = found ?? classifyWord(text, commandMayStand);
    if (kind !== "operator" && text.trim()) commandMayStand = false;
    tokens.push({ text, kind });
    start = end;
  }
  return tokens.length > 0 ? tokens : [{ text: "", kind: "plain" }];
}
