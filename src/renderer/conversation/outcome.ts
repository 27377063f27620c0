import type { CommandRun } from "../../shared/timeline/commandRuns.ts";
import { mergeFileChanges } from "../../shared/timeline/entries.ts";
import type { TimelineItem } from "../../shared/timeline/items.ts";

const runners = "(?:npm|npx|pnpm|yarn|bun|deno|node|cargo|go|make|mvn|gradle|dotnet|python3?|uv|poetry|bundle|rake)w?";
const checks = "(?:tests?|vitest|jest|pytest|unittest|rspec|tsc|typecheck|eslint|lint|check|clippy)";
const check = new RegExp(`(?:^|&&|;)\\s*(?:(?:\\./)?${runners}\\s[^&;|"']*\\b${checks}\\b|${checks}\\s)`);

/** Tests and the like: only of these does it say something that they went well. */
export const isCheck = ({ command }: Pick<CommandRun, "command">): boolean => check.test(`${command.slice(0, 500)} `);

/** What came of some work, as items of their own: how its last check went, and each changed file once. */
export function outcomeOf(items: readonly TimelineItem[]): TimelineItem[] {
  const outcome: TimelineItem[] = [];
  const lastCheck = items.findLast((item) => item.kind === "command-group" && item.runs.some(isCheck));
  if (lastCheck?.kind === "command-group") outcome.push({ ...lastCheck, runs: [lastCheck.runs.findLast(isCheck)!] });
  const edits = items.filter((item) => item.kind === "file-group");
  const entries = edits.flatMap((item) => item.entries);
  if (edits[0]) outcome.push({ ...edits[0], entries, ...mergeFileChanges(entries) });
  return outcome;
}
