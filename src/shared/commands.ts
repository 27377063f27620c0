// What a command line that an agent ran is: unwrapped from its shell, then judged by its first words. These are rules
// for display. `ls && rm -rf x` reads as a listing here, so never decide with them what an agent may do.

/** Removes one pair of outer quotes, unless a quote of the same kind stands inside without a backslash. */
export function stripOuterQuotes(text: string): string {
  const trimmed = text.trim();
  const quote = trimmed[0];
  if ((quote !== '"' && quote !== "'") || !trimmed.endsWith(quote)) return trimmed;
  const inner = trimmed.slice(1, -1);
  for (let at = inner.indexOf(quote); at >= 0; at = inner.indexOf(quote, at + 1))
    if (inner[at - 1] !== "\\") return trimmed;
  return inner.trim();
}

/** The ways in which agents start a shell; the wrapped command is the rest of the line. */
const shellWrappers = [
  /^\/bin\/(?:bash|zsh|sh)\s+-lc\s+(?=\S)/i,
  /^(?:bash|zsh|sh)\s+-lc\s+(?=\S)/i,
  /^cmd(?:\.exe)?\s+\/d\s+\/s\s+\/c\s+(?=\S)/i,
  /^"[^"]*(?:powershell|pwsh)(?:\.exe)?"\s+-command\s+(?=\S)/i,
  /^(?:(?:[a-z]:)?[^"' \t\r\n]*[\\/])?(?:powershell|pwsh)(?:\.exe)?\s+-command\s+(?=\S)/i,
];

function withoutWrapper(text: string): string {
  for (const wrapper of shellWrappers) {
    const found = wrapper.exec(text);
    if (found) return stripOuterQuotes(text.slice(found[0].length));
  }
  return text;
}

/** Nobody nests shells deeper, and an odd text must not keep us busy. */
const MAX_NESTING = 16;

/** The command as it was typed, without the shells that the agent started it through. */
export function unwrapShellCommand(command: string): string {
  let text = stripOuterQuotes(command);
  for (let level = 0; level < MAX_NESTING; level++) {
    const before = text;
    text = withoutWrapper(text).replace(/\\(['"])/g, "$1");
    if (text === before) break;
  }
  return text;
}

/** The form in which commands are judged. */
export const normalizeCommand = (command: string): string => unwrapShellCommand(command).trim().toLowerCase();

/** Words that a command can begin with, by what they do. Words of one head are separated by any white space. */
export const COMMAND_HEADS = {
  directory: ["ls", "get-childitem", "gci", "dir", "get-location", "tree", "pwd"],
  powershellListing: ["get-childitem", "gci", "dir"],
  fileListing: ["rg --files", "fd", "find"],
  search: ["rg", "grep", "select-string", "sls"],
  reading: ["cat", "head", "tail", "stat", "get-content", "gc", "type"],
  gitStatus: ["git status"],
  gitDiff: ["git diff", "git show"],
  tests: ["npm test", "pnpm test", "yarn test"],
  build: ["npm run build", "pnpm build", "yarn build"],
  editing: ["apply_patch", "sed -i", "perl -pi"],
} as const;

const headPatterns = new Map<string, RegExp>();

/** Whether a normalised command begins with one of the heads as whole words. */
export function beginsWith(command: string, heads: readonly string[], followedBy = "(?:\\s|$)"): boolean {
  const key = `${heads.join("|")}${followedBy}`;
  let pattern = headPatterns.get(key);
  if (!pattern) {
    pattern = new RegExp(`^(?:${heads.map((head) => head.replaceAll(" ", "\\s+")).join("|")})${followedBy}`);
    headPatterns.set(key, pattern);
  }
  return pattern.test(command);
}

/** Targets of ">" that are no files. */
const noFile = /^(?:&|\(|\/dev\/(?:null|stdout|stderr|tty)\b|\$null\b|nul\b)/i;

/** Whether the first line sends output to a file, as in `cat > notes.md <<EOF`. Quoted text doesn't count. */
export function writesToFile(command: string): boolean {
  const end = command.indexOf("\n");
  const line = end < 0 ? command : command.slice(0, end);
  let quote = "";
  for (let at = 0; at < line.length; at++) {
    const character = line[at]!;
    if (character === "\\" && quote !== "'") at++;
    else if (quote) quote = character === quote ? "" : quote;
    else if (character === '"' || character === "'") quote = character;
    else if (character === ">") {
      while (line[at + 1] === ">" || line[at + 1] === "|") at++;
      const target = /^[ \t]*(.{0,16})/.exec(line.slice(at + 1, at + 200))![1]!;
      if (target && !noFile.test(target)) return true;
    }
  }
  return false;
}

/** Whether the command only looks: it lists, searches, reads files or inspects git. */
export function isReadOnlyInspectionCommand(command: string): boolean {
  const normalized = normalizeCommand(command);
  const { directory, fileListing, search, reading, gitStatus, gitDiff } = COMMAND_HEADS;
  return (
    beginsWith(normalized, [...directory, ...fileListing, ...search, ...reading, ...gitStatus, ...gitDiff]) &&
    !writesToFile(normalized)
  );
}

const READ_WITH_ARGUMENT = ["cat", "less", "head", "tail", "rg", "grep", "find", "stat"];
const READ = [
  ...["get-content", "gc", "type", "select-string", "sls", "fd", "npm view"],
  ...COMMAND_HEADS.directory,
  ...COMMAND_HEADS.gitStatus,
  ...COMMAND_HEADS.gitDiff,
];
const WRITE_WITH_ARGUMENT = ["mv", "cp", "mkdir", "touch"];
const WRITE = [...COMMAND_HEADS.editing, "git commit"];

/** How the core marks a command in the events it sends: programs that read standard input alone are "other". */
export function classifyCommandIntent(command: string): "read" | "write" | "other" {
  const normalized = normalizeCommand(command);
  if (!normalized) return "other";
  if (writesToFile(normalized)) return "write";
  if (beginsWith(normalized, READ_WITH_ARGUMENT, "\\s") || beginsWith(normalized, READ)) return "read";
  if (beginsWith(normalized, WRITE_WITH_ARGUMENT, "\\s") || beginsWith(normalized, WRITE)) return "write";
  return "other";
}
