// The four agent programs: what each can do, its models and what its guided setup needs. Data only; `lookups.ts` reads it.
import type { ComposerOptions, HarnessDescriptor, HarnessId, HarnessModelGroup } from "../records/index.ts";

/** The built-in agent options; they stand in for every missing or invalid value. */
export const DEFAULT_CODEX_THREAD_OPTIONS = {
  model: "gpt-5.4",
  collaborationMode: "plan",
  sandboxMode: "workspace-write",
  modelReasoningEffort: "medium",
  webSearchMode: "cached",
  networkAccessEnabled: true,
  approvalPolicy: "on-request",
} as const satisfies ComposerOptions;

/** Cursor's models with a faster variant, and that variant. */
export const CURSOR_FAST_MODEL_EQUIVALENTS: Readonly<Record<string, string>> = {
  "gpt-5.4": "gpt-5.4-fast",
  "gpt-5.3-codex": "gpt-5.3-codex-fast",
  "claude-opus-4.6": "claude-opus-4.6-fast",
  "claude-opus-4.6-max": "claude-opus-4.6-max-fast",
  "grok-4": "grok-4-fast",
};

/**
 * Turns the short pairs of the tables below into a model group. The order of the pairs is kept.
 * `defaultModel` has to be one of the group's own values, which the types don't enforce but the
 * catalogue test does. It is a required argument, so a group without a default passes `undefined`
 * in its place.
 */
function group(
  harnessId: HarnessId,
  id: string,
  label: string,
  defaultModel: string | undefined,
  models: [value: string, label: string][],
): HarnessModelGroup {
  // Spreading an empty object leaves the key out altogether, so a group without a default has no
  // `defaultModel` key rather than one that holds undefined. The pair ["auto", "Auto"] becomes {
  // value: "auto", label: "Auto" }.
  return {
    id,
    harnessId,
    label,
    ...(defaultModel === undefined ? {} : { defaultModel }),
    models: models.map(([value, label]) => ({ value, label })),
  };
}

/**
 * The first group has to open with the model of DEFAULT_CODEX_THREAD_OPTIONS as its default,
 * because the descriptor below uses those options unchanged and the test compares the two. A
 * change of the default model therefore touches both places. Each group names its own default,
 * also where it holds a single model.
 */
const codexGroups = [
  group("codex", "flagship", "Flagship", "gpt-5.4", [["gpt-5.4", "GPT-5.4"]]),
  group("codex", "codex", "Codex", "gpt-5.3-codex", [
    ["gpt-5.3-codex", "GPT-5.3 Codex"],
    ["gpt-5.2-codex", "GPT-5.2 Codex"],
  ]),
  group("codex", "spark", "Spark", "gpt-5.3-codex-spark", [["gpt-5.3-codex-spark", "GPT-5.3 Codex Spark"]]),
];

/**
 * Values carry a route before the first slash, and some have a second slash after it, as in
 * `google-vertex/zai-org/glm-5-maas`, so a value can't be taken apart by assuming two pieces.
 * Labels must differ within a harness even when case is ignored, which is why a model offered on
 * both routes is marked: "Gemini 2.5 Pro" and "Gemini 2.5 Pro (Vertex)". A group's id doesn't
 * settle who made its models: `xai` holds Codex models here, and `vertex_oss` mixes several
 * makers. The default of the first group is written again in the descriptor's options.
 */
