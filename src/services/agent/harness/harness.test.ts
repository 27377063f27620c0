/*
 * Pins down what the adapters do with a thread's options and a named program: the command line
 * that starts a session, and the health check that asks a program for its version. The command
 * lines come from a table and are compared as one joined string, while the health checks run real
 * shell scripts written to a temporary folder. Both are skipped on Windows, where the Cursor
 * default is another program and such scripts don't run.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ComposerOptions, HarnessId } from "../../../shared/records/index.ts";
import { PROVIDER_ADAPTERS } from "./adapters.ts";
import { getHarnessDefinition, getPtyHarnessAdapter } from "./definitions.ts";

const fast = { modelFastMode: true };

// A model that the harness doesn't list is dropped: opencode then gets no --model at all, gemini
// its default. Spaces around a model are trimmed, and an empty program name counts as none. For
// Cursor the effort comes before the speed, so gpt-5.4 with xhigh and fast becomes
// gpt-5.4-extra-high-fast, and medium adds nothing. grok-4 takes no effort, so "high" vanishes and
// just its fast equivalent is used. The quoted Cursor.EXE is recognised as the editor despite
// quotes and capitals, and passed on unchanged with "agent" behind it.
test.skipIf(process.platform === "win32").each<[HarnessId, ComposerOptions, string | undefined, string]>([
  ["opencode", { model: "opencode/gpt-5.4" }, undefined, "opencode --model opencode/gpt-5.4"],
  ["opencode", { model: "gpt-5.4" }, "/bin/oc", "/bin/oc"],
  ["gemini", { model: " gemini-2.5-flash " }, "", "gemini --model gemini-2.5-flash"],
  ["gemini", { model: "gpt-5.4" }, undefined, "gemini --model gemini-2.5-pro"],
  ["cursor", { model: "auto" }, undefined, "cursor-agent"],
  ["cursor", { model: "gpt-5.3-codex", modelReasoningEffort: "xhigh" }, '"C:\\x\\Cursor.EXE"', '"C:\\x\\Cursor.EXE" agent --model gpt-5.3-codex-extra-high'], // biome-ignore format: a table
  ["cursor", { model: "gpt-5.4", modelReasoningEffort: "xhigh", ...fast }, undefined, "cursor-agent --model gpt-5.4-extra-high-fast"], // biome-ignore format: a table
  ["cursor", { model: "gpt-5.4", ...fast }, undefined, "cursor-agent --model gpt-5.4-fast"],
  ["cursor", { model: "gpt-5.3-codex-spark", modelReasoningEffort: "high", ...fast }, undefined, "cursor-agent --model gpt-5.3-codex-spark-high"], // biome-ignore format: a table
  ["cursor", { model: "grok-4", modelReasoningEffort: "high", ...fast }, undefined, "cursor-agent --model grok-4-fast"],
  ["cursor", { model: "kimi-k2.5", ...fast }, "/opt/cursor-agent", "/opt/cursor-agent --model kimi-k2.5"],
])("%s with %j and the program %s runs as %s", (harness, options, binaryOverride, line) => {
  const run = getPtyHarnessAdapter(harness)?.getRunCommand({ cwd: "/", binaryOverride, options });
  // Without an adapter this joins to an empty string, which matches no row.
  expect([run?.command, ...(run?.args ?? [])].join(" ")).toBe(line);
});

test("what is no harness has no definition", () => {
  // Every object inherits toString, so a plain lookup in the table would return a function here
  // instead of nothing.
  expect(getHarnessDefinition("toString" as HarnessId)).toBeUndefined();
});

test.skipIf(process.platform === "win32")("an agent program is asked for its version", async () => {
  const folder = mkdtempSync(join(tmpdir(), "vantorel-health-"));
  const program = (name: string, script: string) => {
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
    chmodSync(join(folder, name), 0o755);
    return join(folder, name);
  };
  const { gemini, cursor } = PROVIDER_ADAPTERS;
  // Only the first line of the output counts as the version.
  expect(await gemini.healthCheck(program("a", "echo 1.2.3; echo more"))).toMatchObject({ ok: true, version: "1.2.3" });
  // Standard error is the second choice when standard output is empty.
  expect(await gemini.healthCheck(program("b", "echo 4.5 >&2"))).toMatchObject({ ok: true, version: "4.5" });
  expect(await gemini.healthCheck(program("c", "exit 0"))).toMatchObject({ ok: true, version: "unknown" });
  // A failure without a word on standard error is reported with the program's path.
  expect(await gemini.healthCheck(program("d", "exit 2"))).toEqual({ ok: false, message: `${folder}/d not available` });
  expect(await gemini.healthCheck(`${folder}/none`)).toMatchObject({
    ok: false,
    message: expect.stringMatching("ENOENT"),
  });
  // The script echoes its arguments, so the version reveals how it was called: a program named
  // cursor needs the sub-command first.
  expect(await cursor.healthCheck(program("cursor", 'echo "$@"'))).toMatchObject({ version: "agent --version" });
  const path = process.env.PATH;
  program("agent", "echo 9.9");
  process.env.PATH = `${folder}:/usr/bin:/bin`;
  // The cursor script from above is on this path too and would answer "--version". Getting 9.9
  // shows that agent is tried before it.
  expect(await cursor.healthCheck()).toMatchObject({ ok: true, version: "9.9" });
  process.env.PATH = path;
  rmSync(folder, { recursive: true });
});
