import type { GitCommandResult } from "../../../shared/records/index.ts";
import { gitCommand } from "./command.ts";
import { isInsideRepo } from "./state.ts";

/** Makes the folder a repository, unless it lies in one already. */
export async function init(cwd: string): Promise<GitCommandResult> {
  if (await isInsideRepo(cwd)) return { ok: true, stdout: "Repository already initialized.", stderr: "" };
  return gitCommand(cwd, ["init"]);
}
