/*
 * Finds out which programs can be used by running each with a harmless argument and reading its
 * exit code. `runDoctor` gathers one row per program, the tools first and then the harnesses,
 * turns the rows into flags and stores the result through the repository. `checkHarnessHealth`
 * picks the way to ask: Codex by its app server command, the others through their adapter. A
 * failed probe becomes a row with `ok: false` and a message.
 */
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { harnessIdList } from "../../shared/harness/lookups.ts";
import type { DependencyCheck, HarnessId, HealthCheckResult, InstallStatus } from "../../shared/records/index.ts";
import { loginEnvironment } from "../../utils/loginEnvironment.ts";
import { resolveBundledRipgrepBinaryPath, resolveCodexBinaryPath } from "../../utils/programs.ts";
import type { CommandRunner } from "../../utils/run.ts";
import { getHarnessDefinition, getPtyHarnessAdapter } from "../agent/harness/definitions.ts";
import { PROBE_MS, type SetupContext } from "./context.ts";

/**
 * Takes the first output that isn't empty, so a version printed to stderr is found as well.
 * "1.2.3\nmore" gives "1.2.3", and no output at all gives an empty string.
 */
const firstLine = (...outputs: string[]) => outputs.find(Boolean)?.split("\n")[0]?.trim() ?? "";

/**
 * Whether a program can be used, and its version. Where the search path of a desktop session lacks it, the user's login
 * shell may still know it.
 */
export async function existsInPath(
  runner: CommandRunner,
  command: string,
  args: readonly string[] = ["--version"],
): Promise<HealthCheckResult> {
  const direct = await runner.run(command, args, undefined, PROBE_MS);
  if (direct.code === 0) return { ok: true, version: firstLine(direct.stdout, direct.stderr), message: "ok" };
  // Any exit code but 0 leads here, not just a program that wasn't found, so a broken program is
  // run a second time with the login shell's environment.
  if (process.platform !== "win32") {
    const login = await runner.stream(command, args, { env: await loginEnvironment(), timeoutMs: PROBE_MS });
    if (login.code === 0) return { ok: true, version: firstLine(login.stdout, login.stderr), message: "ok" };
  }
  // The message comes from the first run, even though the second one failed as well.
  return { ok: false, message: direct.stderr || `${command} not found` };
}

/** Checks every program that the workbench needs, remembers the report and answers it. */
export async function runDoctor(context: SetupContext): Promise<InstallStatus> {
  // The rows keep the order in which they are checked, and the checks run one after another.
  const details: DependencyCheck[] = [];
  for (const key of ["node", "npm", "git", "rg"] as const) {
    details.push({ key, ...(await existsInPath(context.runner, key)) });
  }
  for (const key of harnessIdList) details.push({ key, ...(await checkHarnessHealth(context, key)) });

  // This changes the row inside `details`, so it has to happen before the flags below are read
  // from the rows. The bundled copy counts only where the search for `rg` failed, and its row gets
  // no version.
  const ripgrep = details.find(({ key }) => key === "rg");
  if (ripgrep && !ripgrep.ok && resolveBundledRipgrepBinaryPath()) {
    Object.assign(ripgrep, { ok: true, message: "Bundled with app" });
  }
  // A key without a row counts as not usable. The function also serves as the filter for
  // `readyHarnessIds`.
  const ok = (key: DependencyCheck["key"]) => details.some((check) => check.key === key && check.ok);
  const status: InstallStatus = {
    nodeOk: ok("node"),
    npmOk: ok("npm"),
    gitOk: ok("git"),
    rgOk: ok("rg"),
    codexOk: ok("codex"),
    opencodeOk: ok("opencode"),
    geminiOk: ok("gemini"),
    cursorOk: ok("cursor"),
    readyHarnessIds: harnessIdList.filter(ok),
    details,
  };
  // Each report replaces or joins what the repository knows before the caller sees it, including
  // reports in which programs are missing.
  context.repository.saveInstallCheck(status);
  return status;
}

export async function checkHarnessHealth(context: SetupContext, harnessId: HarnessId): Promise<HealthCheckResult> {
  if (getHarnessDefinition(harnessId)?.runtimeKind === "codex_app_server") return checkCodexAppServer(context);
  const adapter = getPtyHarnessAdapter(harnessId);
  if (!adapter) return { ok: false, message: `No adapter registered for ${harnessId}` };
  // The override is read from the settings at each check, so a changed path counts from the next
  // check on.
  return adapter.healthCheck(context.repository.getSettings().harnessSettings[harnessId]?.binaryOverride);
}

/**
 * Asks for the help of the `app-server` subcommand: exit code 0 shows that the program starts and
 * knows the subcommand, without a session being opened.
 */
async function checkCodexAppServer({ runner }: SetupContext): Promise<HealthCheckResult> {
  // The version is read from the package's manifest, not asked of the program that is run below.
  const version = readCodexVersion();
  const program = resolveCodexBinaryPath() ?? "codex";
  const { code, stderr } = await runner.run(program, ["app-server", "--help"], undefined, PROBE_MS);
  return {
    ok: code === 0,
    ...(version && { version }),
    message: code === 0 ? "Codex app server ready" : stderr || "Failed to start Codex app server",
  };
}

/** The version of the Codex that ships with the application. */
function readCodexVersion(): string | undefined {
  // Resolving throws where the package isn't installed, and reading or parsing may fail too. Each
  // of these just leaves the version out of the row; it doesn't make the check fail.
  try {
    const manifest = createRequire(import.meta.url).resolve("@openai/codex/package.json");
    const { version } = JSON.parse(readFileSync(manifest, "utf8"));
    return typeof version === "string" ? version : undefined;
  } catch {
    return undefined;
  }
}
