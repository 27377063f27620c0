import type { ComposerOptions, HarnessId } from "./harness.ts";
import type { SubthreadPolicy } from "./orchestration.ts";

export type PermissionMode = "prompt_on_risk" | "always_ask" | "auto_allow";
export type RiskLevel = "low" | "medium" | "high";
export type Theme = "midnight" | "graphite" | "dawn" | "linen" | "orange-cat";
export type BrowserMode = "in_app" | "default_browser";
export type TerminalSwitchBehavior = "start_stop" | "start_only" | "manual";

/** Per harness, the program to run instead of its default one; an empty text means no override. */
export type HarnessSettings = Record<HarnessId, { binaryOverride?: string }>;

/** A paired browser as it is stored: never the token itself. Times are ISO texts. */
export interface HttpSessionRecord {
  tokenHash: string;
  tokenHint: string;
  createdAt: string;
  lastSeenAt: string;
  expiresAt: string;
  ipAddress?: string;
  userAgent?: string;
}

export interface HttpApiSettings {
  enabled: boolean;
  host: string;
  port: number;
  /** Kept in the secret store, filled into every record that the store hands out. */
  token: string;
  /** Written by the HTTP service alone. */
  sessionTokens: HttpSessionRecord[];
}

export interface AppSettings {
  permissionMode: PermissionMode;
  theme: Theme;
  browserMode: BrowserMode;
  defaultHarnessId: HarnessId;
  harnessSettings: HarnessSettings;
  /** Mirror of the harnesses' `binaryOverride`, kept for older readers. */
  binaryOverrides: Partial<Record<HarnessId, string>>;
  envVars: Record<string, string>;
  codexDefaults: ComposerOptions;
  defaultProjectDirectory: string;
  autoRenameThreadTitles: boolean;
  showThreadSummaries: boolean;
  useTurtleSpinners: boolean;
  condenseActivityTimeline: boolean;
  preferredSystemTerminalId: string;
  projectTerminalSwitchBehaviorDefault: TerminalSwitchBehavior;
  subthreadPolicyDefault: SubthreadPolicy;
  httpApi: HttpApiSettings;
}

/** What a settings write may carry: nested records are merged field by field, `envVars` replaces the stored map. */
export type AppSettingsUpdate = Partial<Omit<AppSettings, "httpApi" | "harnessSettings">> & {
  httpApi?: Partial<HttpApiSettings>;
  harnessSettings?: Partial<HarnessSettings>;
};

export interface HttpSessionSummary {
  tokenHash: string;
  tokenHint: string;
  ipAddress?: string;
  userAgent?: string;
  createdAt: string;
  lastSeenAt: string;
  expiresAt: string;
}

export interface HttpPairingStatus {
  available: boolean;
  code: string | null;
  expiresAt: string | null;
  activeSessions: HttpSessionSummary[];
}

export interface PermissionRequest {
  command: string;
  cwd: string;
  threadId?: string;
  /** The user approves this very command for the thread. */
  approve?: boolean;
}

export interface PermissionEvaluation {
  command: string;
  cwd: string;
  riskLevel: RiskLevel;
  requiresPrompt: boolean;
  reason: string[];
  approved: boolean;
}

/** What the HTTP service last did; `urls` are the addresses at which it can be reached. */
export interface HttpApiServerStatus {
  enabled: boolean;
  host: string;
  port: number;
  listening: boolean;
  urls: string[];
  tokenConfigured: boolean;
}
