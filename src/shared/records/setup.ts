/*
 * Describes, as types with no code that runs, what setup work hands back or takes in: tool checks,
 * an install run, sign-in state, models per harness, an update check and a transcription. A check
 * row is a health result plus its key; such rows fill the install report, which an install result
 * may carry beside its logs.
 */
import type { DependencyKey, HarnessId } from "./harness.ts";

export interface HealthCheckResult {
  ok: boolean;
  version?: string;
  message: string;
}

export interface DependencyCheck extends HealthCheckResult {
  key: DependencyKey;
}

/** The doctor's report: eight rows in a fixed order, and the same as flags. */
export interface InstallStatus {
  nodeOk: boolean;
  npmOk: boolean;
  gitOk: boolean;
  rgOk: boolean;
  codexOk: boolean;
  opencodeOk: boolean;
  geminiOk: boolean;
  cursorOk: boolean;
  readyHarnessIds: HarnessId[];
  details: DependencyCheck[];
}

/**
 * `ok` and `logs` are required on failure too, while `status` may be absent, so test for it before
 * reading a flag.
 */
export interface InstallResult {
  ok: boolean;
  logs: string[];
  status?: InstallStatus;
}

export interface CodexAuthStatus {
  authenticated: boolean;
  requiresOpenaiAuth: boolean;
  accountType?: "apiKey" | "chatgpt";
  email?: string;
  planType?: string;
  message: string;
}

export interface AuthActionResult {
  ok: boolean;
  message: string;
  alreadyAuthenticated?: boolean;
  alreadyLoggedOut?: boolean;
  authUrl?: string;
  launched?: boolean;
}

/**
 * `envVarName` is optional even when `source` is "environment"; the type doesn't tie the two
 * together.
 */
export interface OpenCodeAuthMethod {
  id: string;
  source: "credential" | "environment";
  providerLabel: string;
  authKind?: string;
  envVarName?: string;
  removable: boolean;
  rawLabel: string;
}

export interface OpenCodeAuthStatus {
  authenticated: boolean;
  hasStoredCredentials: boolean;
  methods: OpenCodeAuthMethod[];
  credentialMethods: OpenCodeAuthMethod[];
  environmentMethods: OpenCodeAuthMethod[];
  credentialProviders: string[];
  environmentProviders: string[];
  message: string;
}

/** Per harness a non-empty list of model ids; a harness without models has no entry. */
export type AvailableModels = Partial<Record<HarnessId, string[]>>;

/**
 * `available: true` may come without a `version`, so a reader must cope with an unnamed update.
 */
export interface UpdateCheckResult {
  available: boolean;
  version?: string;
  notes?: string;
}

export interface TranscriptionRequest {
  audioDataUrl: string;
  model?: string;
  language?: string;
  prompt?: string;
  projectId?: string;
}

export interface TranscriptionResult {
  text: string;
  model: string;
  language?: string;
  durationSeconds?: number;
}
