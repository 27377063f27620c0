// How many folders and files a group of read-only commands looked at, read from their command lines and output.
import { beginsWith, COMMAND_HEADS, stripOuterQuotes, unwrapShellCommand } from "../commands.ts";
import { lastPathSegment, pluralize, truncateFromStart } from "../text.ts";
import { type CommandRun, hasFlag, runOutputLines } from "./commandRuns.ts";

interface ExploredTargets {
  directories: number;
  files: number;
  directoryNames: string[];
  fileNames: string[];
}

/** The words of a command line; a quoted run that begins a word is one word. */
export function splitCommandLine(line: string): string[] {
  // The quoted forms are tried first, so "a b" stays whole. A quote inside a word, or one that is
  // never closed, falls to the last form and ends at the next space: it's stays one word.
  return (line.match(/"[^"]*"|'[^']*'|\S+/g) ?? []).map(stripOuterQuotes);
}

/** The words behind the given switches. */
function collectFlagValues(words: readonly string[], flags: readonly string[]): string[] {
  const names = flags.map((flag) => flag.toLowerCase());
  // A value must directly follow its switch. In "-Path -Pattern foo" the word after -Path is
  // itself a switch, so -path yields nothing.
  return words.filter((word, index) => {
    const before = words[index - 1]?.toLowerCase() ?? "";
    return word !== "" && !word.startsWith("-") && before.startsWith("-") && names.includes(before);
  });
}

/**
 * Matches lower-cased text: six mode characters, a date with slashes, then a 12-hour time with am
 * or pm.
 */
const powershellEntry = /^[d-][a-z-]{5}\s+\d{1,2}\/\d{1,2}\/\d{4}\s+\d{1,2}:\d{2}\s+[ap]m\s/;

/** The name in one line of a listing: a bare name, or the last column of a long one. */
export function parseListingEntryName(line: string): string | undefined {
  if (!line || line === "." || line === ".." || line.startsWith("total ")) return undefined;
  const fields = line.split(/\s+/);
  // Must come before the Unix test below, which also accepts a leading "d" or "-" and would look
  // for a ninth column that "-a---- 1/15/2026 10:04 PM 120 package.json" doesn't have.
  if (fields.length >= 5 && powershellEntry.test(line.toLowerCase())) return fields.at(-1);
  // Eight columns precede the name: mode, links, owner, group, size, month, day and time. The rest
  // is joined again, so "my file.txt" survives.
  if (fields.length >= 2 && /^[-dlpscb]/.test(line)) return fields.slice(8).join(" ").trim() || undefined;
  return line;
}

/** Distinct things and the distinct names that can be shown for them. */
class Targets {
  readonly keys = new Set<string>();
  readonly names = new Set<string>();

  /**
   * The kind is part of the key, so one name found in two ways counts twice but is shown once. The
   * fallback counts a run that found nothing as one target without a name.
   */
  add(kind: string, found: readonly string[], fallback = ""): void {
    for (const name of found) {
      this.keys.add(`${kind}:${name}`);
      this.names.add(name);
    }
    if (found.length === 0 && fallback) this.keys.add(`${kind}:${fallback}`);
  }
}

function countExploredTargets(runs: readonly CommandRun[]): ExploredTargets {
  const directories = new Targets();
  const files = new Targets();
  for (const run of runs) countRun(run, directories, files);
  return {
    directories: directories.keys.size,
    files: files.keys.size,
    directoryNames: [...directories.names],
    fileNames: [...files.names],
  };
}

function countRun(run: CommandRun, directories: Targets, files: Targets): void {
  const command = unwrapShellCommand(run.command).trim();
  const normalized = command.toLowerCase();
  const is = (...heads: string[]) => beginsWith(normalized, heads);
  const lines = runOutputLines(run);
  const listed = () => lines.map(parseListingEntryName).filter((name) => name !== undefined);
  // Words stop at the first pipe or "&&": of "cat a.txt b.txt | head -n 5" just the cat part is
  // read.
  const words = () => splitCommandLine(command.split(/\||&&/, 1)[0]!);

  if (is("pwd", "get-location")) {
    // Keyed by run, so two runs count as two directories even when both print the same path.
    directories.keys.add(`pwd:${run.id}`);
    if (lines[0]) directories.names.add(lines[0]);
  } else if (is("ls", ...COMMAND_HEADS.powershellListing)) {
    // A recursive listing of files has no fallback: without output it adds nothing, whereas a
    // plain ls still counts as one directory.
    if (hasFlag(normalized, "-recurse") && hasFlag(normalized, "-file")) files.add("listed", listed());
    else directories.add("ls", listed(), run.id);
  } else if (is(...COMMAND_HEADS.reading)) {
    const read = words().slice(1);
    files.add(
      "read",
      read.filter((word) => word && !word.startsWith("-")),
      run.id,
    );
  } else if (is("select-string", "sls")) {
    countSearch(run.id, words(), lines, files);
  } else {
    const finds = (type: string) => is("find") && new RegExp(`-type\\s+${type}`).test(normalized);
    if (is("tree") || finds("d")) directories.add("dir", listed(), run.id);
    if ((is("rg") && hasFlag(normalized, "--files")) || finds("f")) files.add("listed", listed());
  }
}

function countSearch(runId: string, words: string[], lines: string[], files: Targets): void {
  const values = collectFlagValues(words, ["-path", "-literalpath"]);
  const paths = values.flatMap((value) => value.split(",").map((path) => path.trim()));
  const matches = lines.map((line) => /^(.+?):\d/.exec(line)?.[1]?.trim() ?? "");
  // The run itself counts as one file when it names no path and prints nothing.
  files.add("search", paths.filter(Boolean), values.length === 0 && lines.length === 0 ? runId : "");
  files.add("match", matches.filter(Boolean));
}

/** "Explored src | Read 2 files". */
export function formatExplorationLabel(runs: readonly CommandRun[]): string {
  const { directories, files, directoryNames, fileNames } = countExploredTargets(runs);
  const parts: string[] = [];
  // A count of one may come from a fallback and have no name; the number is shown then, as in
  // "Explored 1 directory".
  if (directories === 1 && directoryNames[0]) parts.push(`Explored ${truncateFromStart(directoryNames[0])}`);
  else if (directories > 0) parts.push(`Explored ${pluralize(directories, "directory", "directories")}`);
  if (files === 1 && fileNames[0]) parts.push(`Read ${lastPathSegment(fileNames[0])}`);
  else if (files > 0) parts.push(`Read ${pluralize(files, "file", "files")}`);
  return parts.join(" | ") || "Exploration";
}
