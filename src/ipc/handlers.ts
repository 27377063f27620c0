/*
 * Joins the handler groups of the application into one flat table from channel name to handler.
 * The groups are written by namespace and operation, and byChannel looks up the channel for each
 * pair in IPC_CHANNELS.
 */
import type { RequestHandler } from "../host/types.ts";
import { IPC_CHANNELS } from "../shared/bridge.ts";
import { gitHandlers } from "./git.ts";
import { projectHandlers } from "./projects.ts";
import { settingsHandlers } from "./settings.ts";
import { setupHandlers } from "./setup.ts";
import type { Handlers, Surroundings } from "./surroundings.ts";
import { threadHandlers } from "./threads.ts";
import { windowHandlers } from "./windows.ts";

/** Every request that pages may make, by channel. */
export function createRequestHandlers(core: Surroundings): Record<string, RequestHandler> {
  return byChannel({
    ...projectHandlers(core),
    ...threadHandlers(core),
    ...gitHandlers(core),
    ...settingsHandlers(core),
    ...setupHandlers(core),
    ...windowHandlers(core),
  });
}

function byChannel(handlers: Handlers): Record<string, RequestHandler> {
  const table = IPC_CHANNELS as Record<string, Record<string, { channel?: string }>>;
  const entries = Object.entries(handlers).flatMap(([namespace, operations]) =>
    Object.entries(operations as Record<string, RequestHandler>).map(([name, handler]) => {
      // The handler at git.getState, for example, is filed under
      // IPC_CHANNELS.git.getState.channel. A handler whose namespace or name has no entry there
      // throws while the table is made.
      return [table[namespace]![name]!.channel, handler];
    }),
  );
  return Object.fromEntries(entries);
}
