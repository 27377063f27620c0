import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { type Browser, chromium, type Page } from "playwright-core";

/** Repeats until it answers something, and fails after a while. */
export async function until<T>(probe: () => T | Promise<T>, what: string, ms = 15_000): Promise<NonNullable<T>> {
  for (const end = performance.now() + ms; performance.now() < end; ) {
    const answer = await probe();
    if (answer) return answer;
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  throw new Error(`Waited in vain: ${what}`);
}

/** Connects to the windows of a host that was started with its debugging port on. */
export async function connectToWindows(userDataDir: string): Promise<Browser> {
  const file = join(userDataDir, "browser", "DevToolsActivePort");
  return until(async () => {
    const port = existsSync(file) && readFileSync(file, "utf8").split("\n")[0];
    // The file may still be that of the browser before.
    return port ? chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => null) : null;
  }, "the debugging port");
}

/** The window whose address or title holds the text; waits for it. */
export async function findWindow(browser: Browser, text: string): Promise<Page> {
  return until(async () => {
    for (const page of browser.contexts().flatMap((context) => context.pages())) {
      if (page.url().includes(text) || (await page.title().catch(() => "")).includes(text)) return page;
    }
  }, `a window with "${text}"`);
}
