/*
 * Reads OpenCode's sign-in state and opens its login and logout. The state comes from running
 * `auth list` in the background and parsing its output; login and logout need answers from the
 * user and so go to the `launchCommand` of the request. Logging out reads the state first and
 * opens a terminal only if there is a stored credential to remove.
 */
import type { AuthActionResult, OpenCodeAuthStatus } from "../../shared/records/index.ts";
import { PROVIDER_ADAPTERS } from "../agent/harness/adapters.ts";
import { PROBE_MS, type SetupContext } from "./context.ts";
import { openCodeAuthStatus, parseOpenCodeAuthList } from "./openCodeAuth.ts";

/** OpenCode asks its questions in a terminal window, which this opens. */
export interface OpenCodeAuthRequest {
  /**
   * The directory in which the terminal command is to run; handed on untouched.
   */
  cwd?: string;
  binaryOverride?: string;
  /**
   * May answer at once or with a promise; both are awaited, and a rejection reaches the caller of
   * the login or logout.
   */
  launchCommand(program: string, args: string[], cwd?: string): Promise<unknown> | unknown;
}

/**
 * The adapter decides on the program's name, so requests for models and for accounts start the
 * same one for the same override.
 */
export const openCodeProgram = (override?: string) => PROVIDER_ADAPTERS.opencode.getBinaryName(override);

export async function getOpenCodeAuthStatus(
  { runner }: Pick<SetupContext, "runner">,
  binaryOverride?: string,
): Promise<OpenCodeAuthStatus> {
  const program = openCodeProgram(binaryOverride);
  const { code, stdout, stderr } = await runner.run(program, ["auth", "list"], undefined, PROBE_MS);
  if (code === 0) return parseOpenCodeAuthList(stdout || stderr);
  // A failed listing gives a status without methods, hence not authenticated, with the program's
  // own words as the message.
  return openCodeAuthStatus([], stderr || stdout || "OpenCode auth status is unavailable.");
}

/** Answers once the terminal is open; the sign-in itself happens there. */
export async function loginOpenCode(request: OpenCodeAuthRequest): Promise<AuthActionResult> {
  // `ok` and `launched` say that the command was handed over, not that the user has signed in. The
  // new state shows only in a later status request.
  await request.launchCommand(openCodeProgram(request.binaryOverride), ["auth", "login"], request.cwd);
  return { ok: true, launched: true, message: "Opened OpenCode auth login in your terminal." };
}

export async function logoutOpenCode(
  context: Pick<SetupContext, "runner">,
  { providerLabel, ...request }: OpenCodeAuthRequest & { providerLabel?: string },
): Promise<AuthActionResult> {
  const status = await getOpenCodeAuthStatus(context, request.binaryOverride);
  // Variables of the environment can't be removed by OpenCode's logout, so the user is told to do
  // it. Both answers are `ok` but lack `launched`, as no terminal was opened.
  if (!status.hasStoredCredentials) {
    const message =
      status.environmentMethods.length > 0
        ? "OpenCode is configured via environment variables. Remove those variables to sign out."
        : "No saved OpenCode credentials were found.";
    return { ok: true, message };
  }
  await request.launchCommand(openCodeProgram(request.binaryOverride), ["auth", "logout"], request.cwd);
  // The label goes only into the hint. The logout command doesn't carry it, so the user makes the
  // choice in the terminal.
  const hint = providerLabel ? ` Select ${providerLabel} if prompted.` : "";
  return { ok: true, launched: true, message: `Opened OpenCode auth logout in your terminal.${hint}` };
}
