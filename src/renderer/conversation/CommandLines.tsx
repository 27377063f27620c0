/*
 * Turns groups of command runs into work lines. Commands that did something get a line each, with
 * a badge for how they ended; commands that only looked share one line and one title. Both kinds
 * put the same details in the body, the command and its output inside an excerpt, and both take
 * their time from the entries' timestamps.
 */
import { Search, SquareTerminal } from "lucide-react";
import type { ReactNode } from "react";
import { toOneLine } from "../../shared/text.ts";
import {
  type CommandRun,
  describeCommandMeaning,
  describeExploration,
  formatCommandOutput,
} from "../../shared/timeline/commandRuns.ts";
import type { ActivityEntry } from "../../shared/timeline/entries.ts";
import type { CommandGroupItem, ReadGroupItem } from "../../shared/timeline/items.ts";
import { Badge, ShellCommandTokens, Spinner } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord } from "../state/store.ts";
import { Excerpt } from "./Excerpt.tsx";
import { isCheck } from "./outcome.ts";
import { useSurroundings } from "./surroundings.ts";
import { WorkLine } from "./WorkLine.tsx";

/**
 * From the first entry to the last, so the entries must be in order of time: 10:00:00 to 10:00:04
 * gives 4000. An empty list or an unreadable date makes NaN, which becomes 0.
 */
const timeOf = (entries: ActivityEntry[]): number =>
  Date.parse(entries.at(-1)?.ts ?? "") - Date.parse(entries[0]?.ts ?? "") || 0;

/** Commands that did something, a line each. */
export function CommandLines({ item }: { item: CommandGroupItem }) {
  // Grouped once for all runs. A run without entries of its own gets 0 ms.
  const entries = Map.groupBy(item.entries, (entry) => entry.itemId);
  return item.runs.map((run) => <CommandLine key={run.id} run={run} ms={timeOf(entries.get(run.id) ?? [])} />);
}

function CommandLine({ run, ms }: { run: CommandRun; ms: number }) {
  const { stores } = useApp();
  const { threadId } = useSurroundings();
  const { command, status } = run;
  // A command that never reported its end is at work only while its thread is.
  const isRunning = useRecord(
    stores.threads,
    threadId,
    ({ runStatus }) => status === "in_progress" && runStatus === "running",
  );
  return (
    <WorkLine
      icon={<SquareTerminal />}
      title={
        <>
          {isRunning ? "Running" : "Ran"} <code>{toOneLine(command)}</code>
        </>
      }
      extra={
        <>
          {isRunning && <Spinner />}
          {status === "in_progress" && !isRunning && <Badge>not finished</Badge>}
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

interface CommandDetailsProps {
  run: CommandRun;
  hideCommand?: boolean;
  /** What the command was for. */
  note?: string;
}

function CommandDetails({ run, hideCommand, note }: CommandDetailsProps) {
  const { command, exitCode, updates } = run;
  // The tail wins whenever there is one, even an empty one; the preview stands in only for a
  // missing tail.
  const output = formatCommandOutput(run.outputTail ?? run.outputPreview);
  return (
    <div className="work-command">
      <Excerpt>
        {!hideCommand && (
          <code>
            <ShellCommandTokens command={command} />
          </code>
        )}
        {note && <p>{note}</p>}
        {output ? <pre>{output}</pre> : <p>No output preview yet.</p>}
        <p>
          {updates} update(s){exitCode !== undefined && ` • exit ${exitCode}`}
        </p>
      </Excerpt>
    </div>
  );
}

/** Commands that only looked, all in one line. */
export function ExplorationLine({ item }: { item: ReadGroupItem }) {
  const { runs, entries } = item;
  // A picture, for one, is looked at without a command.
  const commands = runs.filter((run) => run.command !== "(command)");
  // The badge counts all runs, also those that have no command to show details for.
  return (
    <WorkLine
      icon={<Search />}
      title={nameExploration(item)}
      extra={runs.length > 1 && <Badge>{runs.length}</Badge>}
      ms={timeOf(entries)}
    >
      {commands.length > 0 &&
        commands.map((run) => (
          <CommandDetails key={run.id} run={run} note={`Explored: ${describeExploration(run.command)}`} />
        ))}
    </WorkLine>
  );
}

function nameExploration({ label, runs, entries }: ReadGroupItem): ReactNode {
  // Any other label is already a title of its own.
  if (label !== "Exploration") return label;
  const only = runs.length === 1 ? runs[0] : undefined;
  // No single description fits several commands, so the title stays general.
  if (!only) return "Explored the project";
  // Without a command there is nothing to describe, and the last entry's title serves. The group
  // must hold at least one entry.
  if (!entries.some((entry) => entry.command)) return entries.at(-1)!.title;
  return (
    <>
      {describeCommandMeaning(only.command)} <code>{toOneLine(only.command)}</code>
    </>
  );
}
