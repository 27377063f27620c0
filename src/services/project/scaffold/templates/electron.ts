/*
 * Supplies the starter files of an Electron application in TypeScript, built with electron-vite,
 * as a record from relative path to text. Only the package name varies. The set-up writes each
 * text below the project folder, or below apps/desktop in a monorepo, and the package.json among
 * them is what makes it call npm in a project that is not a monorepo.
 */
import { json, lines, type TemplateFiles } from "./files.ts";

/**
 * Several texts must agree with each other. The main process loads "../preload/index.js" relative
 * to out/main, so the preload build has to keep the ".js" name set in its `entryFileNames`. The
 * window shows the address in ELECTRON_RENDERER_URL if there is one, as under `electron-vite dev`,
 * and the built index.html otherwise. The renderer script looks for the element with the id "app"
 * from index.html. Backticks inside a text are escaped, as they would end the template literal
 * around it.
 */
export const electronFiles = (packageName: string): TemplateFiles => ({
  ".gitignore": lines("node_modules", "dist", "out", "coverage"),
  "package.json": json({
    name: packageName,
    private: true,
    type: "module",
    scripts: { dev: "electron-vite dev", build: "electron-vite build", preview: "electron-vite preview" },
    main: "out/main/index.js",
    dependencies: { electron: "^37.2.0" },
    devDependencies: { "electron-vite": "^3.0.0", typescript: "^5.7.0", vite: "^6.2.0" },
  }),
  "tsconfig.json": json({
    compilerOptions: {
      target: "ES2022",
      module: "ESNext",
      moduleResolution: "Bundler",
      strict: true,
      skipLibCheck: true,
      noEmit: true,
      types: ["node"],
    },
    include: ["electron.vite.config.ts", "src/**/*"],
  }),
  // A sandboxed preload script must be CommonJS, whatever the package's type is.
  "electron.vite.config.ts": `import { resolve } from "node:path";
import { defineConfig, externalizeDepsPlugin } from "electron-vite";

export default defineConfig({
  main: {
    plugins: [externalizeDepsPlugin()],
  },
  preload: {
    plugins: [externalizeDepsPlugin()],
    build: {
      rollupOptions: { output: { format: "cjs", entryFileNames: "[name].js" } },
    },
  },
  renderer: {
    resolve: {
      alias: { "@renderer": resolve("src/renderer/src") },
    },
  },
});
`,
  "src/main/index.ts": `import { join } from "node:path";
import { app, BrowserWindow } from "electron";

function createWindow(): void {
  const window = new BrowserWindow({
    width: 1200,
    height: 800,
    webPreferences: {
      preload: join(import.meta.dirname, "../preload/index.js"),
    },
  });

  if (process.env.ELECTRON_RENDERER_URL) {
    void window.loadURL(process.env.ELECTRON_RENDERER_URL);
  } else {
    void window.loadFile(join(import.meta.dirname, "../renderer/index.html"));
  }
}

void app.whenReady().then(() => {
  createWindow();
  app.on("activate", () => {
    if (BrowserWindow.getAllWindows().length === 0) createWindow();
  });
});

app.on("window-all-closed", () => {
  if (process.platform !== "darwin") app.quit();
});
`,
  "src/preload/index.ts": `import { contextBridge } from "electron";

contextBridge.exposeInMainWorld("app", {
  platform: process.platform,
});
`,
  "src/renderer/index.html": `<!doctype html>
<html lang="en">
  <head>
    <meta charset="UTF-8" />
    <meta name="viewport" content="width=device-width, initial-scale=1.0" />
    <title>Electron App</title>
  </head>
  <body>
    <div id="app"></div>
    <script type="module" src="/src/main.ts"></script>
  </body>
</html>
`,
  "src/renderer/src/main.ts": `import "./styles.css";

const app = document.querySelector<HTMLDivElement>("#app");

if (app) {
  app.innerHTML = \`
    <h1>Electron + Vite + TypeScript</h1>
    <p>Project created successfully.</p>
  \`;
}
`,
  "src/renderer/src/styles.css": `:root {
  color-scheme: light dark;
  font-family: system-ui, sans-serif;
}

body {
  margin: 0;
  padding: 32px;
}

h1 {
  margin: 0 0 12px;
}

p {
  margin: 0;
}
`,
});
