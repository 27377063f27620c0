import type { HarnessModelGroup, ModelProvider } from "../records/index.ts";

/** Who makes the models; pickers group by these and sort by `order`. */
export const MODEL_PROVIDERS = {
  openai: { id: "openai", label: "OpenAI", order: 0 },
  anthropic: { id: "anthropic", label: "Anthropic", order: 1 },
  google: { id: "google", label: "Google", order: 2 },
  xai: { id: "xai", label: "xAI", order: 3 },
  deepseek: { id: "deepseek", label: "DeepSeek", order: 4 },
  zai: { id: "zai", label: "Z.ai", order: 5 },
  moonshot: { id: "moonshot", label: "Moonshot", order: 6 },
  meta: { id: "meta", label: "Meta", order: 7 },
  qwen: { id: "qwen", label: "Qwen.AI", order: 8 },
  minimax: { id: "minimax", label: "MiniMax", order: 9 },
  openModels: { id: "open-models", label: "Open Models", order: 10 },
  cursor: { id: "cursor", label: "Cursor", order: 11 },
} as const satisfies Record<string, ModelProvider>;

/** The provider of a model group by the group's id, whatever its harness. */
export const MODEL_GROUP_PROVIDERS: ReadonlyMap<string, ModelProvider> = new Map<string, ModelProvider>([
  ["flagship", MODEL_PROVIDERS.openai],
  ["codex", MODEL_PROVIDERS.openai],
  ["spark", MODEL_PROVIDERS.openai],
  ["openai", MODEL_PROVIDERS.openai],
  ["anthropic", MODEL_PROVIDERS.anthropic],
  ["google", MODEL_PROVIDERS.google],
  ["deepseek", MODEL_PROVIDERS.deepseek],
  ["glm", MODEL_PROVIDERS.zai],
  ["kimi", MODEL_PROVIDERS.moonshot],
  ["vertex_oss", MODEL_PROVIDERS.openModels],
  ["minimax", MODEL_PROVIDERS.minimax],
  ["xai", MODEL_PROVIDERS.openai],
  ["cursor", MODEL_PROVIDERS.cursor],
]);

/** Two groups hold models of several makers, told apart by the value; an unknown group becomes a provider of its own. */
export function resolveModelProvider(group: Pick<HarnessModelGroup, "id" | "label">, value: string): ModelProvider {
  if (group.id === "xai" && value.startsWith("grok-")) return MODEL_PROVIDERS.xai;
  if (group.id === "vertex_oss") {
    if (value.includes("/openai/") || value.includes("/gpt-oss-")) return MODEL_PROVIDERS.openai;
    if (value.includes("/meta/") || value.includes("/llama-")) return MODEL_PROVIDERS.meta;
    if (value.includes("/qwen")) return MODEL_PROVIDERS.qwen;
  }
  return MODEL_GROUP_PROVIDERS.get(group.id) ?? { id: group.id, label: group.label, order: Number.MAX_SAFE_INTEGER };
}
