/*
 * Finds an installed browser by trying known locations on disk, without starting anything.
 * Platform and environment become an ordered list of full paths, and the first one this process
 * may execute wins. If none passes, the result is undefined, and the text for the user is built
 * separately.
 */
import { accessSync, constants } from "node:fs";
import { delimiter, join } from "node:path";

const linuxNames = [
  "google-chrome-stable",
  "google-chrome",
  "chromium",
  "chromium-browser",
  "microsoft-edge-stable",
  "microsoft-edge",
];
const macPaths = [
  "Google Chrome.app/Contents/MacOS/Google Chrome",
  "Chromium.app/Contents/MacOS/Chromium",
  "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
];
const windowsPaths = [
  "Google\\Chrome\\Application\\chrome.exe",
  "Chromium\\Application\\chrome.exe",
  "Microsoft\\Edge\\Application\\msedge.exe",
];

/** Every place where a browser we can drive may be installed, the preferred first. */
function browserCandidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  // Names are the outer loop, so preference beats folder order: google-chrome in /snap/bin comes
  // before chromium in the first PATH folder. Unset or empty folders are dropped, as join would
  // throw on undefined and turn an empty one into a relative path.
  const within = (folders: (string | undefined)[], names: string[]) =>
    names.flatMap((name) => folders.filter((folder) => folder).map((folder) => join(folder!, name)));
  if (platform === "win32") {
    return within([env.PROGRAMFILES, env["PROGRAMFILES(X86)"], env.LOCALAPPDATA], windowsPaths);
  }
  if (platform === "darwin") return within(["/Applications", env.HOME && join(env.HOME, "Applications")], macPaths);
  return within([...(env.PATH ?? "").split(delimiter), "/usr/bin", "/snap/bin"], linuxNames);
}

export function isProgram(path: string): boolean {
  try {
    // Throws when the check fails, hence the catch. On Windows X_OK tests no more than existence.
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

export function findBrowser(platform = process.platform, env = process.env): string | undefined {
  return browserCandidates(platform, env).find(isProgram);
}

/** What to tell the user when there is none. */
export function installHint(appName: string, variable: string): string {
  const how = {
    darwin: "Install Google Chrome from https://www.google.com/chrome, or run: brew install --cask chromium",
    win32: "Install Google Chrome from https://www.google.com/chrome, or Microsoft Edge.",
  }[process.platform as string];
  return [
    `${appName} shows its windows with Chrome, Chromium or Edge, and none of them was found.`,
    how ?? "Install one, for example with: sudo apt install chromium",
    `If it is installed elsewhere, name the program in the environment variable ${variable}.`,
  ].join("\n");
}
