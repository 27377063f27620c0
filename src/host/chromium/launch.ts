import { type ChildProcess, spawn } from "node:child_process";
import { existsSync, mkdirSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { Connection } from "./connection.ts";

export interface LaunchOptions {
  program: string;
  appName: string;
  /** The browser's own data: cookies, storage, caches. */
  profileDir: string;
  width: number;
  height: number;
  background: string;
  headless: boolean;
  /** For tests only: also answers on a port that is named in the profile's DevToolsActivePort. */
  debuggingPort: boolean;
}

/** No display to show windows on: they run, but nobody sees them. */
export function hasNoDisplay(platform = process.platform, env = process.env): boolean {
  return platform === "linux" && !env.DISPLAY && !env.WAYLAND_DISPLAY;
}

/** Ubuntu's packaged Chromium may not touch hidden folders, where application data lives. */
export function profileDirFor(program: string, userDataDir: string, appName: string): string {
  if (!program.startsWith("/snap/")) return join(userDataDir, "browser");
  return join(homedir(), "snap", "chromium", "common", appName.toLowerCase());
}

export function browserArguments(options: LaunchOptions, env = process.env, uid = process.getuid?.()): string[] {
  const blank = `<title>${options.appName}</title><html style="background:${options.background}">`;
  return [
    `--app=data:text/html,${encodeURIComponent(blank)}`,
    `--user-data-dir=${options.profileDir}`,
    `--window-size=${options.width},${options.height}`,
    `--class=${options.appName}`,
    "--remote-debugging-pipe",
    "--no-first-run",
    "--no-default-browser-check",
    "--hide-crash-restore-bubble",
    "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,NetworkTimeServiceQuerying",
    "--disable-background-networking",
    "--disable-component-update",
    // Some components are asked for all the same; where that goes now, nothing answers.
    "--component-updater=url-source=http://127.0.0.1:9",
    "--disable-sync",
    "--disable-extensions",
    "--disable-domain-reliability",
    "--disable-breakpad",
    "--disable-background-timer-throttling",
    "--disable-backgrounding-occluded-windows",
    "--disable-renderer-backgrounding",
    "--disable-popup-blocking",
    "--autoplay-policy=no-user-gesture-required",
    "--password-store=basic",
    ...(options.headless ? ["--headless=new"] : []),
    ...(!options.headless && env.WAYLAND_DISPLAY && !env.DISPLAY ? ["--ozone-platform=wayland"] : []),
    ...(uid === 0 ? ["--no-sandbox", "--test-type"] : []),
    ...(options.debuggingPort ? ["--remote-debugging-port=0"] : []),
  ];
}

/** What has no switch: the system's title bar, and no offers to keep passwords, addresses or cards. */
function writePreferences(profileDir: string): void {
  const file = join(profileDir, "Default", "Preferences");
  if (existsSync(file)) return;
  mkdirSync(join(profileDir, "Default"), { recursive: true, mode: 0o700 });
  const preferences = {
    browser: { custom_chrome_frame: false, enable_spellchecking: false },
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  };
  writeFileSync(file, JSON.stringify(preferences));
}

export interface RunningBrowser {
  process: ChildProcess;
  connection: Connection;
  /** Settles when the process has ended, with the last it had to say. */
  exited: Promise<string>;
}

export function launchBrowser(options: LaunchOptions): RunningBrowser {
  writePreferences(options.profileDir);
  const browser = spawn(options.program, browserArguments(options), {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
    // Ctrl+C in the terminal is for the core, which then closes the browser in order.
    detached: process.platform !== "win32",
  });
  const connection = new Connection(browser.stdio[4] as Readable, browser.stdio[3] as Writable);
  let lastWords = "";
  browser.stderr!.on("data", (text: Buffer) => {
    lastWords = (lastWords + text).slice(-500);
  });
  const exited = new Promise<string>((resolve) => {
    browser.once("exit", () => resolve(lastWords.trim()));
    browser.once("error", (error) => resolve(error.message));
  });
  exited.then(() => connection.close());
  return { process: browser, connection, exited };
}
