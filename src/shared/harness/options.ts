// Agent options: what pages offer, and the one normaliser and the two keys that tell whether a runtime still fits.
import type {
  ApprovalPolicy,
  AppSettings,
  CodexThreadOptions,
  CollaborationMode,
  ComposerOptions,
  HarnessId,
  ReasoningEffort,
  SandboxMode,
  WebSearchMode,
} from "../records/index.ts";
import { DEFAULT_CODEX_THREAD_OPTIONS } from "./catalogue.ts";
import { findModelLabel, getHarnessDefaultOptions, harnessIdList, harnessSupportsFastMode } from "./lookups.ts";

export interface OptionChoice<Value extends string = string> {
  value: Value;
  label: string;
  /** A longer text for open menus; `label` where there is none. */
  dropdownLabel?: string;
}

export const reasoningEffortOptions: readonly OptionChoice<ReasoningEffort>[] = [
  { value: "minimal", label: "Minimal" },
  { value: "low", label: "Low" },
  { value: "medium", label: "Medium" },
  { value: "high", label: "High" },
  { value: "xhigh", label: "Max" },
];

export const collaborationModeOptions: readonly OptionChoice<CollaborationMode>[] = [
  { value: "coding", label: "Code" },
  { value: "plan", label: "Plan" },
];

export const sandboxModeOptions: readonly OptionChoice<SandboxMode>[] = [
  { value: "read-only", label: "Read Only" },
  { value: "workspace-write", label: "Read + Write" },
  { value: "danger-full-access", label: "Full Access", dropdownLabel: "Full Access (no sandbox)" },
];

/** The web client names sandbox modes by their plain values. */
export const webSandboxModeOptions: readonly OptionChoice<SandboxMode>[] = sandboxModeOptions.map(({ value }) => ({
  value,
  label: value,
}));

export const approvalPolicyOptions: readonly OptionChoice<ApprovalPolicy>[] = [
  { value: "never", label: "Never" },
  { value: "on-request", label: "On Request" },
  { value: "on-failure", label: "On Failure" },
  { value: "untrusted", label: "Untrusted", dropdownLabel: "Untrusted commands" },
];

export const webSearchModeOptions: readonly OptionChoice<WebSearchMode>[] = [
  { value: "disabled", label: "Disabled" },
  { value: "cached", label: "Cached" },
  { value: "live", label: "Live" },
];

export const fastModeLabels = { on: "Fast", off: "Standard" } as const;

/** Short names that people and older settings use. */
const MODEL_ALIASES = new Map([
  ["auto", "gpt-5.4"],
  ["codex-5.4", "gpt-5.4"],
  ["codex-5.3", "gpt-5.3-codex"],
  ["codex-5.3-spark", "gpt-5.3-codex-spark"],
]);

/** Lays given options over others; an absent or null member leaves what is there. */
export function overlayOptions(base: ComposerOptions, given: ComposerOptions | null | undefined): ComposerOptions {
  const present = Object.entries(given ?? {}).filter(([, value]) => value !== undefined && value !== null);
  return { ...base, ...Object.fromEntries(present) };
}

const oneOf = <Value extends string>(choices: readonly OptionChoice<Value>[], value: unknown, fallback: Value): Value =>
  choices.find((choice) => choice.value === value)?.value ?? fallback;

/** The options a Codex runtime runs with. Invalid values are replaced by the built-in ones without a notice. */
export function normalizeCodexThreadOptions(
  workingDirectory: string,
  options?: ComposerOptions | null,
): CodexThreadOptions {
  const given: ComposerOptions = options ?? {};
  const fallback = DEFAULT_CODEX_THREAD_OPTIONS;
  const model = typeof given.model === "string" ? given.model.trim() : "";
  return {
    model: MODEL_ALIASES.get(model.toLowerCase()) ?? (model || fallback.model),
    collaborationMode: oneOf(collaborationModeOptions, given.collaborationMode, fallback.collaborationMode),
    sandboxMode: oneOf(sandboxModeOptions, given.sandboxMode, fallback.sandboxMode),
    modelReasoningEffort: oneOf(reasoningEffortOptions, given.modelReasoningEffort, fallback.modelReasoningEffort),
    webSearchMode: oneOf(webSearchModeOptions, given.webSearchMode, fallback.webSearchMode),
    networkAccessEnabled:
      typeof given.networkAccessEnabled === "boolean" ? given.networkAccessEnabled : fallback.networkAccessEnabled,
    approvalPolicy: oneOf(approvalPolicyOptions, given.approvalPolicy, fallback.approvalPolicy),
    workingDirectory,
  };
}

/** Two runtimes are interchangeable exactly when their keys are equal. */
export function codexThreadOptionsKey(options: CodexThreadOptions): string {
  return JSON.stringify([
    options.model,
    options.collaborationMode,
    options.sandboxMode,
    options.modelReasoningEffort,
    options.webSearchMode,
    options.networkAccessEnabled,
    options.approvalPolicy,
    options.workingDirectory,
  ]);
}

/** A page's key for "did the options change since the last start": only absent members take a default. */
export function composerOptionsKey(options: ComposerOptions): string {
  const fallback = DEFAULT_CODEX_THREAD_OPTIONS;
  return JSON.stringify({
    model: options.model?.trim() ?? "",
    collaborationMode: options.collaborationMode ?? fallback.collaborationMode,
    sandboxMode: options.sandboxMode ?? fallback.sandboxMode,
    modelReasoningEffort: options.modelReasoningEffort ?? fallback.modelReasoningEffort,
    networkAccessEnabled: options.networkAccessEnabled ?? fallback.networkAccessEnabled,
    webSearchMode: options.webSearchMode ?? fallback.webSearchMode,
    approvalPolicy: options.approvalPolicy ?? fallback.approvalPolicy,
  });
}

/** A harness takes the models it lists, and unknown ones written its way: OpenCode's carry their provider and a slash. */
function modelFitsHarness(harnessId: HarnessId, model: string): boolean {
  if (findModelLabel(harnessId, model) !== undefined) return true;
  if (harnessIdList.some((other) => findModelLabel(other, model) !== undefined)) return false;
  return (harnessId === "opencode") === model.includes("/");
}

/**
 * What a composer for this harness starts with. Settings that nobody changed give the harness's own defaults; changed
 * ones win over them, except for a model that the harness doesn't have.
 */
export function getDefaultComposerOptions(
  settings: Pick<AppSettings, "codexDefaults">,
  harnessId: HarnessId,
): ComposerOptions {
  const own = overlayOptions(DEFAULT_CODEX_THREAD_OPTIONS, getHarnessDefaultOptions(harnessId));
  const stored = settings.codexDefaults ?? {};
  const untouched =
    stored.modelFastMode === undefined &&
    composerOptionsKey(stored) === composerOptionsKey(DEFAULT_CODEX_THREAD_OPTIONS);
  if (untouched) return own;
  const merged = overlayOptions(own, stored);
  if (!merged.model?.trim() || !modelFitsHarness(harnessId, merged.model)) merged.model = own.model;
  if (merged.modelFastMode) merged.modelFastMode = harnessSupportsFastMode(harnessId, merged.model);
  return merged;
}
