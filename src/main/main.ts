// Starts the application: `npm start`, or `node src/main/main.ts` once the pages are built.
import { resolve } from "node:path";
import packageJson from "../../package.json" with { type: "json" };
import { createDesktopHost } from "../host/host.ts";
import { applyRuntimePathToProcessEnv } from "../utils/searchPath.ts";
import { startApplication } from "./application.ts";

const root = resolve(import.meta.dirname, "../..");
const pagesDir = resolve(root, "dist/renderer");
let failed = false;

applyRuntimePathToProcessEnv();
const host = createDesktopHost({
  appName: "Vantorel",
  version: packageJson.version,
  resourcesDir: root,
  pagesDir,
  exit: (code) => process.exit(failed ? 1 : code),
});

try {
  if (await host.start()) await startApplication(host, pagesDir);
  else console.log("Vantorel is running already: its window comes to the front.");
} catch (error) {
  console.error(`App bootstrap failed: ${error instanceof Error ? error.message : error}`);
  failed = true;
  await host.quit();
}
