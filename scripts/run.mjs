// Starts, tests, builds or measures the project on whatever Node.js (18 or newer) is there: installs what is
// missing, builds the pages when they are older than their sources, then hands over to the project's own Node.js.
import { spawn, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import { existsSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const nodeProgram = join(root, "node_modules", "node", "bin", process.platform === "win32" ? "node.exe" : "node");
const at = (...parts) => join(root, ...parts);

function run(program, args, env = {}) {
  const options = { cwd: root, stdio: "inherit", env: { ...process.env, ...env } };
  const { status, error } = spawnSync(program, args, options);
  if (error) console.error(`${program} could not be started: ${error.message}`);
  return status ?? 1;
}

function must(program, args, env) {
  const status = run(program, args, env);
  if (status !== 0) process.exit(status);
}

/** Ends with the program, and not before it: it may have things to finish when it is told to end. */
function handOver(args, env = {}) {
  const child = spawn(nodeProgram, args, { cwd: root, stdio: "inherit", env: { ...process.env, ...env } });
  // Ctrl+C reaches everything in the terminal by itself.
  process.on("SIGINT", () => {});
  for (const signal of ["SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
  child.on("exit", (status) => process.exit(status ?? 1));
}

/** Installs the dependencies unless those of this very lock are already there. */
function install() {
  const hash = createHash("sha256");
  for (const file of ["package.json", "package-lock.json"]) hash.update(readFileSync(at(file)));
  const wanted = hash.digest("hex");
  const stamp = at("node_modules", ".installed");
  if (existsSync(nodeProgram) && existsSync(stamp) && readFileSync(stamp, "utf8") === wanted) return;
  console.log("Installing dependencies (once, about half a minute)...");
  runNpmInstall(process.execPath);
  // npm leaves out what asks for a newer Node.js than the one it runs on. By now there is one.
  if (process.version !== nodeVersion()) runNpmInstall(nodeProgram);
  writeFileSync(stamp, wanted);
}

function runNpmInstall(node) {
  const args = ["install", "--no-audit", "--no-fund", "--no-save", "--loglevel=error"];
  // npm's own entry file: a shell would be needed to start npm.cmd on Windows.
  const npm = process.env.npm_execpath;
  if (npm) must(node, [npm, ...args]);
  else must("npm", args, { PATH: dirname(node) + delimiter + process.env.PATH });
}

const nodeVersion = () => `v${JSON.parse(readFileSync(at("node_modules", "node", "package.json"), "utf8")).version}`;

function newestChange(path) {
  const stat = statSync(path);
  if (!stat.isDirectory()) return stat.mtimeMs;
  return readdirSync(path).reduce((newest, name) => Math.max(newest, newestChange(join(path, name))), stat.mtimeMs);
}

/** Builds the pages when a source of theirs is newer than the last build. */
function buildPages(always = false) {
  const stamp = at("dist", ".built");
  const sources = ["src/renderer", "src/ui", "src/shared", "src/host/page", "vite.config.ts", "package-lock.json"];
  const newest = Math.max(...sources.filter((path) => existsSync(at(path))).map((path) => newestChange(at(path))));
  if (!always && existsSync(stamp) && statSync(stamp).mtimeMs >= newest) return;
  console.log("Building the pages...");
  rmSync(stamp, { force: true });
  must(nodeProgram, [at("node_modules", "vite", "bin", "vite.js"), "build", "--logLevel", "warn"]);
  writeFileSync(stamp, "");
}

/** A fresh machine of ours, typically a container: root on Debian without a browser to show the windows with. */
function installBrowser() {
  if (process.platform !== "linux" || process.getuid() !== 0 || !existsSync("/usr/bin/apt-get")) return;
  if (existsSync("/usr/bin/chromium")) return;
  const look = `import(${JSON.stringify(at("src", "host", "chromium", "find-browser.ts"))})
    .then(({ findBrowser }) => process.exit(findBrowser() ? 0 : 1))`;
  if (process.env.VANTOREL_BROWSER || run(nodeProgram, ["-e", look]) === 0) return;
  console.log("Installing Chromium, which shows the windows...");
  const env = { DEBIAN_FRONTEND: "noninteractive" };
  run("apt-get", ["update", "-q"], env);
  // If it can't be had, the application says what to do.
  run("apt-get", ["install", "-y", "-q", "--no-install-recommends", "chromium", "fonts-liberation"], env);
}

function check() {
  for (const project of ["src/shared", "tsconfig.core.json", "tsconfig.pages.json", "tsconfig.json"]) {
    must(nodeProgram, [at("node_modules", "typescript", "bin", "tsc"), "-p", project]);
  }
  must(nodeProgram, [at("node_modules", "@biomejs", "biome", "bin", "biome"), "check", "--error-on-warnings"]);
}

const [command = "start", ...rest] = process.argv.slice(2);
install();
switch (command) {
  case "start":
    installBrowser();
    buildPages();
    // Node.js itself reads the variable, and finds even its first file compiled already.
    handOver([at("src", "main", "main.ts"), ...rest], { NODE_COMPILE_CACHE: at("node_modules", ".cache", "compiled") });
    break;
  case "build":
    buildPages(true);
    break;
  case "check":
    check();
    break;
  case "test":
    if (rest.length === 0) check();
    installBrowser();
    buildPages();
    handOver([at("node_modules", "vitest", "vitest.mjs"), "run", ...rest]);
    break;
  case "bench":
    installBrowser();
    buildPages();
    handOver([at("bench", "run.ts"), ...rest]);
    break;
  default:
    console.error(`Unknown command "${command}". Known: start, test, check, build, bench.`);
    process.exit(2);
}
