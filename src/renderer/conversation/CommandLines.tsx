import { Search, SquareTerminal } from "lucide-react";
import type { ReactNode } from "react";
import { toOneLine } from "../../shared/text.ts";
import { type CommandRun, describeCommandMeaning, formatCommandOutput } from "../../shared/timeline/commandRuns.ts";
import type { ActivityEntry } from "../../shared/timeline/entries.ts";
import type { CommandGroupItem, ReadGroupItem } from "../../shared/timeline/items.ts";
import { Badge, ShellCommandTokens, Spinner } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord } from "../state/store.ts";
import { useSurroundings } from "./surroundings.ts";
import { WorkLine } from "./WorkLine.tsx";

const runners = "(?:npm|npx|pnpm|yarn|bun|deno|node|cargo|go|make|mvn|gradle|dotnet|python3?|uv|poetry|bundle|rake)w?";
const checks = "(?:tests?|vitest|jest|pytest|unittest|rspec|tsc|typecheck|eslint|lint|check|clippy)";
const check = new RegExp(`(?:^|&&|;)\\s*(?:(?:\\./)?${runners}\\s[^&;|"']*\\b${checks}\\b|${checks}\\s)`);

/** Tests and the like: only of these does it say something that they went well. */
export const isCheck = ({ command }: CommandRun): boolean => check.test(`${command.slice(0, 500)} `);

const timeOf = (entries: ActivityEntry[]): number =>
  Date.parse(entries.at(-1)?.ts ?? "") - Date.parse(entries[0]?.ts ?? "") || 0;

/** Commands that did something, a line each. */
export function CommandLines({ item }: { item: CommandGroupItem }) {
  const entries = Map.groupBy(item.entries, (entry) => entry.itemId);
  return item.runs.map((run) => <CommandLine key={run.id} run={run} ms={timeOf(entries.get(run.id) ?? [])} />);
}

function CommandLine({ run, ms }: { run: CommandRun; ms: number }) {
  const { command, status } = run;
  return (
    <WorkLine
      icon={<SquareTerminal />}
      title={
        <>
          Ran <code>{toOneLine(command)}</code>
        </>
      }
      extra={
        <>
          {status === "in_progress" && <Unfinished />}
          {status === "failed" && <Badge tone="bad">failed</Badge>}
          {status === "completed" && isCheck(run) && <Badge tone="ok">passed</Badge>}
        </>
      }
      ms={ms}
    >
      {/* One line stands in the heading already. */}
      <CommandDetails run={run} hideCommand={!command.includes("\n")} />
    </WorkLine>
  );
}

/** A command that never reported its end is at work only while its thread is. */
function Unfinished() {
  const { stores } = useApp();
  const { threadId } = useSurroundings();
  const isRunning = useRecord(stores.threads, threadId, (thread) => thread.runStatus === "running");
  return isRunning ? <Spinner /> : <Badge>not finished</Badge>;
}

function CommandDetails({ run, hideCommand }: { run: CommandRun; hideCommand?: boolean }) {
  const output = formatCommandOutput(run.outputTail ?? run.outputPreview);
  return (
    <div className="work-command">
      {!hideCommand && (
        <code>
          <ShellCommandTokens command={run.command} />
        </code>
      )}
      {output ? <pre>{output}</pre> : <p>No output.</p>}
      {run.exitCode !== undefined && run.exitCode !== 0 && <p>Ended with exit code {run.exitCode}.</p>}
    </div>
  );
}

/** Commands that only looked, all in one line. */
export function ExplorationLine({ item }: { item: ReadGroupItem }) {
  const { runs, entries } = item;
  // A picture, for one, is looked at without a command.
  const commands = runs.filter((run) => run.command !== "(command)");
  return (
    <WorkLine
      icon={<Search />}
      title={nameExploration(item)}
      extra={runs.length > 1 && <Badge>{runs.length}</Badge>}
      ms={timeOf(entries)}
    >
      {commands.length > 0 && commands.map((run) => <CommandDetails key={run.id} run={run} />)}
    </WorkLine>
  );
}

function nameExploration({ label, runs, entries }: ReadGroupItem): ReactNode {
  if (label !== "Exploration") return label;
  const only = runs.length === 1 ? runs[0] : undefined;
  if (!only) return "Explored the project";
  if (!entries.some((entry) => entry.command)) return entries.at(-1)!.title;
  return (
    <>
      {describeCommandMeaning(only.command)} <code>{toOneLine(only.command)}</code>
    </>
  );
}
