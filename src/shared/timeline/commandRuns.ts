import { beginsWith, COMMAND_HEADS, normalizeCommand, unwrapShellCommand, writesToFile } from "../commands.ts";
import { parseJson } from "../loose.ts";
import { cleanConversationText } from "../terminalText.ts";
import { type ActivityEntry, commandFromActivityTitle, type EditStatus, normalizeEditStatus } from "./entries.ts";

/** One command of the agent, put together from all that was reported of it. */
export interface CommandRun {
  id: string;
  command: string;
  status: EditStatus;
  outputPreview?: string;
  outputTail?: string;
  exitCode?: number;
  /** How many entries it was made from. */
  updates: number;
}

/** The runs in the order in which they began. Entries without an item id stand for themselves. */
export function mergeCommandRuns(entries: readonly ActivityEntry[]): CommandRun[] {
  const runs = new Map<string, CommandRun>();
  for (const [position, entry] of entries.entries()) {
    const command = entry.command ?? commandFromActivityTitle(entry.title) ?? "(command)";
    const id = entry.itemId ?? `${command}-${position}`;
    const earlier = runs.get(id);
    runs.set(id, {
      ...earlier,
      id,
      command: unwrapShellCommand(command),
      status: normalizeEditStatus(entry.status),
      ...(entry.outputPreview ? { outputPreview: entry.outputPreview } : {}),
      ...(entry.outputTail ? { outputTail: entry.outputTail } : {}),
      ...(entry.exitCode === undefined ? {} : { exitCode: entry.exitCode }),
      updates: (earlier?.updates ?? 0) + 1,
    });
  }
  return [...runs.values()];
}

/** Whether a switch stands anywhere in a normalised command as the end of a word. */
export function hasFlag(command: string, flag: string): boolean {
  for (let at = command.indexOf(flag); at >= 0; at = command.indexOf(flag, at + 1)) {
    const next = command[at + flag.length];
    if (next === undefined || /\s/.test(next)) return true;
  }
  return false;
}

const listsFilesRecursively = (command: string): boolean =>
  beginsWith(command, COMMAND_HEADS.powershellListing) && hasFlag(command, "-recurse") && hasFlag(command, "-file");

/** A command in a few words, as the heading of its row. */
export function describeCommandMeaning(command: string): string {
  const normalized = normalizeCommand(command);
  const is = (heads: readonly string[]) => beginsWith(normalized, heads);
  if (!normalized) return "Inspected repository state";
  if (is(COMMAND_HEADS.tests)) return "Ran test suite";
  if (is(COMMAND_HEADS.build)) return "Built the project";
  if (is(COMMAND_HEADS.editing) || writesToFile(normalized)) return "Edited files";
  if (listsFilesRecursively(normalized)) return "Listed files in the project";
  if (is(COMMAND_HEADS.directory)) return "Inspected directory structure";
  if (is(["rg --files", "fd"]) || /^find\s.*-type\s+f/.test(normalized)) return "Listed files in the project";
  if (is(COMMAND_HEADS.search)) return "Searched code for matching text";
  if (is(COMMAND_HEADS.reading)) return "Read file contents";
  if (is(COMMAND_HEADS.gitStatus)) return "Checked git working tree status";
  if (is(COMMAND_HEADS.gitDiff)) return "Inspected code diffs";
  return "Ran a shell command";
}

/** What a read-only command explored, to stand behind "Explored: ". */
export function describeExploration(command: string): string {
  const normalized = normalizeCommand(command);
  const is = (heads: readonly string[]) => beginsWith(normalized, heads);
  if (listsFilesRecursively(normalized)) return "exploring which files exist in the repository";
  if (is(COMMAND_HEADS.directory)) return "exploring the project folder structure and current working directory";
  if (is(COMMAND_HEADS.fileListing)) return "exploring which files exist in the repository";
  if (is(COMMAND_HEADS.search)) return "exploring source text patterns and where code appears";
  if (is(COMMAND_HEADS.reading) && !is(["stat"])) return "exploring file contents";
  if (is([...COMMAND_HEADS.gitStatus, ...COMMAND_HEADS.gitDiff])) return "exploring git state and code changes";
  return "exploring project state with a read-only inspection command";
}

/** What is known of a run's output, line by line. */
export function runOutputLines(run: Pick<CommandRun, "outputTail" | "outputPreview">): string[] {
  return (run.outputTail ?? run.outputPreview ?? "")
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);
}

/** Output for reading: without control sequences, and JSON laid out in lines. */
export function formatCommandOutput(output: string | undefined): string {
  const text = cleanConversationText(output ?? "").trim();
  const framed = (text.startsWith("{") && text.endsWith("}")) || (text.startsWith("[") && text.endsWith("]"));
  const value = framed ? parseJson(text) : undefined;
  return value === undefined ? text : JSON.stringify(value, null, 2);
}
