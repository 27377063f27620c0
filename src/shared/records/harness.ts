/** The agent programs that a thread can be bound to, in the order in which they are always shown. */
export type HarnessId = "codex" | "opencode" | "gemini" | "cursor";

export type CollaborationMode = "coding" | "plan";
export type SandboxMode = "read-only" | "workspace-write" | "danger-full-access";
export type ReasoningEffort = "minimal" | "low" | "medium" | "high" | "xhigh";
export type WebSearchMode = "disabled" | "cached" | "live";
export type ApprovalPolicy = "never" | "on-request" | "on-failure" | "untrusted";

/** A thread's agent options as a page or a caller gives them. */
export interface ComposerOptions {
  model?: string;
  collaborationMode?: CollaborationMode;
  sandboxMode?: SandboxMode;
  modelReasoningEffort?: ReasoningEffort;
  webSearchMode?: WebSearchMode;
  networkAccessEnabled?: boolean;
  approvalPolicy?: ApprovalPolicy;
  /** Read by the cursor harness only. */
  modelFastMode?: boolean;
}

/** The same after normalisation, each present and valid, bound to a folder. */
export interface CodexThreadOptions {
  model: string;
  collaborationMode: CollaborationMode;
  sandboxMode: SandboxMode;
  modelReasoningEffort: ReasoningEffort;
  webSearchMode: WebSearchMode;
  networkAccessEnabled: boolean;
  approvalPolicy: ApprovalPolicy;
  workingDirectory: string;
}

export type HarnessCapability =
  | "streaming"
  | "attachments"
  | "reasoning_effort"
  | "sandbox"
  | "web_search"
  | "approval_policy"
  | "collaboration_mode"
  | "thread_compact"
  | "thread_fork"
  | "review"
  | "steer"
  | "subthreads"
  | "user_input"
  | "fast_mode";

export type DependencyKey = "node" | "npm" | "git" | "rg" | HarnessId;

export interface HarnessModelEntry {
  value: string;
  label: string;
}

export interface HarnessModelGroup {
  id: string;
  harnessId: HarnessId;
  label: string;
  defaultModel?: string;
  models: HarnessModelEntry[];
}

export interface HarnessSetup {
  requiredKeys: DependencyKey[];
  blockingKeys: DependencyKey[];
  installTargets: DependencyKey[];
  description: string;
  verifyLabel: string;
}

export interface HarnessDescriptor {
  id: HarnessId;
  label: string;
  badge: { icon: string };
  capabilities: HarnessCapability[];
  defaultOptions: ComposerOptions;
  modelGroups: HarnessModelGroup[];
  setup: HarnessSetup;
}

export interface ModelProvider {
  id: string;
  label: string;
  order: number;
}
