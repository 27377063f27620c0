import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { onTestFinished } from "vitest";

// The developer's own git settings (signing, other default branches) stay out of the tests.
const settings = {
  GIT_CONFIG_GLOBAL: join(import.meta.dirname, "gitconfig"),
  GIT_CONFIG_NOSYSTEM: "1",
};
Object.assign(process.env, settings);

/** An empty folder that is gone after the test. */
export function temporaryFolder(): string {
  const folder = realpathSync(mkdtempSync(join(tmpdir(), "vantorel-test-")));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true, maxRetries: 3 }));
  return folder;
}

/** Writes files, with the folders above them. */
export function writeFiles(folder: string, files: Record<string, string | Uint8Array>): void {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), content);
  }
}

/** Runs git, answers its trimmed output and throws when it fails. */
export function git(cwd: string, ...args: string[]): string {
  return execFileSync("git", args, { cwd, encoding: "utf8", stdio: ["ignore", "pipe", "pipe"] }).trim();
}

/** A repository on branch "main" with the given files committed; without files it has no commit. */
export function makeRepository(files: Record<string, string | Uint8Array> = {}): string {
  const folder = temporaryFolder();
  git(folder, "init");
  writeFiles(folder, files);
  if (Object.keys(files).length > 0) commitAll(folder, "Start");
  return folder;
}

export function commitAll(folder: string, message: string): void {
  git(folder, "add", "-A");
  git(folder, "commit", "-m", message);
}

/** Two clones, "mine" and "theirs", of one bare repository on disk. */
export function makeClones(files: Record<string, string | Uint8Array>): { mine: string; theirs: string } {
  const folder = temporaryFolder();
  git(folder, "clone", "--bare", makeRepository(files), "remote.git");
  git(folder, "clone", "remote.git", "mine");
  git(folder, "clone", "remote.git", "theirs");
  return { mine: join(folder, "mine"), theirs: join(folder, "theirs") };
}
