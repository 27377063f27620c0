import { join } from "node:path";
import { joinCommandLine, quoteAppleScript, quotePosixShell } from "../../../utils/quote.ts";

/** Stand-ins in the rows below, filled when a terminal is opened. */
const FOLDER = "{folder}";
/** The program to run and its arguments, as arguments of their own. */
const TOKENS = "{tokens}";
/** A POSIX shell line that runs the program and then stays open as the user's login shell. */
const SHELL_LINE = "{shell line}";
const POWERSHELL_LINE = "{powershell line}";

const IN_SHELL = ["sh", "-lc", SHELL_LINE];

/** A terminal program that may be installed. */
export interface TerminalCandidate {
  id: string;
  label: string;
  /** Its possible names or paths; the first one found is started. */
  programs: string[];
  /** What the user sees as its program, when that is not the first name. */
  command?: string;
  /** Once found, the user sees the full path instead. */
  showsPath?: boolean;
  /** Arguments that open it in a folder. */
  open: string[];
  /** What follows them to run a command. A terminal without it can only open folders. */
  run?: string[];
  /** An application of macOS: found, opened and told to run something by the system's own programs. */
  macApp?: { name: string; runStatement: string };
}

const row = (id: string, label: string, program: string, open: string[], run?: string[]): TerminalCandidate => ({
  id,
  label,
  programs: [program],
  open,
  run,
});

function windowsTerminals(env: NodeJS.ProcessEnv): TerminalCandidate[] {
  const programFolders = [
    env.ProgramFiles || "C:\\Program Files",
    env["ProgramFiles(x86)"] || "C:\\Program Files (x86)",
  ];
  return [
    row("windows-terminal", "Windows Terminal", "wt", ["-d", FOLDER], ["cmd.exe", "/k", TOKENS]),
    row("powershell-core", "PowerShell (pwsh)", "pwsh", ["-NoExit"], ["-Command", POWERSHELL_LINE]),
    row("powershell", "Windows PowerShell", "powershell", ["-NoExit"], ["-Command", POWERSHELL_LINE]),
    row("command-prompt", "Command Prompt", "cmd", ["/k"], [TOKENS]),
    {
      id: "git-bash",
      label: "Git Bash",
      programs: programFolders.map((folder) => join(folder, "Git", "git-bash.exe")),
      command: "git-bash.exe",
      showsPath: true,
      open: [`--cd=${FOLDER}`],
      run: ["-c", SHELL_LINE],
    },
  ];
}

const macApp = (id: string, label: string, name: string, runStatement: string): TerminalCandidate => ({
  id,
  label,
  programs: [],
  command: `open -a ${name}`,
  open: [FOLDER],
  macApp: { name, runStatement },
});

const MAC_TERMINALS = [
  macApp("terminal-app", "Terminal.app", "Terminal", "do script"),
  macApp("iterm-app", "iTerm", "iTerm", "create window with default profile command"),
  row("kitty", "Kitty", "kitty", ["--directory", FOLDER], IN_SHELL),
  row("alacritty", "Alacritty", "alacritty", ["--working-directory", FOLDER], ["-e", ...IN_SHELL]),
];

function otherTerminals(env: NodeJS.ProcessEnv): TerminalCandidate[] {
  const configured = env.TERMINAL?.trim() ?? "";
  const inFolder = ["--working-directory", FOLDER];
  return [
    {
      id: "env-terminal",
      label: "Configured Terminal",
      programs: configured.split(/\s+/, 1).filter(Boolean),
      command: configured || "$TERMINAL",
      open: [],
    },
    row("xdg-terminal-exec", "Desktop Default Terminal", "xdg-terminal-exec", [], IN_SHELL),
    row("x-terminal-emulator", "Default Terminal", "x-terminal-emulator", [], ["-e", ...IN_SHELL]),
    row("ptyxis", "Ptyxis", "ptyxis", ["--new-window", ...inFolder], ["--", ...IN_SHELL]),
    row("gnome-terminal", "GNOME Terminal", "gnome-terminal", inFolder, ["--", ...IN_SHELL]),
    { id: "gnome-console", label: "GNOME Console", programs: ["kgx", "gnome-console"], open: inFolder },
    row("konsole", "Konsole", "konsole", ["--workdir", FOLDER], ["-e", ...IN_SHELL]),
    row("xfce4-terminal", "Xfce Terminal", "xfce4-terminal", inFolder),
    row("tilix", "Tilix", "tilix", inFolder),
    row("mate-terminal", "MATE Terminal", "mate-terminal", inFolder),
    row("lxterminal", "LXTerminal", "lxterminal", inFolder),
    row("terminator", "Terminator", "terminator", inFolder, ["-x", ...IN_SHELL]),
    row("kitty", "Kitty", "kitty", ["--directory", FOLDER], IN_SHELL),
    row("alacritty", "Alacritty", "alacritty", inFolder, ["-e", ...IN_SHELL]),
    row("wezterm", "WezTerm", "wezterm", ["start", "--cwd", FOLDER], IN_SHELL),
    row("ghostty", "Ghostty", "ghostty", inFolder, ["--", ...IN_SHELL]),
    row("foot", "Foot", "foot", inFolder, IN_SHELL),
    row("xterm", "XTerm", "xterm", [], ["-e", ...IN_SHELL]),
  ];
}

/** The terminal programs known on an operating system, in the order in which they are offered and tried. */
export function terminalCandidates(
  platform: NodeJS.Platform = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): TerminalCandidate[] {
  if (platform === "win32") return windowsTerminals(env);
  return platform === "darwin" ? MAC_TERMINALS : otherTerminals(env);
}

export interface TerminalLaunch {
  /** Only when it isn't the terminal itself that is started. */
  program?: string;
  args: string[];
}

/**
 * How a terminal is started in a folder, running a command when one is given. Nothing when it can't run commands.
 */
export function terminalLaunch(
  { open, run, macApp }: TerminalCandidate,
  folder: string,
  command?: readonly string[],
): TerminalLaunch | undefined {
  if (!command) {
    const args = fill(open, { [FOLDER]: folder });
    return macApp ? { program: "open", args: ["-a", macApp.name, ...args] } : { args };
  }
  const [program = "", ...programArgs] = command;
  const shellLine = `cd ${quotePosixShell(folder)} && ${joinCommandLine(program, programArgs)}; exec "$SHELL" -l`;
  if (macApp) {
    const tell = `tell application "${macApp.name}" to`;
    const statement = `${tell} ${macApp.runStatement} "${quoteAppleScript(shellLine)}"`;
    return { program: "osascript", args: ["-e", statement, "-e", `${tell} activate`] };
  }
  if (!run) return undefined;
  const args = fill([...open, ...run], {
    [FOLDER]: folder,
    [SHELL_LINE]: shellLine,
    [POWERSHELL_LINE]: powershellLine(command),
  });
  return { args: args.flatMap((arg) => (arg === TOKENS ? command : [arg])) };
}

function fill(args: string[], values: Record<string, string>): string[] {
  return args.map((arg) => {
    const name = Object.keys(values).find((key) => arg.endsWith(key));
    return name ? arg.slice(0, -name.length) + values[name] : arg;
  });
}

/** Plain words stay as they are; a quoted program needs the call operator. */
function powershellLine(command: readonly string[]): string {
  const words = command.map((word) => (/^[\w./:\\@=+-]+$/.test(word) ? word : `'${word.replaceAll("'", "''")}'`));
  return (words[0]?.startsWith("'") ? "& " : "") + words.join(" ");
}
