import { DEFAULT_CODEX_AUTH_STATUS } from "../../shared/defaults.ts";
import type { AuthActionResult, CodexAuthStatus } from "../../shared/records/index.ts";
import { errorMessage } from "../agent/errors.ts";
import { ANSWER_MS, type WithCodex } from "./context.ts";

/** How long the user may take to sign in in the browser. */
const LOGIN_MS = 180_000;

export async function getCodexAuthStatus(withCodex: WithCodex): Promise<CodexAuthStatus> {
  try {
    const status = await withCodex((client) => client.getAccountStatus(true), ANSWER_MS);
    const message = status.authenticated ? "Signed in to Codex." : "Codex account sign-in is required.";
    return { ...status, message };
  } catch (error) {
    return { ...DEFAULT_CODEX_AUTH_STATUS, message: errorMessage(error) };
  }
}

/** Signs in through the browser; `onAuthUrl` opens the address there. Answers when the sign-in is over. */
export function loginCodex(withCodex: WithCodex, onAuthUrl?: (url: string) => unknown): Promise<AuthActionResult> {
  return orFailure(
    withCodex(async (client) => {
      if ((await client.getAccountStatus(true)).authenticated) {
        return { ok: true, alreadyAuthenticated: true, message: "Already signed in to Codex." };
      }
      const { authUrl, loginId } = await client.startChatGptLogin();
      // Waiting begins before the browser opens: a quick sign-in would be missed otherwise.
      const completion = client.waitForLoginCompletion(loginId, LOGIN_MS);
      completion.catch(() => {});
      await onAuthUrl?.(authUrl);
      const { success, error } = await completion;
      if (!success) return { ok: false, message: error || "Codex sign-in did not complete." };
      if (!(await client.getAccountStatus(true)).authenticated) {
        return { ok: false, message: "Codex sign-in callback finished, but account is still unauthenticated." };
      }
      return { ok: true, authUrl, message: "Signed in to Codex." };
    }, LOGIN_MS + ANSWER_MS),
  );
}

export function logoutCodex(withCodex: WithCodex): Promise<AuthActionResult> {
  return orFailure(
    withCodex(async (client) => {
      if (!(await client.getAccountStatus(true)).authenticated) {
        return { ok: true, alreadyLoggedOut: true, message: "Codex is already signed out." };
      }
      await client.logoutAccount();
      const { authenticated } = await client.getAccountStatus();
      return {
        ok: !authenticated,
        message: authenticated ? "Codex sign-out did not complete." : "Signed out of Codex.",
      };
    }, ANSWER_MS),
  );
}

const orFailure = (result: Promise<AuthActionResult>) =>
  result.catch((error): AuthActionResult => ({ ok: false, message: errorMessage(error) }));
