import type {
  ComposerOptions,
  HarnessCapability,
  HarnessDescriptor,
  HarnessId,
  HarnessModelEntry,
  Thread,
} from "../records/index.ts";
import { CURSOR_FAST_MODEL_EQUIVALENTS, DEFAULT_CODEX_THREAD_OPTIONS, HARNESS_DESCRIPTORS } from "./catalogue.ts";
import { modelDescriptions } from "./modelDescriptions.ts";

export const harnessIdList: readonly HarnessId[] = HARNESS_DESCRIPTORS.map((descriptor) => descriptor.id);

export const defaultThreadOptionsByHarness = Object.fromEntries(
  HARNESS_DESCRIPTORS.map((descriptor) => [descriptor.id, descriptor.defaultOptions]),
) as Readonly<Record<HarnessId, ComposerOptions>>;

export function isHarnessId(value: unknown): value is HarnessId {
  return harnessIdList.includes(value as HarnessId);
}

/** The harness a thread is bound to; "codex" when there is no thread or it names none. */
export function resolveHarnessId(
  thread: Partial<Pick<Thread, "harnessId" | "provider">> | null | undefined,
): HarnessId {
  return thread?.harnessId ?? thread?.provider ?? "codex";
}

export function findHarnessDescriptor(harnessId: string | null | undefined): HarnessDescriptor | undefined {
  return HARNESS_DESCRIPTORS.find((descriptor) => descriptor.id === harnessId);
}

export function harnessHasCapability(harnessId: string | null | undefined, capability: HarnessCapability): boolean {
  return findHarnessDescriptor(harnessId)?.capabilities.includes(capability) ?? false;
}

/** Position in catalogue order; an unknown harness sorts last. */
export function harnessOrder(harnessId: string): number {
  const position = harnessIdList.indexOf(harnessId as HarnessId);
  return position < 0 ? Number.MAX_SAFE_INTEGER : position;
}

/** The harness's own options, which may name only some of the fields. */
export function getHarnessDefaultOptions(harnessId: string): ComposerOptions {
  return findHarnessDescriptor(harnessId)?.defaultOptions ?? DEFAULT_CODEX_THREAD_OPTIONS;
}

export function getDefaultHarnessModel(harnessId: string): string | undefined {
  return findHarnessDescriptor(harnessId)?.defaultOptions.model;
}

/** A model entry may be a bare value, which is then its own label. */
export const modelEntryValue = (entry: HarnessModelEntry | string): string =>
  typeof entry === "string" ? entry : entry.value;
export const modelEntryLabel = (entry: HarnessModelEntry | string): string =>
  typeof entry === "string" ? entry : entry.label || entry.value;

/** Every model value that the harness's catalogue lists, in catalogue order. */
export function getHarnessModelSuggestions(harnessId: string): string[] {
  return findHarnessDescriptor(harnessId)?.modelGroups.flatMap((group) => group.models.map(modelEntryValue)) ?? [];
}

/** The label under which the harness lists a model; absent when it doesn't. */
export function findModelLabel(harnessId: string, model: string): string | undefined {
  for (const group of findHarnessDescriptor(harnessId)?.modelGroups ?? []) {
    const entry = group.models.find((candidate) => modelEntryValue(candidate) === model);
    if (entry) return modelEntryLabel(entry);
  }
  return undefined;
}

export function modelDisplayName(harnessId: string | undefined, model: string): string {
  return findModelLabel(harnessId ?? "codex", model) ?? model;
}

export function describeModel(model: string): string {
  return Object.hasOwn(modelDescriptions, model) ? modelDescriptions[model]! : model;
}

export function cursorModelSupportsFastMode(model: string | null | undefined): boolean {
  return !!model && Object.hasOwn(CURSOR_FAST_MODEL_EQUIVALENTS, model);
}

export function harnessSupportsFastMode(harnessId: string, model: string | null | undefined): boolean {
  return harnessId === "cursor" && cursorModelSupportsFastMode(model);
}

/** Addresses a model group across harnesses. */
export const modelGroupKey = (harnessId: string, groupId: string): string => `${harnessId}:${groupId}`;

export interface ModelOption {
  id: string;
  harnessId: HarnessId;
  /** The key of the model's group, not one of `MODEL_PROVIDERS`. */
  providerId: string;
  value: string;
  label: string;
  isDefault: boolean;
}

export interface IndexedModelGroup {
  id: string;
  harnessId: HarnessId;
  groupId: string;
  label: string;
  defaultModel?: string;
  models: ModelOption[];
}

/** Harness id → group key → group with ready-made options. */
export function buildModelGroupIndex(
  descriptors: readonly HarnessDescriptor[],
): Map<HarnessId, Map<string, IndexedModelGroup>> {
  const index = new Map<HarnessId, Map<string, IndexedModelGroup>>();
  for (const { id: harnessId, modelGroups } of descriptors) {
    const groups = new Map<string, IndexedModelGroup>();
    for (const { id: groupId, label, defaultModel, models } of modelGroups) {
      const key = modelGroupKey(harnessId, groupId);
      const options = models.map((entry): ModelOption => {
        const value = modelEntryValue(entry);
        const isDefault = value === defaultModel;
        return { id: `${key}:${value}`, harnessId, providerId: key, value, label: modelEntryLabel(entry), isDefault };
      });
      groups.set(key, { id: key, harnessId, groupId, label, defaultModel, models: options });
    }
    index.set(harnessId, groups);
  }
  return index;
}
