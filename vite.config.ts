import { resolve } from "node:path";
import react from "@vitejs/plugin-react";
import { defineConfig } from "vite";

const renderer = resolve(import.meta.dirname, "src/renderer");

// One build for every page of the desktop; the host serves dist/renderer as it stands.
export default defineConfig({
  root: renderer,
  base: "./",
  plugins: [react()],
  build: {
    outDir: resolve(import.meta.dirname, "dist/renderer"),
    emptyOutDir: true,
    chunkSizeWarningLimit: 4000,
    // The interface's letters come with the style sheet: the first view needs them.
    assetsInlineLimit: (file) => file.includes("space-grotesk") || undefined,
    rollupOptions: {
      // Our own modules do nothing by being imported, so what an index hands on can come in a later file.
      treeshake: { moduleSideEffects: [{ test: /\/src\/.*\.tsx?$/, sideEffects: false }] },
      input: ["index.html", ...["browser", "git", "pairing"].map((name) => `pages/${name}/index.html`)].map((file) =>
        resolve(renderer, file),
      ),
    },
  },
});
