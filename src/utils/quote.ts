export function quotePosixShell(text: string): string {
  return `'${text.replaceAll("'", `'\\''`)}'`;
}

/** A program and its arguments as one line for a POSIX shell. */
export function joinCommandLine(program: string, args: readonly string[]): string {
  return [program, ...args].map((token) => quotePosixShell(token)).join(" ");
}

/** The inside of an AppleScript string; the caller writes the quotes around it. */
export function quoteAppleScript(text: string): string {
  return text.replaceAll("\\", "\\\\").replaceAll('"', '\\"');
}

/**
 * One argument of a Windows batch file. The command interpreter reads it first and the program behind the batch file
 * once more, so everything but plain characters stands in quotes, quotes are doubled, and a percent sign is followed
 * by an expansion that is always empty: `%NAME%` stays text.
 */
function quoteBatchArgument(text: string): string {
  const escaped = text
    .replace(/(\\*)("|$)/g, (_, slashes: string, quote: string) => slashes + slashes + (quote ? '""' : ""))
    .replaceAll("%", "%%cd:~,%");
  return /^[\w#$*+\-./:?@\\]+$/.test(text) && !text.endsWith("\\") ? text : `"${escaped}"`;
}

/** What follows `cmd.exe` to run a `.cmd` or `.bat` file. Line breaks can't be passed to one: that is an error. */
export function batchCommandLine(script: string, args: readonly string[]): string[] {
  if (/["%]/.test(script)) throw new Error(`This path can't be started on Windows: ${script}`);
  if (args.some((arg) => /[\r\n\0]/.test(arg))) throw new Error(`${script} takes no argument with a line break.`);
  return interpreted([`"${script}"`, ...args.map(quoteBatchArgument)]);
}

/** What follows `cmd.exe` to open a program in a new window. The empty text is the window's title. */
export function newWindowCommandLine(program: string, args: readonly string[]): string[] {
  return interpreted(["start", '""', ...[program, ...args].map(quoteBatchArgument)]);
}

const interpreted = (words: string[]) => ["/d", "/e:on", "/v:off", "/s", "/c", `"${words.join(" ")}"`];
