import { HARNESS_DESCRIPTORS } from "../../../shared/harness/catalogue.ts";
import { resolveHarnessId } from "../../../shared/harness/lookups.ts";
import type { HarnessCapability, HarnessDescriptor, HarnessId, Thread } from "../../../shared/records/index.ts";
import { PROVIDER_ADAPTERS, type ProviderAdapter } from "./adapters.ts";

/** How a thread runs its harness: through the Codex app-server, or as an interactive program on a pseudo-terminal. */
export type RuntimeKind = "codex_app_server" | "pty";

export interface HarnessDefinition extends HarnessDescriptor {
  runtimeKind: RuntimeKind;
  /** The program ships with the application. */
  bundled?: boolean;
  /** Harnesses on a pseudo-terminal only. */
  adapter?: ProviderAdapter;
}

/** A harness, or a thread that is bound to one. */
export type HarnessOrThread = HarnessId | Partial<Pick<Thread, "harnessId" | "provider">>;

function define(id: HarnessId): HarnessDefinition {
  const descriptor = HARNESS_DESCRIPTORS.find((entry) => entry.id === id);
  if (!descriptor) throw new Error(`Missing shared harness descriptor for ${id}`);
  return id === "codex"
    ? { ...descriptor, runtimeKind: "codex_app_server", bundled: true }
    : { ...descriptor, runtimeKind: "pty", adapter: PROVIDER_ADAPTERS[id] };
}

export const HARNESS_DEFINITIONS: Readonly<Record<HarnessId, HarnessDefinition>> = {
  codex: define("codex"),
  opencode: define("opencode"),
  gemini: define("gemini"),
  cursor: define("cursor"),
};

/** Nothing for a harness that we don't know, as an old row may name one. */
export function getHarnessDefinition(harness: HarnessOrThread): HarnessDefinition | undefined {
  const id = typeof harness === "string" ? harness : resolveHarnessId(harness);
  return Object.hasOwn(HARNESS_DEFINITIONS, id) ? HARNESS_DEFINITIONS[id] : undefined;
}

export function harnessHasCapability(harness: HarnessOrThread, capability: HarnessCapability): boolean {
  return getHarnessDefinition(harness)?.capabilities.includes(capability) ?? false;
}

export function getPtyHarnessAdapter(harness: HarnessOrThread): ProviderAdapter | undefined {
  return getHarnessDefinition(harness)?.adapter;
}
