/*
 * Checks the search path functions against real files, and the lookup of the shipped codex and
 * ripgrep programs by running what it finds. Both groups share one temporary folder, made before
 * the first test and removed after the last; the second group uses it as a place without packages.
 * The tests only read it, so they don't depend on their order. The first group expects Unix paths
 * and permission bits and is skipped on Windows.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { resolveBundledRipgrepBinaryPath, resolveCodexBinaryPath, withBundledRipgrepInPath } from "./programs.ts";
import { run } from "./run.ts";
import { findCommandInPath, splitSearchPath, withoutNpmScript, withRuntimePath } from "./searchPath.ts";

let folder: string;
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "vantorel-path-"));
  // This `tool` is a folder and comes first in the path below, so a lookup that goes by name alone
  // would stop at it.
  mkdirSync(join(folder, "first", "tool"), { recursive: true });
  mkdirSync(join(folder, "second"));
  for (const name of ["tool", "plain"]) writeFileSync(join(folder, "second", name), "");
  // `plain` gets no execute bit, which is what keeps it from being found.
  chmodSync(join(folder, "second", "tool"), 0o755);
});
afterAll(() => rmSync(folder, { recursive: true }));

const pathOf = (...entries: string[]) => ({ PATH: entries.join(delimiter), OTHER: "kept" });

describe.skipIf(process.platform === "win32")("search path", () => {
  it("cleans the user's entries, keeps their order and adds the usual folders once", () => {
    const file = join(folder, "second", "plain");
    // The blank entry, the file and the second `/usr/bin` go; quotes and spaces are stripped; a
    // folder that doesn't exist stays. Three of six remain, and the folder of the running Node
    // follows them.
    const given = pathOf("/usr/bin", "", ` "${folder}" `, "/not/there/yet", file, "/usr/bin");
    const extended = withRuntimePath(given);
    const entries = splitSearchPath(extended);
    expect(entries.slice(0, 4)).toEqual(["/usr/bin", folder, "/not/there/yet", dirname(process.execPath)]);
    expect(new Set(entries).size).toBe(entries.length);
    expect(entries).toContain("/usr/local/bin");
    expect(extended.OTHER).toBe("kept");
    expect(withRuntimePath(extended)).toEqual(extended);
  });

  it("finds programs, not folders or plain files of that name", () => {
    const env = pathOf(join(folder, "first"), join(folder, "second"));
    const tool = join(folder, "second", "tool");
    expect(findCommandInPath("tool", env)).toBe(tool);
    expect(findCommandInPath(tool, env)).toBe(tool);
    expect(findCommandInPath("plain", env)).toBeUndefined();
    expect(findCommandInPath(" ", env)).toBeUndefined();
    // The path is empty here, so only the additional folders can give the result.
    expect(findCommandInPath("tool", pathOf(), [join(folder, "second")])).toBe(tool);
  });

  it("forgets what npm added for its script, and only then", () => {
    const added = { npm_package_json: "/home/me/app/package.json", npm_config_prefix: "/usr", INIT_CWD: "/home/me" };
    const env = { ...pathOf("/home/me/app/node_modules/.bin", "/home/node_modules/.bin", "/usr/bin"), ...added };
    // Without `npm_lifecycle_event` the very same object comes back, although other npm variables
    // are set.
    expect(withoutNpmScript(env)).toBe(env);
    // The walk up from `/home/me/app` reaches `/home` too, so both `.bin` folders go.
    expect(withoutNpmScript({ ...env, npm_lifecycle_event: "start" })).toEqual(pathOf("/usr/bin"));
  });
});

describe("shipped programs", () => {
  it("are found and run", async () => {
    const codex = await run(resolveCodexBinaryPath()!, ["--version"]);
    const ripgrep = await run(resolveBundledRipgrepBinaryPath()!, ["--version"]);
    expect([codex.stdout, ripgrep.stdout]).toEqual([
      expect.stringContaining("codex-cli 0.104"),
      expect.stringContaining("ripgrep"),
    ]);
  });

  it("are nothing where no package is installed", () => {
    expect([resolveCodexBinaryPath(folder), resolveBundledRipgrepBinaryPath(folder)]).toEqual([undefined, undefined]);
  });

  it("put ripgrep at the head of the search path once", () => {
    const env = withBundledRipgrepInPath(pathOf("/usr/bin"));
    expect(splitSearchPath(env)).toEqual([dirname(resolveBundledRipgrepBinaryPath()!), "/usr/bin"]);
    expect(withBundledRipgrepInPath(env)).toBe(env);
  });
});
