import { existsSync } from "node:fs";
import { readFile, stat } from "node:fs/promises";
import { isAbsolute, join, relative } from "node:path";
import type { FileChangeEntry } from "../../shared/records/index.ts";
import { cutText } from "../../shared/text.ts";
import { runGit } from "../project/git/run.ts";
import { errorMessage } from "./errors.ts";

export interface FileChange {
  path: string;
  kind: string;
}

type DiffResult = Omit<FileChangeEntry, "path" | "kind">;

const CHARACTERS = 12_000;
const SNAPSHOT_LINES = 180;
const CACHED_DIFFS = 500;
const AT_ONCE = 4;
/** Nobody reads more of a diff, nor how many lines it has beyond. */
const ENOUGH_CHARACTERS = 10_000_000;

/** Finds the diffs of files that an agent changed, and keeps them while a file stays as it is. */
export class FileDiffs {
  readonly #git: typeof runGit;
  /** Folders that lie in a repository. Others may get one any time. */
  readonly #insideGit = new Set<string>();
  readonly #diffs = new Map<string, DiffResult>();

  constructor(git = runGit) {
    this.#git = git;
  }

  /** The changes in their order, each with its diff or the reason why there is none. Never fails. */
  async enrich(folder: string, changes: FileChange[]): Promise<FileChangeEntry[]> {
    if (changes.length === 0) return changes;
    const insideGit = await this.#isGitRepo(folder);
    const entries: FileChangeEntry[] = [...changes];
    const left = changes.entries();
    const work = async () => {
      for (const [position, change] of left) {
        const result = await this.#diffOf(folder, change, insideGit).catch((error) => ({
          diffError: errorMessage(error),
        }));
        entries[position] = { ...change, ...result };
      }
    };
    await Promise.all(Array.from({ length: Math.min(AT_ONCE, changes.length) }, work));
    return entries;
  }

  async #isGitRepo(folder: string): Promise<boolean> {
    if (this.#insideGit.has(folder)) return true;
    const { stdout } = await this.#git(folder, ["rev-parse", "--is-inside-work-tree"], { read: true });
    if (stdout !== "true") return false;
    this.#insideGit.add(folder);
    return true;
  }

  async #diffOf(folder: string, change: FileChange, insideGit: boolean): Promise<DiffResult> {
    const reported = change.path.replaceAll("\\", "/");
    const path = isAbsolute(reported) ? reported : join(folder, reported);
    const target = isAbsolute(reported) ? relative(folder, reported) : reported;
    const changedAt = await stat(path).then(
      ({ mtimeMs }) => Math.trunc(mtimeMs),
      () => undefined,
    );
    const key = `${insideGit ? "git" : "fs"}:${change.kind}:${path}:${changedAt}`;
    const cached = changedAt === undefined ? undefined : this.#diffs.get(key);
    if (cached) return cached;

    const result = (insideGit && (await this.#gitDiff(folder, target, change.kind))) ||
      (change.kind === "add" && existsSync(path) && (await snapshotDiff(path, reported))) || {
        diffError: insideGit ? "No git diff output for this change." : "Project is not a git repository.",
      };
    // A deleted file has no time by which a second deletion could be told from the first.
    if (changedAt !== undefined) this.#remember(key, result);
    return result;
  }

  async #gitDiff(folder: string, target: string, kind: string): Promise<DiffResult | undefined> {
    const nullDevice = process.platform === "win32" ? "NUL" : "/dev/null";
    const attempts: [NonNullable<DiffResult["diffSource"]>, string[]][] = [
      ["git_diff_worktree", ["--no-ext-diff", "--", target]],
      ["git_diff_cached", ["--cached", "--no-ext-diff", "--", target]],
      ["git_diff_head", ["HEAD", "--no-ext-diff", "--", target]],
    ];
    if (kind === "add") {
      attempts.push(["git_diff_no_index", ["--no-index", "--no-ext-diff", "--", nullDevice, target]]);
    }
    for (const [source, args] of attempts) {
      // Differences make git exit with 1 here and there: only the output counts.
      const { stdout } = await this.#git(folder, ["-c", "core.quotePath=off", "diff", ...args], {
        read: true,
        literalPaths: true,
        enoughOutput: ENOUGH_CHARACTERS,
      });
      if (stdout) return describeDiff(stdout, source);
    }
    return undefined;
  }

  #remember(key: string, result: DiffResult): void {
    this.#diffs.set(key, result);
    if (this.#diffs.size > CACHED_DIFFS) this.#diffs.delete(this.#diffs.keys().next().value!);
  }
}

/** A new file as a diff, for folders without git. */
async function snapshotDiff(path: string, shownPath: string): Promise<DiffResult> {
  try {
    const lines = (await readFile(path, "utf8")).split("\n").slice(0, SNAPSHOT_LINES);
    const header = `--- /dev/null\n+++ b/${shownPath}\n@@ -0,0 +1,${lines.length} @@\n`;
    return describeDiff(header + lines.map((line) => `+${line}`).join("\n"), "file_snapshot");
  } catch (error) {
    return { diffError: `Snapshot read failed: ${errorMessage(error)}` };
  }
}

function describeDiff(diff: string, diffSource: DiffResult["diffSource"]): DiffResult {
  return {
    diff: cutText(diff, CHARACTERS),
    diffSource,
    diffStats: diffStatsFromText(diff),
    diffTruncated: diff.length > CHARACTERS,
  };
}

export function diffStatsFromText(diff: string): { added: number; removed: number } {
  const lines = diff.split("\n").filter((line) => !line.startsWith("+++") && !line.startsWith("---"));
  return {
    added: lines.filter((line) => line.startsWith("+")).length,
    removed: lines.filter((line) => line.startsWith("-")).length,
  };
}
