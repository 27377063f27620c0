// The desktop UI over its sample core in a headless browser: as it is built, without the application around it.
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";
import { build } from "vite";
import { findBrowser } from "../../src/host/chromium/find-browser.ts";

const root = join(import.meta.dirname, "../../src/renderer");
const types: Record<string, string> = {
  ".html": "text/html",
  ".js": "text/javascript",
  ".css": "text/css",
  ".svg": "image/svg+xml",
};

export interface SamplePages {
  browser: Browser;
  /** The query of the page's address: `state=many&theme=linen`; `prepare` runs in the page before its scripts. */
  open(query?: string, size?: { width: number; height: number }, prepare?: () => void): Promise<Page>;
  close(): Promise<void>;
}

/**
 * Vite builds once into a temporary folder, and each page that is opened reads from that folder.
 * The caller owns the result: the browser and the folder last until `close` is called.
 */
export async function buildSamplePages(): Promise<SamplePages> {
  const folder = mkdtempSync(join(tmpdir(), "sample-page-"));
  await build({
    root,
    configFile: false,
    logLevel: "error",
    build: {
      outDir: folder,
      emptyOutDir: true,
      chunkSizeWarningLimit: 4000,
      rollupOptions: { input: join(root, "dev.html") },
    },
  });
  const browser = await chromium.launch({ executablePath: findBrowser() });
  return {
    browser,
    async open(query = "", viewport = { width: 1520, height: 980 }, prepare) {
      const page = await browser.newPage({ viewport });
      // This has to come before `goto`, because an init script only runs in documents loaded after
      // it was added.
      if (prepare) await page.addInitScript(prepare);
      // No server listens on localhost: each request is answered from the build folder, so the
      // route must stand before `goto`. Only the pathname picks the file: `/dev.html?state=many`
      // reads `dev.html`, and the query is left for the page's scripts.
      await page.route("**/*", async (route) => {
        const { pathname } = new URL(route.request().url());
        await route.fulfill({ body: readFileSync(join(folder, pathname)), contentType: types[extname(pathname)] });
      });
      await page.goto(`http://localhost/dev.html?${query}`);
      return page;
    },
    async close() {
      // The browser goes first, since its pages read from the folder for as long as they can send
      // requests.
      await browser.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
