import { CURSOR_FAST_MODEL_EQUIVALENTS } from "../../../shared/harness/catalogue.ts";
import {
  cursorModelSupportsFastMode,
  getDefaultHarnessModel,
  getHarnessModelSuggestions,
} from "../../../shared/harness/lookups.ts";
import type { ComposerOptions, HarnessId, HealthCheckResult, ReasoningEffort } from "../../../shared/records/index.ts";
import { firstAvailable, probe } from "./health.ts";

/** A program and its arguments, never a shell command line. */
export interface AdapterCommand {
  command: string;
  args: string[];
}

interface AdapterRunContext {
  cwd: string;
  /** The program that the settings name instead of the default one. */
  binaryOverride?: string;
  options?: ComposerOptions;
}

/** How to run, check and install one of the agent programs. */
export interface ProviderAdapter {
  provider: HarnessId;
  /** What npm installs globally; empty when the program comes another way. */
  npmPackage: string;
  defaultBinary: string;
  getBinaryName(override?: string): string;
  getInstallCommand(): AdapterCommand;
  /** The command line of a thread's interactive session. */
  getRunCommand(context: AdapterRunContext): AdapterCommand;
  discoverAvailableModels(): Promise<string[]>;
  parseOutputChunk(chunk: string): string;
  healthCheck(override?: string): Promise<HealthCheckResult>;
}

const isWindows = process.platform === "win32";

const CURSOR_BINARY_CANDIDATES = isWindows
  ? ["cursor", "cursor.cmd", "cursor.exe", "cursor-agent", "agent"]
  : ["cursor-agent", "agent", "cursor"];

/** Cursor has no effort option: the effort is part of the model's name. */
const cursorEffortSuffixes: Record<ReasoningEffort, string> = {
  minimal: "-low",
  low: "-low",
  medium: "",
  high: "-high",
  xhigh: "-extra-high",
};
const cursorModelsWithEffort = new Set(["gpt-5.4", "gpt-5.3-codex", "gpt-5.3-codex-spark"]);

export const PROVIDER_ADAPTERS: Readonly<Record<HarnessId, ProviderAdapter>> = {
  codex: createAdapter("codex", "@openai/codex", "codex"),
  opencode: createAdapter("opencode", "opencode-ai", "opencode", ({ options }) => {
    const model = selectedModel("opencode", options);
    return model ? ["--model", model] : [];
  }),
  gemini: createAdapter("gemini", "@google/gemini-cli", "gemini", ({ options }) => [
    "--model",
    selectedModel("gemini", options) ?? getDefaultHarnessModel("gemini") ?? "gemini-2.5-pro",
  ]),
  cursor: {
    ...createAdapter("cursor", "", "cursor-agent"),
    getInstallCommand: () => ({
      command: "sh",
      // Some networks answer with a page of their own: only a script is run.
      args: [
        "-lc",
        'script=$(curl -fsS https://cursor.com/install) && case "$script" in "#!"*) printf %s "$script" | bash ;; *) exit 1 ;; esac',
      ],
    }),
    getRunCommand: ({ binaryOverride, options }) => {
      const invocation = cursorInvocation(binaryOverride);
      const model = selectedModel("cursor", options) ?? getDefaultHarnessModel("cursor") ?? "auto";
      if (model.toLowerCase() === "auto") return invocation;
      return { ...invocation, args: [...invocation.args, "--model", cursorModelName(model, options)] };
    },
    healthCheck: (override) =>
      override
        ? probe(override, isCursorEditor(override) ? ["agent", "--version"] : ["--version"])
        : firstAvailable(CURSOR_BINARY_CANDIDATES),
  },
};

function createAdapter(
  provider: HarnessId,
  npmPackage: string,
  defaultBinary: string,
  buildArgs: (context: AdapterRunContext) => string[] = () => [],
): ProviderAdapter {
  const getBinaryName = (override?: string) => override || defaultBinary;
  return {
    provider,
    npmPackage,
    defaultBinary,
    getBinaryName,
    getInstallCommand: () => ({ command: "npm", args: ["install", "-g", npmPackage] }),
    getRunCommand: (context) => ({ command: getBinaryName(context.binaryOverride), args: buildArgs(context) }),
    discoverAvailableModels: async () => getHarnessModelSuggestions(provider),
    parseOutputChunk: (chunk) => chunk,
    healthCheck: (override) => probe(getBinaryName(override), ["--version"]),
  };
}

/** The thread's model when the harness knows it: a thread may still carry the model of another harness. */
function selectedModel(harnessId: HarnessId, options: ComposerOptions | undefined): string | undefined {
  const model = options?.model?.trim();
  return model && getHarnessModelSuggestions(harnessId).includes(model) ? model : undefined;
}

/** The editor's shell command runs the agent as a sub-command. */
function cursorInvocation(override: string | undefined): AdapterCommand {
  if (override) return { command: override, args: isCursorEditor(override) ? ["agent"] : [] };
  return isWindows ? { command: "cursor", args: ["agent"] } : { command: "cursor-agent", args: [] };
}

function isCursorEditor(program: string): boolean {
  const path = program.trim().replace(/^["']|["']$/g, "");
  const name = path.slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1).toLowerCase();
  return ["cursor", "cursor.cmd", "cursor.exe"].includes(name);
}

function cursorModelName(model: string, options: ComposerOptions | undefined): string {
  const fast = options?.modelFastMode === true && cursorModelSupportsFastMode(model);
  if (cursorModelsWithEffort.has(model)) {
    const suffix = cursorEffortSuffixes[options?.modelReasoningEffort ?? "medium"] ?? "";
    return `${model}${suffix}${fast ? "-fast" : ""}`;
  }
  return (fast && CURSOR_FAST_MODEL_EQUIVALENTS[model]) || model;
}
