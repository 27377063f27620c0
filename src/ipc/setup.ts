/*
 * Answers the pages' requests to check, install and sign in to the programs behind the agents, and
 * to turn speech into text. Each handler unpacks its request and passes it to the installer, or to
 * the transcription, which gets just the repository. Where the installer needs something from the
 * desktop, it is handed a function: the broadcast for the install log, the opening of a URL, or a
 * terminal window for a command.
 */
import { transcribe } from "../services/setup/transcription.ts";
import type { Handlers, Surroundings } from "./surroundings.ts";

/** The programs and accounts that agents need, and speech as a way to write prompts. */
export function setupHandlers({
  broadcasts,
  host,
  installer,
  repository,
  systemTerminals,
}: Surroundings): Pick<Handlers, "installer" | "audio"> {
  /** Programs that ask questions get a terminal window. */
  const inTerminal = (terminalId?: string) => (program: string, args: string[], folder?: string) =>
    systemTerminals.openCommand(folder ?? process.cwd(), program, args, terminalId);

  return {
    installer: {
      doctor: () => installer.doctor(),
      verify: () => installer.verify(),
      // harnessId wins over provider, and a request that names neither installs codex.
      installCli: ({ harnessId, provider }) => installer.installCli(harnessId ?? provider ?? "codex"),
      installDependencies: (request) => installer.installDependencies(request?.targets, broadcasts.installLog),
      getAvailableModels: ({ opencodeBinaryOverride, geminiBinaryOverride } = {}) =>
        installer.getAvailableModels({ opencodeBinaryOverride, geminiBinaryOverride }),
      getCodexAuthStatus: () => installer.getCodexAuthStatus(),
      loginCodex: () => installer.loginCodex((url) => host.openUrl(url)),
      logoutCodex: () => installer.logoutCodex(),
      getOpenCodeAuthStatus: (request) => installer.getOpenCodeAuthStatus(request?.binaryOverride),
      // terminalId is taken out here because it only chooses the terminal. launchCommand comes
      // after the spread, so no field of the request can replace it.
      loginOpenCode: ({ terminalId, ...request } = {}) =>
        installer.loginOpenCode({ ...request, launchCommand: inTerminal(terminalId) }),
      logoutOpenCode: ({ terminalId, ...request } = {}) =>
        installer.logoutOpenCode({ ...request, launchCommand: inTerminal(terminalId) }),
    },
    audio: { transcribe: (request) => transcribe({ repository }, request) },
  };
}
