// The desktop UI over a core in the page: `node_modules/.bin/vite`, then /dev.html?theme=linen&state=many.
// States: sample, empty, many (200 projects, 5,000 threads), loading (the core never answers).
import type { Theme } from "../shared/records/index.ts";
import { mountApp } from "./shell/mount.tsx";
import { createFakeBridge, memoryStorage } from "./testing/fakeBridge.ts";
import { createSampleCore } from "./testing/sampleCore.ts";
import { emptyWorld, largeWorld, sampleWorld } from "./testing/sampleWorld.ts";

const query = new URLSearchParams(location.search);
const worlds: Record<string, typeof sampleWorld> = { empty: emptyWorld, many: largeWorld };

function createBridge() {
  const state = query.get("state") ?? "sample";
  if (state === "loading") return createFakeBridge();
  const world = (worlds[state] ?? sampleWorld)();
  world.settings.theme = (query.get("theme") as Theme | null) ?? "midnight";
  storage.setItem("vantorel.threadLabels", JSON.stringify(world.threadLabels));
  return createSampleCore(world);
}

const storage = memoryStorage();
const bridge = createBridge();
// For the console and for tests that drive this page.
Object.assign(window, { bridge, app: mountApp(bridge.api, storage) });