const opencodeGroups = [
  group("opencode", "openai", "OpenAI", "opencode/gpt-5.4-pro", [
    ["opencode/gpt-5.4-pro", "GPT-5.4 Pro"],
    ["opencode/gpt-5.4", "GPT-5.4"],
    ["opencode/gpt-5.2", "GPT-5.2"],
    ["opencode/gpt-5-nano", "GPT-5 Nano"],
  ]),
  group("opencode", "anthropic", "Anthropic", "opencode/claude-sonnet-4-6", [
    ["opencode/claude-opus-4-6", "Claude Opus 4.6"],
    ["opencode/claude-opus-4-5", "Claude Opus 4.5"],
    ["opencode/claude-sonnet-4-6", "Claude Sonnet 4.6"],
    ["opencode/claude-sonnet-4-5", "Claude Sonnet 4.5"],
    ["opencode/claude-haiku-4-5", "Claude Haiku 4.5"],
  ]),
  group("opencode", "google", "Google", "opencode/gemini-3.1-pro", [
    ["opencode/gemini-3.1-pro", "Gemini 3.1 Pro"],
    ["opencode/gemini-3-pro", "Gemini 3 Pro"],
    ["opencode/gemini-3-flash", "Gemini 3 Flash"],
    ["opencode/gemini-2.5-pro", "Gemini 2.5 Pro"],
    ["opencode/gemini-2.5-flash", "Gemini 2.5 Flash"],
    ["opencode/gemini-2.5-flash-lite", "Gemini 2.5 Flash-Lite"],
    ["google-vertex/gemini-3.1-pro-preview", "Gemini 3.1 Pro Preview"],
    ["google-vertex/gemini-3-pro-preview", "Gemini 3 Pro Preview"],
    ["google-vertex/gemini-3-flash-preview", "Gemini 3 Flash Preview"],
    ["google-vertex/gemini-2.5-pro", "Gemini 2.5 Pro (Vertex)"],
    ["google-vertex/gemini-2.5-pro-preview-06-05", "Gemini 2.5 Pro Preview 06-05"],
    ["google-vertex/gemini-2.5-flash", "Gemini 2.5 Flash (Vertex)"],
    ["google-vertex/gemini-2.5-flash-preview-05-20", "Gemini 2.5 Flash Preview 05-20"],
    ["google-vertex/gemini-2.5-flash-lite-preview-06-17", "Gemini 2.5 Flash-Lite Preview 06-17"],
  ]),
  group("opencode", "xai", "Codex", "opencode/gpt-5.3-codex", [
    ["opencode/gpt-5.3-codex", "GPT-5.3 Codex"],
    ["opencode/gpt-5.3-codex-spark", "GPT-5.3 Codex Spark"],
    ["opencode/gpt-5.2-codex", "GPT-5.2 Codex"],
  ]),
  group("opencode", "deepseek", "DeepSeek", "google-vertex/deepseek-ai/deepseek-v3.1-maas", [
    ["google-vertex/deepseek-ai/deepseek-v3.1-maas", "DeepSeek V3.1 MaaS"],
  ]),
  group("opencode", "glm", "GLM", "opencode/glm-5", [
    ["opencode/glm-5", "GLM-5"],
    ["opencode/glm-4.7", "GLM-4.7"],
    ["opencode/glm-4.6", "GLM-4.6"],
    ["google-vertex/zai-org/glm-5-maas", "GLM-5 MaaS"],
    ["google-vertex/zai-org/glm-4.7-maas", "GLM-4.7 MaaS"],
  ]),
  group("opencode", "kimi", "Kimi", "opencode/kimi-k2.5", [["opencode/kimi-k2.5", "Kimi K2.5"]]),
  group("opencode", "vertex_oss", "Vertex OSS", "google-vertex/openai/gpt-oss-120b-maas", [
    ["google-vertex/openai/gpt-oss-120b-maas", "GPT-OSS 120B MaaS"],
    ["google-vertex/openai/gpt-oss-20b-maas", "GPT-OSS 20B MaaS"],
    ["google-vertex/meta/llama-4-maverick-17b-128e-instruct-maas", "Llama 4 Maverick 17B 128E Instruct MaaS"],
    ["google-vertex/meta/llama-3.3-70b-instruct-maas", "Llama 3.3 70B Instruct MaaS"],
    ["google-vertex/qwen/qwen3-235b-a22b-instruct-2507-maas", "Qwen3 235B A22B Instruct 2507 MaaS"],
  ]),
  group("opencode", "minimax", "MiniMax", "opencode/minimax-m2.5", [
    ["opencode/minimax-m2.5", "MiniMax M2.5"],
    ["opencode/minimax-m2.5-free", "MiniMax M2.5 Free"],
    ["opencode/minimax-m2.1", "MiniMax M2.1"],
    ["opencode/big-pickle", "Big Pickle"],
  ]),
];

/**
 * The default needn't be the first entry: `gemini-2.5-pro` stands third. The same value is written
 * out in the descriptor's `defaultOptions`, and the two have to change together.
 */
const geminiGroups = [
  group("gemini", "google", "Google", "gemini-2.5-pro", [
    ["gemini-3.1-pro-preview", "Gemini 3.1 Pro Preview"],
    ["gemini-3-flash-preview", "Gemini 3 Flash Preview"],
    ["gemini-2.5-pro", "Gemini 2.5 Pro"],
    ["gemini-2.5-flash", "Gemini 2.5 Flash"],
    ["gemini-2.5-flash-lite", "Gemini 2.5 Flash-Lite"],
  ]),
];

/**
 * Only the first group has a default, so `auto` is the one model of this harness that gets marked
 * as such; a default in another group would add a second mark. Versions are written with dots,
 * `claude-opus-4.6`, where OpenCode's values have dashes, so values can't be copied from one table
 * to the other. Faster variants such as `grok-4-fast` aren't listed as choices;
 * CURSOR_FAST_MODEL_EQUIVALENTS leads to them from the plain model, and its keys have to match the
 * values here.
 */
