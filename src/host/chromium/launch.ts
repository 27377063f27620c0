import { type ChildProcess, spawn } from "node:child_process";
import { mkdirSync, readFileSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { homedir, hostname } from "node:os";
import { join } from "node:path";
import type { Readable, Writable } from "node:stream";
import { Connection } from "./connection.ts";
import { ownOrigin } from "./pages.ts";

export interface LaunchOptions {
  program: string;
  appName: string;
  /** The browser's own data: cookies, storage, caches. */
  profileDir: string;
  title: string;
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

/**
 * What the first window is told to show: nothing, since nobody answers yet. But the browser prepares for our pages then,
 * and remembers the window's place by this address.
 */
const firstAddress = (title: string) => new URL(encodeURIComponent(title), ownOrigin);

function browserArguments(options: LaunchOptions): string[] {
  const { env } = process;
  return [
    `--app=${firstAddress(options.title)}`,
    `--user-data-dir=${options.profileDir}`,
    `--class=${options.appName}`,
    "--remote-debugging-pipe",
    "--no-first-run",
    "--no-default-browser-check",
    "--hide-crash-restore-bubble",
    "--disable-features=Translate,MediaRouter,OptimizationHints,AutofillServerCommunication,NetworkTimeServiceQuerying",
    // Pages shown inside ours are apart from them, and the browser knows the right process before a page answers.
    "--enable-features=OriginKeyedProcessesByDefault",
    // With the host looking on, every error wants to know where it was made; V8 would read whole scripts again for that.
    "--js-flags=--no-enable-lazy-source-positions",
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
    ...(process.getuid?.() === 0 ? ["--no-sandbox", "--test-type"] : []),
    ...(options.debuggingPort ? ["--remote-debugging-port=0"] : []),
  ];
}

/**
 * What our own pages may do without the browser asking the user, by the names in its preferences. The protocol could
 * grant it too, but then to every site shown inside our pages as well.
 */
const ownPermissions = [
  "loopback_network",
  "local_network",
  "local_network_access",
  "media_stream_mic",
  "notifications",
  "clipboard",
];

interface Preferences {
  browser?: Record<string, unknown> & { app_window_placement?: object; theme?: object };
  profile?: { content_settings?: { exceptions?: Record<string, object> } };
  [name: string]: unknown;
}

/**
 * Sets what has no switch: the system's title bar, a window that is dark from the start where its page is, our pages'
 * permissions, and no offers to keep passwords, addresses or cards. Answers whether the browser remembers where the user
 * left the window of this title.
 */
function preparePreferences({ profileDir, title, background }: LaunchOptions): boolean {
  const file = join(profileDir, "Default", "Preferences");
  let old: Preferences = {};
  try {
    old = JSON.parse(readFileSync(file, "utf8"));
  } catch {
    mkdirSync(join(profileDir, "Default"), { recursive: true, mode: 0o700 });
  }
  const exceptions = { ...old.profile?.content_settings?.exceptions };
  for (const name of ownPermissions) exceptions[name] = { ...exceptions[name], [`${ownOrigin},*`]: { setting: 1 } };
  const preferences = {
    ...old,
    browser: {
      ...old.browser,
      custom_chrome_frame: false,
      enable_spellchecking: false,
      theme: { ...old.browser?.theme, color_scheme2: Number.parseInt(background.slice(1, 3), 16) < 128 ? 2 : 1 },
    },
    credentials_enable_service: false,
    profile: {
      ...old.profile,
      password_manager_enabled: false,
      content_settings: { ...old.profile?.content_settings, exceptions },
    },
    autofill: { ...(old.autofill as object), profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  };
  writeFileSync(file, JSON.stringify(preferences));
  const { hostname, pathname } = firstAddress(title);
  return Object.hasOwn(old.browser?.app_window_placement ?? {}, `${hostname}_${pathname}`);
}

/**
 * The browser marks its profile with the machine's name. If it died and the machine is called otherwise now, it takes
 * the profile for another machine's and asks the user; but the core's own lock says that nobody else is there.
 */
function forgetOtherNames(profileDir: string): void {
  const mark = join(profileDir, "SingletonLock");
  try {
    if (!readlinkSync(mark).startsWith(`${hostname()}-`)) rmSync(mark);
  } catch {
    // There is none: it ended in order.
  }
}

export interface RunningBrowser {
  process: ChildProcess;
  connection: Connection;
  /** The first window stands where the user left it last time. */
  hasPlace: boolean;
  /** Settles when the process has ended, with the last it had to say. */
  exited: Promise<string>;
}

export function launchBrowser(options: LaunchOptions): RunningBrowser {
  const hasPlace = preparePreferences(options);
  forgetOtherNames(options.profileDir);
  const size = hasPlace ? [] : [`--window-size=${options.width},${options.height}`];
  const browser = spawn(options.program, [...browserArguments(options), ...size], {
    stdio: ["ignore", "pipe", "pipe", "pipe", "pipe"],
    // Ctrl+C in the terminal is for the core, which then closes the browser in order.
    detached: process.platform !== "win32",
  });
  const connection = new Connection(browser.stdio[4] as Readable, browser.stdio[3] as Writable);
  let lastWords = "";
  for (const output of [browser.stdout, browser.stderr]) {
    output!.on("data", (text: Buffer) => {
      lastWords = (lastWords + text).slice(-500);
    });
  }
  const exited = new Promise<string>((resolve) => {
    browser.once("exit", () => resolve(lastWords.trim()));
    browser.once("error", (error) => resolve(error.message));
  });
  exited.then(() => connection.close());
  return { process: browser, connection, hasPlace, exited };
}
