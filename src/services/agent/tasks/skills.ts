/*
 * Lists the skills Codex reports for a folder and switches single ones on or off. Each call goes
 * through `withCodexClient` with the global environment and a one-minute limit. `readSkills` turns
 * the loosely shaped answer into records.
 */
import { asList, asObject, asString } from "../../../shared/loose.ts";
import type { SkillInfo } from "../../../shared/records/index.ts";
import type { Repository } from "../../store/repository.ts";
import { withCodexClient } from "../codex/withClient.ts";
import { buildGlobalEnv } from "../env.ts";

const timeoutMs = 60_000;

/** The skills that Codex knows in a project, or in our own working folder without one. */
export async function listSkills(
  repository: Pick<Repository, "getSettings" | "getProject">,
  projectId?: string,
): Promise<SkillInfo[]> {
  // An unknown project falls back to the working folder just like a missing id.
  const folder = (projectId && repository.getProject(projectId)?.path) || process.cwd();
  const env = buildGlobalEnv(repository);
  return readSkills(
    await withCodexClient(`skills-${Date.now()}`, env, (client) => client.listSkills(folder), { timeoutMs }),
  );
}

/** Codex itself keeps which skills are on. */
export async function setSkillEnabled(
  repository: Pick<Repository, "getSettings">,
  path: string,
  enabled: boolean,
): Promise<true> {
  const env = buildGlobalEnv(repository);
  // Awaited so that a failed write rejects; `true` means the client's call went through.
  await withCodexClient(`skills-write-${Date.now()}`, env, (client) => client.setSkillEnabled(path, enabled), {
    timeoutMs,
  });
  return true;
}

/**
 * Joins the skills of all entries under `data` into one list. Wrong shapes count as empty, a
 * missing description becomes an empty string and a missing `enabled` becomes false.
 */
export function readSkills(answer: unknown): SkillInfo[] {
  return asList(asObject(answer)?.data)
    .flatMap((entry) => asList(asObject(entry)?.skills))
    .flatMap((value) => {
      const skill = asObject(value);
      const name = asString(skill?.name);
      const path = asString(skill?.path);
      const scope = asString(skill?.scope);
      if (!name || !path || !scope) return [];
      return [{ name, path, scope, description: asString(skill?.description) ?? "", enabled: Boolean(skill?.enabled) }];
    });
}
