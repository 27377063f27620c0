/*
 * Bundles the functions of this directory behind one object. The constructor builds a single
 * `SetupContext`, and the methods hand it, or the part they need, to the functions that do the
 * work; no result is kept here between calls. Codex requests go through `withCodex`, which starts
 * a process for each task, while the other programs are reached by the command runner or through
 * their adapters.
 */
import type {
  AuthActionResult,
  AvailableModels,
  CodexAuthStatus,
  DependencyKey,
  HarnessId,
  HealthCheckResult,
  InstallResult,
  InstallStatus,
  OpenCodeAuthStatus,
} from "../../shared/records/index.ts";
import { createCommandRunner } from "../../utils/run.ts";
import { withCodexClient } from "../agent/codex/withClient.ts";
import { buildGlobalEnv } from "../agent/env.ts";
import { getCodexAuthStatus, loginCodex, logoutCodex } from "./codexAccount.ts";
import type { SetupContext } from "./context.ts";
import { checkHarnessHealth, runDoctor } from "./doctor.ts";
import { installDependencies, installGuidance } from "./install.ts";
import { type BinaryOverrides, getAvailableModels } from "./models.ts";
import { getOpenCodeAuthStatus, loginOpenCode, logoutOpenCode, type OpenCodeAuthRequest } from "./openCodeAccount.ts";

/** The programs that the workbench needs on the user's machine: whether they are there, getting them, their accounts. */
export class InstallerManager {
  #context: SetupContext;

  /**
   * Only the repository is required. `given` is spread last, so a runner or `withCodex` passed in
   * replaces the default; a key passed with the value undefined would replace it too.
   */
  constructor(given: Pick<SetupContext, "repository"> & Partial<SetupContext>) {
    // A function rather than a value, so each Codex process gets an environment built at its
    // start. It also delays reading `CODEX_LABEL`, a constant declared below the class: reading it
    // while the class is still being defined would throw.
    const env = () => ({ ...buildGlobalEnv(given.repository), TAMSEL_THREAD_ID: CODEX_LABEL });
    this.#context = {
      runner: createCommandRunner(),
      withCodex: (task, timeoutMs) => withCodexClient(CODEX_LABEL, env(), task, { timeoutMs }),
      ...given,
    };
  }

  /** Checks everything afresh. */
  doctor(): Promise<InstallStatus> {
    return runDoctor(this.#context);
  }

  verify(): Promise<InstallStatus> {
    return this.doctor();
  }

  checkHarnessHealth(harnessId: HarnessId): Promise<HealthCheckResult> {
    return checkHarnessHealth(this.#context, harnessId);
  }

  /**
   * Without `targets` the default ones are installed; an empty list means that nothing is wanted.
   */
  installDependencies(targets?: readonly DependencyKey[], onLog?: (line: string) => void): Promise<InstallResult> {
    return installDependencies(this.#context, targets, onLog);
  }

  /**
   * Answers at once with instructions and, unlike `installDependencies`, starts no program.
   */
  installCli(harnessId: HarnessId): InstallResult {
    return installGuidance(harnessId);
  }

  getCodexAuthStatus(): Promise<CodexAuthStatus> {
    return getCodexAuthStatus(this.#context.withCodex);
  }

  /**
   * Hands `onAuthUrl` on to the sign-in, which runs on a Codex process of its own.
   */
  loginCodex(onAuthUrl?: (url: string) => unknown): Promise<AuthActionResult> {
    return loginCodex(this.#context.withCodex, onAuthUrl);
  }

  logoutCodex(): Promise<AuthActionResult> {
    return logoutCodex(this.#context.withCodex);
  }

  getOpenCodeAuthStatus(binaryOverride?: string): Promise<OpenCodeAuthStatus> {
    return getOpenCodeAuthStatus(this.#context, binaryOverride);
  }

  /**
   * Needs no context: the request itself brings the function that opens the terminal. Signing out
   * does need it, because it first runs OpenCode to see what is stored.
   */
  loginOpenCode(request: OpenCodeAuthRequest): Promise<AuthActionResult> {
    return loginOpenCode(request);
  }

  logoutOpenCode(request: OpenCodeAuthRequest & { providerLabel?: string }): Promise<AuthActionResult> {
    return logoutOpenCode(this.#context, request);
  }

  getAvailableModels(overrides?: BinaryOverrides): Promise<AvailableModels> {
    return getAvailableModels(this.#context, overrides);
  }
}

/** Names the short-lived Codex processes of account and model requests. */
const CODEX_LABEL = "installer-auth-check";
