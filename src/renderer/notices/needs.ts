import { coreDependencyKeys } from "../../shared/defaults.ts";
import type { HarnessId } from "../../shared/records/index.ts";
import type { Readiness } from "../state/stores.ts";

// Until the core has looked at the computer, everything counts as ready.

/** A tool that every harness needs is missing, or the harness in use is. */
export function needsSetup({ install }: Readiness, harnessId: HarnessId): boolean {
  if (!install) return false;
  const toolMissing = install.details.some(({ key, ok }) => !ok && coreDependencyKeys.has(key));
  return toolMissing || !install.readyHarnessIds.includes(harnessId);
}

export const needsCodexSignIn = ({ codexAuth }: Readiness, harnessId: HarnessId): boolean =>
  harnessId === "codex" && Boolean(codexAuth?.requiresOpenaiAuth && !codexAuth.authenticated);
