/*
 * Starts the services for a test, on a fake host and a temporary store, and returns the ways to
 * look at them. Requests made through the api pass through a fake main window, so handlers get a
 * sender as they would from a real page.
 */
import { resolve } from "node:path";
import { onTestFinished } from "vitest";
import { FakeHost, type FakeWindow } from "../host/fake.ts";
import { createBroadcasts } from "../ipc/broadcasts.ts";
import { temporaryRepository } from "../services/store/testing.ts";
import { createDesktopApi } from "../shared/bridge.ts";
import { startServices } from "./services.ts";

/** The whole core on a real store, with windows that nobody sees. `api` asks it as the main window's page does. */
export function startCore() {
  const root = resolve(import.meta.dirname, "../..");
  const { repository, userData, remove } = temporaryRepository();
  const host = new FakeHost({ resourcesDir: root, userDataDir: userData });
  const broadcasts = createBroadcasts(host);
  const setup = { host, broadcasts, theme: () => "midnight" as const };
  // Created before the services, so it is the first entry in the host's list of windows, ahead of
  // those that a test causes to open.
  const page: FakeWindow = host.createWindow({
    title: "Main",
    width: 1,
    height: 1,
    background: "#000000",
    bridge: true,
  });
  startServices({ host, repository, broadcasts, setup });
  // Quitting comes first: it still writes files and closes the database, which needs the folder
  // that is then removed.
  onTestFinished(async () => {
    await host.quit();
    await remove();
  });
  // Subscriptions do nothing here. What is sent to the window can be read from the page's pushes
  // instead.
  const api = createDesktopApi({
    request: (channel, payload) => page.request(channel, payload),
    subscribe: () => () => {},
  });
  return { api, host, page, repository };
}