const cursorGroups = [
  group("cursor", "cursor", "Cursor", "auto", [
    ["auto", "Auto"],
    ["composer-1.5", "Composer 1.5"],
    ["composer-1", "Composer 1"],
  ]),
  group("cursor", "openai", "OpenAI", undefined, [
    ["gpt-5.4", "GPT-5.4"],
    ["gpt-5.3-codex", "GPT-5.3 Codex"],
    ["gpt-5.3-codex-spark", "GPT-5.3 Codex Spark"],
    ["gpt-5-mini", "GPT-5 Mini"],
  ]),
  group("cursor", "anthropic", "Anthropic", undefined, [
    ["claude-sonnet-4.6", "Claude Sonnet 4.6"],
    ["claude-opus-4.6", "Claude Opus 4.6"],
    ["claude-opus-4.6-max", "Claude Opus 4.6 Max"],
    ["claude-opus-4.5", "Claude Opus 4.5"],
    ["claude-sonnet-4.5", "Claude Sonnet 4.5"],
    ["claude-haiku-4.5", "Claude Haiku 4.5"],
    ["claude-sonnet-4", "Claude Sonnet 4"],
  ]),
  group("cursor", "google", "Google", undefined, [
    ["gemini-3-flash", "Gemini 3 Flash"],
    ["gemini-3.1-pro", "Gemini 3.1 Pro"],
    ["gemini-3-pro", "Gemini 3 Pro"],
    ["gemini-2.5-flash", "Gemini 2.5 Flash"],
  ]),
  group("cursor", "xai", "xAI", undefined, [
    ["grok-code", "Grok Code"],
    ["grok-4", "Grok 4"],
    ["grok-4.20-beta-latest-non-reasoning", "Grok 4.20 Beta"],
  ]),
  group("cursor", "kimi", "Kimi", undefined, [["kimi-k2.5", "Kimi K2.5"]]),
];

/**
 * Ends at a comma without a blank, so whatever follows has to bring its own: " and ripgrep." for
 * Codex, " ripgrep, and the Gemini CLI." for Gemini. Cursor has a sentence of its own, since its
 * CLI isn't among the things installed.
 */
const SETUP_INTRO = "This guided setup can automatically install missing dependencies for this app: Node.js/npm, Git,";

/**
 * The tests expect the order Codex, OpenCode, Gemini, Cursor. The model groups and SETUP_INTRO are
 * read while this array is built, so they have to stand above it. In each entry
 * `defaultOptions.model` equals the default of the first model group, and `blockingKeys` holds
 * just the harness's own program, which is among `requiredKeys` too. `installTargets` repeats the
 * required keys except for Cursor, where the user installs the CLI. OpenCode spreads the Codex
 * options first and then replaces the model and the collaboration mode; in the other order the
 * Codex values would win.
 */
export const HARNESS_DESCRIPTORS: readonly HarnessDescriptor[] = [
  {
    id: "codex",
    label: "Codex",
    badge: { icon: "openai" },
    capabilities: [
      "streaming",
      "attachments",
      "reasoning_effort",
      "sandbox",
      "web_search",
      "approval_policy",
      "collaboration_mode",
      "thread_compact",
      "thread_fork",
      "review",
      "steer",
      "subthreads",
      "user_input",
    ],
    defaultOptions: DEFAULT_CODEX_THREAD_OPTIONS,
    modelGroups: codexGroups,
    setup: {
      requiredKeys: ["node", "npm", "git", "rg", "codex"],
      blockingKeys: ["codex"],
      installTargets: ["node", "npm", "git", "rg", "codex"],
      description: `${SETUP_INTRO} and ripgrep. Codex app server is bundled with the app.`,
      verifyLabel: "Verify Codex app server",
    },
  },
  {
    id: "opencode",
    label: "OpenCode",
    badge: { icon: "opencode" },
    capabilities: [
      "streaming",
      "attachments",
      "reasoning_effort",
      "sandbox",
      "web_search",
      "approval_policy",
      "collaboration_mode",
    ],
    defaultOptions: { ...DEFAULT_CODEX_THREAD_OPTIONS, model: "opencode/gpt-5.4-pro", collaborationMode: "coding" },
    modelGroups: opencodeGroups,
    setup: {
      requiredKeys: ["node", "npm", "git", "rg", "opencode"],
      blockingKeys: ["opencode"],
      installTargets: ["node", "npm", "git", "rg", "opencode"],
      description: `${SETUP_INTRO} ripgrep, and the OpenCode CLI.`,
      verifyLabel: "Verify OpenCode CLI",
    },
  },
  {
    id: "gemini",
    label: "Gemini",
    badge: { icon: "gemini" },
    capabilities: ["streaming"],
    defaultOptions: { model: "gemini-2.5-pro" },
    modelGroups: geminiGroups,
    setup: {
      requiredKeys: ["node", "npm", "git", "rg", "gemini"],
      blockingKeys: ["gemini"],
      installTargets: ["node", "npm", "git", "rg", "gemini"],
      description: `${SETUP_INTRO} ripgrep, and the Gemini CLI.`,
      verifyLabel: "Verify Gemini CLI",
    },
  },
  {
    id: "cursor",
    label: "Cursor",
    badge: { icon: "cursor" },
    capabilities: ["streaming", "reasoning_effort", "fast_mode"],
    defaultOptions: { model: "auto", modelReasoningEffort: "medium", modelFastMode: false },
    modelGroups: cursorGroups,
    setup: {
      requiredKeys: ["node", "npm", "git", "rg", "cursor"],
      blockingKeys: ["cursor"],
      installTargets: ["node", "npm", "git", "rg"],
      description:
        "This guided setup can automatically install shared dependencies for this app: Node.js/npm, Git, and ripgrep. Install the Cursor CLI separately, then point the binary override at `cursor-agent`, `cursor`, or your `agent` shim if needed.",
      verifyLabel: "Verify Cursor CLI",
    },
  },
];
