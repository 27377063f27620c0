/*
 * Turns one host into a set of senders, one for each kind of event. A sender takes its channel
 * name from the subscription in IPC_CHANNELS and pushes the event to the host's windows.
 */
import type { DesktopHost, Json } from "../host/types.ts";
import { IPC_CHANNELS, type Subscription } from "../shared/bridge.ts";

/** What every open window hears. A window that opens later asks for the state itself. */
export type Broadcasts = ReturnType<typeof createBroadcasts>;

export function createBroadcasts(host: Pick<DesktopHost, "windows">) {
  const toAll =
    <Event>({ event: channel }: Subscription<Event>) =>
    (event: Event): void => {
      // The windows are asked for anew with each event, so the senders can be made once, before
      // any window is open.
      for (const window of host.windows()) window.push(channel, event as Json);
    };
  return {
    sessionEvent: toAll(IPC_CHANNELS.sessions.onEvent),
    threadsChanged: toAll(IPC_CHANNELS.threads.onChanged),
    projectTerminalEvent: toAll(IPC_CHANNELS.projectTerminal.onEvent),
    projectSetupEvent: toAll(IPC_CHANNELS.projects.onSetupEvent),
    installLog: toAll(IPC_CHANNELS.installer.onInstallLog),
    settingsChanged: toAll(IPC_CHANNELS.settings.onChanged),
    previewEvent: toAll(IPC_CHANNELS.preview.onEvent),
    codePanelEvent: toAll(IPC_CHANNELS.codePanel.onEvent),
    gitWindowEvent: toAll(IPC_CHANNELS.git.onEvent),
  };
}
