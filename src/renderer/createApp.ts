import type { DesktopApi } from "../shared/bridge.ts";
import type { App } from "./app.ts";
import { createStores } from "./state/stores.ts";
import type { WindowMode } from "./windowMode.ts";

/** Builds the stores and every controller. They reach each other through the one record, so their order is free. */
export function createApp({ mode, api }: { mode: WindowMode; api: DesktopApi }): App {
  const stores = createStores(mode.settingsTab);
  const app = { mode, api, stores, log, report } as App;

  function log(line: string): void {
    stores.log.set(({ lines }) => ({ lines: [...lines, line] }));
  }

  async function report<Result>(
    prefix: string,
    work: Promise<Result> | (() => Promise<Result>),
  ): Promise<Result | undefined> {
    try {
      return await (typeof work === "function" ? work() : work);
    } catch (error) {
      log(`${prefix}${error}`);
      return undefined;
    }
  }

  return Object.assign(app, {
    // One line per controller: `load: createLoad(app),`
  });
}
