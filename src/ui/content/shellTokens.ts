export type ShellTokenKind = "operator" | "string" | "variable" | "flag" | "path" | "command" | "plain";

const operators: ReadonlySet<string> = new Set([
  ...["|", "||", "&&", ";", ">", ">>", "<", "<<"],
  ...["2>", "2>>", "&>", "1>", "1>>"],
]);

const quoted = ['"', "'", "`"].map((quote) => `${quote}(?:\\\\[^]|[^\\\\${quote}])*${quote}`);
// An unclosed string still ends at its last escaped quote.
const unclosed = ['"', "'", "`"].map((quote) => `${quote}[^]*\\\\${quote}`);
const text = [...quoted, ...unclosed].join("|");
const variable = "\\$\\{[^}]+\\}|\\$[A-Za-z_][A-Za-z0-9_]*|%[A-Za-z_][A-Za-z0-9_]*%";
const flag = "--?[A-Za-z0-9][A-Za-z0-9_-]*";

const token = new RegExp(`\\s+|${text}|${variable}|2>>|2>|1>>|1>|>>|<<|\\|\\||&&|[|;<>]|${flag}|\\S+`, "g");
const whole = (pattern: string) => new RegExp(`^(?:${pattern})$`);
const isString = whole(text);
const isVariable = whole(variable);
const isFlag = whole(flag);

function classifyShellToken(token: string, inCommandPosition: boolean): ShellTokenKind {
  if (!token.trim()) return "plain";
  if (operators.has(token)) return "operator";
  if (isString.test(token)) return "string";
  if (isVariable.test(token)) return "variable";
  if (isFlag.test(token)) return "flag";
  if (/^[.~]|[/\\]/.test(token)) return "path";
  return inCommandPosition ? "command" : "plain";
}

/** Cuts a command line into its tokens, blanks included: joined they give the line back. */
export function readShellTokens(commandLine: string): { text: string; kind: ShellTokenKind }[] {
  // Only the first word that is no operator can be the command: what follows a pipe is left quiet.
  let inCommandPosition = true;
  return (commandLine.match(token) ?? [""]).map((text) => {
    const kind = classifyShellToken(text, inCommandPosition);
    if (text.trim() && kind !== "operator") inCommandPosition = false;
    return { text, kind };
  });
}
