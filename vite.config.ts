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
    rollupOptions: {
      input: ["index.html", ...["browser", "git", "pairing"].map((name) => `pages/${name}/index.html`)].map((file) =>
        resolve(renderer, file),
      ),
    },
  },
});
