// Starts the application: `npm start`, or `node src/main/main.ts` once the pages are built.
import { enableCompileCache } from "node:module";
import { resolve } from "node:path";

// Before the first import of our own: the second start needs a third of the time to read the sources. The start script
// has said so by a variable, which spares reading this one too. Programs started from here keep theirs elsewhere.
enableCompileCache(resolve(import.meta.dirname, "../../node_modules/.cache/compiled"));
delete process.env.NODE_COMPILE_CACHE;
const { start } = await import("./start.ts");
await start();
