/*
 * Checks the rating of commands, the reach of approvals and the leave given to agents. Saved
 * decisions land in an array instead of a store, while the last test needs real folders and links,
 * because paths are resolved on disk.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { PermissionMode, SandboxMode } from "../../shared/records/index.ts";
import type { PermissionDecision } from "../store/checks.ts";
import { classifyRisk, PermissionEngine } from "./permissionEngine.ts";

// Text is trimmed and lower-cased before matching, which is why `RM` and `-D` are found. High risk
// is tried before medium.
test.each([
  ["  RM  -RF build ", "high", "Matches high-risk destructive command pattern."],
  ["echo done && rm -rf dist", "high", "Matches high-risk destructive command pattern."],
  ["git push --force-with-lease origin main", "medium", "Matches medium-risk mutation pattern."],
  ["git branch -D old", "medium", "Matches medium-risk mutation pattern."],
  ["rm -fr build", "low", "No explicit high-risk pattern matched."],
  ["ls -la", "low", "Looks read-only."],
])("%s is of %s risk", (command, riskLevel, reason) => {
  expect(classifyRisk(command)).toEqual({ riskLevel, reason: [reason] });
});

function startEngine(mode: PermissionMode) {
  const written: PermissionDecision[] = [];
  return { written, engine: new PermissionEngine({ savePermissionDecision: (row) => written.push(row) }, mode) };
}

test("an approval covers this command, in this folder, for this thread, until its agent is gone", () => {
  const { engine, written } = startEngine("prompt_on_risk");
  const request = { command: "git branch -D old", cwd: "/a", threadId: "t" };
  expect(engine.evaluate(request)).toMatchObject({ requiresPrompt: true, approved: false });
  // The approval is stored before the verdict is formed, so the approving call itself is already
  // covered.
  expect(engine.evaluate({ ...request, approve: true })).toMatchObject({ requiresPrompt: false, approved: true });
  expect(engine.evaluate(request)).toMatchObject({ requiresPrompt: false, approved: true });
  // One row after three calls: only the approving one writes.
  expect(written).toEqual([
    { threadId: "t", riskLevel: "medium", approved: true, commandHash: expect.stringMatching(/^[0-9a-f]{40}$/) },
  ]);
  // The hash is made of the folder and the exact text, so even a second space makes another
  // command; approvals are kept per thread.
  for (const other of [{ cwd: "/b" }, { threadId: "u" }, { command: "git branch  -D old" }]) {
    expect(engine.evaluate({ ...request, ...other }).requiresPrompt).toBe(true);
  }
  engine.clearThreadApprovals("t");
  expect(engine.evaluate(request).requiresPrompt).toBe(true);
  // Without a thread there is nowhere to keep an approval, so it has no effect.
  expect(engine.evaluate({ ...request, threadId: undefined, approve: true }).approved).toBe(false);
});

test("an agent gets leave by mode, risk and place", () => {
  const folder = mkdtempSync(join(tmpdir(), "vantorel-leave-"));
  const cwd = join(folder, "project");
  mkdirSync(join(cwd, "src"), { recursive: true });
  // Leads to the parent of `project`, so `out/a.ts` looks inside but resolves outside.
  symlinkSync(folder, join(cwd, "out"));
  // A link without a target is resolved to the root, which lies outside the project.
  symlinkSync(join(folder, "missing"), join(cwd, "nowhere"));
  const command = (text: string) => ({ kind: "command" as const, command: text, cwd, files: [], threadId: "t" });
  const files = (...names: string[]) => ({ ...command(""), kind: "file_change" as const, files: names });
  // `src/new` doesn't exist; the path is resolved from `src`, the nearest part that does, and so
  // counts as inside. In `outside`, one file of two is enough for a refusal.
  const cases = {
    low: command("npm install"),
    risky: command("rm -rf /"),
    unnamed: command(""),
    inside: files("src/new/a.ts", join(cwd, "b.ts")),
    outside: files("src/a.ts", "../a.ts"),
    throughLink: files("out/a.ts"),
    throughDeadLink: files("nowhere"),
    unknown: files(),
  };
  const allowed = (mode: PermissionMode, sandboxMode: SandboxMode = "workspace-write") => {
    const { engine } = startEngine(mode);
    return Object.entries(cases).flatMap(([name, request]) => (engine.allows(request, sandboxMode) ? [name] : []));
  };
  // File changes carry an empty command, which rates low, so the place alone decides about them.
  // An empty command or an empty list of files can't be rated and is refused.
  expect(allowed("prompt_on_risk")).toEqual(["low", "inside"]);
  expect(allowed("always_ask")).toEqual([]);
  expect(allowed("auto_allow")).toEqual(Object.keys(cases));
  // Refused before the request is looked at, even `npm install`; only "auto_allow" gets past this.
  expect(allowed("prompt_on_risk", "read-only")).toEqual([]);
  expect(allowed("auto_allow", "read-only")).toEqual(Object.keys(cases));
  rmSync(folder, { recursive: true });
});
