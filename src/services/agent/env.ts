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
  const env = withRuntimePath({
    ...process.env,
    ...envVars,
    ...plainOutput,
    TAMSEL_THREAD_ID: threadId,
    TAMSEL_PROVIDER: harnessId,
    TAMSEL_PROJECT_ID: projectId,
    ...(previewUrl && { TAMSEL_PREVIEW_URL: previewUrl }),
  });
  return onlyTexts(withBundledRipgrepInPath(env));
}

/** For Codex work that belongs to no thread: it sees the application's variables, not a project's. */
export function buildGlobalEnv(repository: Pick<Repository, "getSettings">): AgentEnvironment {
  const { envVars } = repository.getSettings();
  return onlyTexts(withRuntimePath({ ...process.env, ...envVars, ...plainOutput, TAMSEL_PROVIDER: "codex" }));
}

/** The same with the shipped ripgrep. */
export function buildSkillsEnv(repository: Pick<Repository, "getSettings">): AgentEnvironment {
  return onlyTexts(withBundledRipgrepInPath(buildGlobalEnv(repository)));
}

function onlyTexts(env: Environment): AgentEnvironment {
  return Object.fromEntries(
    Object.entries(env).filter((entry): entry is [string, string] => typeof entry[1] === "string"),
  );
}
