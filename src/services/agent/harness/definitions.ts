import type { HarnessId } from "../../../shared/records/index.ts";
import { PROVIDER_ADAPTERS, type ProviderAdapter } from "./adapters.ts";

/** How threads run a harness: through the Codex app-server, or as an interactive program on a pseudo-terminal. */
interface HarnessDefinition {
  runtimeKind: "codex_app_server" | "pty";
  /** The program ships with the application. */
  bundled?: boolean;
  /** Harnesses on a pseudo-terminal only. */
  adapter?: ProviderAdapter;
}

const HARNESS_DEFINITIONS: Readonly<Record<HarnessId, HarnessDefinition>> = {
  codex: { runtimeKind: "codex_app_server", bundled: true },
  opencode: { runtimeKind: "pty", adapter: PROVIDER_ADAPTERS.opencode },
  gemini: { runtimeKind: "pty", adapter: PROVIDER_ADAPTERS.gemini },
  cursor: { runtimeKind: "pty", adapter: PROVIDER_ADAPTERS.cursor },
};

/** Nothing for a harness that we don't know: pages may ask for any. */
export function getHarnessDefinition(harnessId: HarnessId): HarnessDefinition | undefined {
  return Object.hasOwn(HARNESS_DEFINITIONS, harnessId) ? HARNESS_DEFINITIONS[harnessId] : undefined;
}

export function getPtyHarnessAdapter(harnessId: HarnessId): ProviderAdapter | undefined {
  return getHarnessDefinition(harnessId)?.adapter;
}
