/*
 * Reads account status and model ids out of loosely typed replies, and holds the wait for a
 * sign-in. `start` opens that wait; the first of a matching `complete`, a `fail` or the timer
 * settles its promise.
 */
import { asList, asObject, asString } from "../../../shared/loose.ts";
import type { Params } from "./connection.ts";
import type { CodexAccountStatus, CodexLoginResult } from "./types.ts";

/**
 * Where no sign-in is required, a missing account still counts as authenticated.
 */
export function readAccountStatus(result: Params): CodexAccountStatus {
  const account = asObject(result.account);
  const requiresOpenaiAuth = result.requiresOpenaiAuth === true;
  const type = account?.type;
  const email = asString(account?.email);
  const planType = asString(account?.planType);
  return {
    authenticated: !requiresOpenaiAuth || account !== undefined,
    requiresOpenaiAuth,
    ...((type === "apiKey" || type === "chatgpt") && { accountType: type }),
    ...(email && { email }),
    ...(planType && { planType }),
  };
}

export function readModelIds(result: Params): string[] {
  const ids = asList(result.data)
    .map(asObject)
    .map((model) => asString(model?.id) ?? asString(model?.model) ?? asString(model?.name))
    .filter((id) => id !== undefined);
  // The Set drops repeated ids and keeps the order of their first appearance.
  return [...new Set(ids)];
}

/** The wait for the browser to finish a sign-in; one at a time. */
export class LoginWait {
  #pending?: { loginId?: string; timer: NodeJS.Timeout; resolve(result: CodexLoginResult): void; fail(e: Error): void };

  start(loginId: string | undefined, timeoutMs: number): Promise<CodexLoginResult> {
    if (this.#pending) return Promise.reject(new Error("Account login is already in progress."));
    return new Promise((resolve, fail) => {
      const timer = setTimeout(
        () => this.fail(new Error("Timed out waiting for Codex account login completion.")),
        timeoutMs,
      );
      this.#pending = { loginId, timer, resolve, fail };
    });
  }

  /**
   * Ids are compared only when both sides have one; a completion without an id settles whatever is
   * pending.
   */
  complete(params: Params): void {
    const loginId = asString(params.loginId);
    if (this.#pending?.loginId && loginId && loginId !== this.#pending.loginId) return;
    const error = asString(params.error);
    this.#take()?.resolve({ success: Boolean(params.success), ...(error && { error }) });
  }

  fail(error: Error): void {
    this.#take()?.fail(error);
  }

  /**
   * Empties the field and stops the timer before the caller settles the promise, so a later
   * completion finds nothing and a new login may start.
   */
  #take() {
    const pending = this.#pending;
    this.#pending = undefined;
    clearTimeout(pending?.timer);
    return pending;
  }
}
