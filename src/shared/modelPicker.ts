// The model picker: one row per model name, whichever harnesses offer it, grouped by the model's maker.
import { HARNESS_DESCRIPTORS } from "./harness/catalogue.ts";
import { describeModel, findHarnessDescriptor, modelDisplayName } from "./harness/lookups.ts";
import { resolveModelProvider } from "./harness/providers.ts";
import type { ComposerOptions, HarnessDescriptor, HarnessId, ModelProvider } from "./records/index.ts";

export interface ModelPickerInput {
  composerOptions: Pick<ComposerOptions, "model">;
  currentHarnessId: string;
  /** Only false hides a harness. */
  visibleHarnesses?: Readonly<Record<string, boolean>>;
  /**
   * When false, entries of harnesses other than the current one are disabled, though still listed.
   */
  canSwitchHarnesses: boolean;
  /** Hidden harnesses keep their entries, which can't be chosen. */
  showUnavailableModels?: boolean;
}

/**
 * One model value as one harness offers it. A row can hold several from the same harness if
 * different values share a label.
 */
export interface HarnessModelSupport {
  harnessId: HarnessId;
  harnessLabel: string;
  badge: HarnessDescriptor["badge"];
  model: string;
  provider: ModelProvider;
  selected: boolean;
  /**
   * Set for a hidden harness, the current one included, and for another harness while the thread
   * is locked.
   */
  disabled: boolean;
  tooltip: string;
}

export interface ModelPickerRow {
  id: string;
  displayName: string;
  tooltip: string;
  selected: boolean;
  /** What a click on the row's name chooses. */
  preferredHarness: HarnessModelSupport;
  /** In catalogue order, never empty. */
  harnesses: HarnessModelSupport[];
  provider: ModelProvider;
}

export interface ModelPickerGroup {
  id: string;
  label: string;
  rows: ModelPickerRow[];
}

/**
 * A row while entries are still being added; the remaining fields depend on the full list, so
 * finishRow fills them in.
 */
type OpenRow = Pick<ModelPickerRow, "id" | "displayName" | "tooltip" | "harnesses">;

function collectRows(input: ModelPickerInput): OpenRow[] {
  const current = input.composerOptions.model?.trim() ?? "";
  const lockedTo = findHarnessDescriptor(input.currentHarnessId)?.label ?? input.currentHarnessId;
  const rows = new Map<string, OpenRow>();
  for (const { id: harnessId, label: harnessLabel, badge, modelGroups } of HARNESS_DESCRIPTORS) {
    const visible = input.visibleHarnesses?.[harnessId] !== false;
    if (!visible && !input.showUnavailableModels) continue;
    const isCurrent = harnessId === input.currentHarnessId;
    // With codex current and switching off, a visible gemini is disabled and a visible codex stays
    // open.
    const disabled = !visible || (!isCurrent && !input.canSwitchHarnesses);
    for (const group of modelGroups) {
      for (const { value: model, label: name } of group.models) {
        // Labels that differ only in case share a row, which keeps the spelling met first.
        const key = name.toLowerCase();
        const row = rows.get(key) ?? { id: key, displayName: name, tooltip: describeModel(model), harnesses: [] };
        rows.set(key, row);
        // A model listed in two groups of a harness counts once, with the provider of the earlier
        // group.
        if (row.harnesses.some((entry) => entry.harnessId === harnessId && entry.model === model)) continue;
        const selected = isCurrent && current === model;
        // The order of the checks matters: the model in use says so even if disabled, and a hidden
        // harness is reported as unavailable before any lock is mentioned.
        let tooltip = `Use ${name} with ${harnessLabel}.`;
        if (selected) tooltip = `${harnessLabel} is currently using ${name}.`;
        else if (!visible) tooltip = `${harnessLabel} is not currently available.`;
        else if (disabled) tooltip = `This thread is locked to ${lockedTo}.`;
        const provider = resolveModelProvider(group, model);
        row.harnesses.push({ harnessId, harnessLabel, badge, model, provider, selected, disabled, tooltip });
        // Until now the row described the first model found under this name; the one in use takes
        // precedence.
        if (selected) row.tooltip = describeModel(model);
      }
    }
  }
  return [...rows.values()];
}

function finishRow(row: OpenRow, currentHarnessId: string): ModelPickerRow {
  const { harnesses } = row;
  const selected = harnesses.find((entry) => entry.selected);
  const own = harnesses.find((entry) => entry.harnessId === currentHarnessId);
  // The current harness wins even when disabled, then the first that can be chosen. The last
  // fallback exists because collectRows adds an entry to a new row at once.
  const preferredHarness = own ?? harnesses.find((entry) => !entry.disabled) ?? harnesses[0]!;
  // The model in use decides the group, then the current harness, then the lowest order. With
  // orders 3, 1 and 1 the second entry wins, since a tie keeps the earlier one.
  const provider =
    (selected ?? own)?.provider ??
    harnesses.map((entry) => entry.provider).reduce((lowest, other) => (other.order < lowest.order ? other : lowest));
  return { ...row, selected: selected !== undefined, preferredHarness, provider };
}

/** The whole picker: a group per provider, each with its rows. */
export function buildModelPickerGroups(input: ModelPickerInput): ModelPickerGroup[] {
  const rows = collectRows(input).map((row) => finishRow(row, input.currentHarnessId));
  rows.sort(
    (a, b) =>
      a.provider.order - b.provider.order ||
      a.provider.label.localeCompare(b.provider.label) ||
      a.displayName.localeCompare(b.displayName),
  );
  // A Map keeps insertion order, so groups appear in the order of the sorted rows; sorting has to
  // come first.
  const groups = new Map<string, ModelPickerGroup>();
  for (const row of rows) {
    const { id, label } = row.provider;
    const group = groups.get(id);
    if (group) group.rows.push(row);
    else groups.set(id, { id, label, rows: [row] });
  }
  return [...groups.values()];
}

/** The row of the composer's model; nothing when it has none or the model is in no catalogue. */
export function findSelectedModelRow(input: ModelPickerInput): ModelPickerRow | undefined {
  const model = input.composerOptions.model?.trim();
  if (!model) return undefined;
  const name = modelDisplayName(input.currentHarnessId, model);
  // Searches the finished picker, so visibility applies: a model offered by hidden harnesses alone
  // is found only with showUnavailableModels.
  return buildModelPickerGroups(input)
    .flatMap((group) => group.rows)
    .find((row) => row.displayName === name);
}
