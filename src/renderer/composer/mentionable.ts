import { resolveHarnessId } from "../../shared/harness/lookups.ts";
import type { SkillInfo } from "../../shared/records/index.ts";
import { threadsById } from "../state/lookups.ts";
import type { Stores } from "../state/stores.ts";
import type { Mentionable } from "./prompt.ts";

const NOTHING: never[] = [];
let last: { own: readonly SkillInfo[]; shared: readonly SkillInfo[]; skills: SkillInfo[] } | undefined;

/** The enabled skills of a project and of the application, each path once. The same list as long as nothing changes. */
function offeredSkills(own: readonly SkillInfo[], shared: readonly SkillInfo[]): SkillInfo[] {
  if (last?.own !== own || last.shared !== shared) {
    const byPath = new Map<string, SkillInfo>();
    for (const skill of [...own, ...shared]) {
      if (skill.enabled && skill.path.trim() && !byPath.has(skill.path)) byPath.set(skill.path, skill);
    }
    last = { own, shared, skills: [...byPath.values()] };
  }
  return last.skills;
}

export function mentionableIn({ catalog, drafts, projects, settings }: Stores, threadId: string | null): Mentionable {
  const thread = threadsById(catalog.get().threads).get(threadId ?? "");
  const project = projects.of(thread?.projectId);
  return {
    // Other agents have no skills: they get the words as they stand.
    skills:
      resolveHarnessId(thread) === "codex"
        ? offeredSkills(project.skills ?? NOTHING, settings.get().appSkills)
        : NOTHING,
    files: project.files ?? NOTHING,
    picked: drafts.of(threadId).files,
  };
}
