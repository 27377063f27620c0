import type { CommandRunner } from "../../utils/run.ts";
import type { CodexClient } from "../agent/codex/types.ts";
import type { Repository } from "../store/repository.ts";

/** Runs one task on a Codex process of its own, which ends with it, or after the given time. */
export type WithCodex = <Result>(task: (client: CodexClient) => Promise<Result>, timeoutMs: number) => Promise<Result>;

/** What everything around `InstallerManager` works with. */
export interface SetupContext {
  repository: Pick<Repository, "getSettings" | "saveInstallCheck">;
  runner: CommandRunner;
  withCodex: WithCodex;
}

/** A program that is asked a small question and hangs is ended and counts as missing. */
export const PROBE_MS = 15_000;

/** Codex may ask its maker before it answers. */
export const ANSWER_MS = 60_000;
