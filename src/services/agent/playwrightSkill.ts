/*
 * Tells whether a prompt's skills call for full access and whether its options already grant it;
 * `sendInput` lays `FULL_ACCESS` over the options for that one prompt.
 */
import type { ComposerOptions, SkillReference } from "../../shared/records/index.ts";

export const FULL_ACCESS = { sandboxMode: "danger-full-access", networkAccessEnabled: true } as const;

/** The skill that drives a browser of its own, which no sandbox allows. */
export function usesPlaywrightInteractiveSkill(skills: SkillReference[]): boolean {
  return skills.some(
    ({ name, path }) =>
      name.trim().toLowerCase() === "playwright-interactive" ||
      path.replaceAll("\\", "/").toLowerCase().includes("/playwright-interactive/"),
  );
}

export function hasFullAccess(options: ComposerOptions | undefined): boolean {
  // Missing options or an unset network flag count as no full access.
  return options?.sandboxMode === FULL_ACCESS.sandboxMode && options.networkAccessEnabled === true;
}
