import type { HarnessId } from "../../shared/records/index.ts";
import { withBundledRipgrepInPath } from "../../utils/programs.ts";
import { type Environment, withRuntimePath } from "../../utils/searchPath.ts";
import type { Repository } from "../store/repository.ts";

export type AgentEnvironment = Record<string, string>;

/** Agents read what commands print: no colours, no cursor movements. */
const plainOutput = { FORCE_COLOR: "0", NO_COLOR: "1", CLICOLOR: "0", TERM: "dumb" };

/**
 * The environment of every agent process that belongs to a thread. The project's own variables win over ours except
 * where an agent relies on a fixed value. Throws "Project not found".
 */
export function buildThreadEnv(
  repository: Pick<Repository, "getProjectSettings">,
  threadId: string,
  projectId: string,
  harnessId: HarnessId,
): AgentEnvironment {
  const { envVars, lastDetectedPreviewUrl } = repository.getProjectSettings(projectId);
  const previewUrl = lastDetectedPreviewUrl?.trim();
  return complete({
    ...process.env,
    ...envVars,
    ...plainOutput,
    TAMSEL_THREAD_ID: threadId,
    TAMSEL_PROVIDER: harnessId,
    TAMSEL_PROJECT_ID: projectId,
    ...(previewUrl && { TAMSEL_PREVIEW_URL: previewUrl }),
  });
}

/** For Codex work that belongs to no thread: it sees the application's variables, not a project's. */
export function buildGlobalEnv(repository: Pick<Repository, "getSettings">): AgentEnvironment {
  const { envVars } = repository.getSettings();
  return complete({ ...process.env, ...envVars, ...plainOutput, TAMSEL_PROVIDER: "codex" });
}

/** Adds the usual program folders, with the shipped ripgrep before all others. */
function complete(env: Environment): AgentEnvironment {
  const entries = Object.entries(withBundledRipgrepInPath(withRuntimePath(env)));
  return Object.fromEntries(entries.filter((entry): entry is [string, string] => typeof entry[1] === "string"));
}
