/*
 * Installs missing programs and reports the course of it as log lines. `installDependencies` lets
 * the doctor look first, builds a plan from what is missing, runs its steps in order and lets the
 * doctor look again, since the second report decides what is still missing. System programs come
 * from the first package manager that answers, agent programs from the install command of their
 * adapter. `installGuidance` stands apart from this: it turns the same kind of knowledge into text
 * and runs nothing.
 */
import { findHarnessDescriptor } from "../../shared/harness/lookups.ts";
import type { DependencyKey, InstallResult } from "../../shared/records/index.ts";
import type { CommandRunner } from "../../utils/run.ts";
import { getHarnessDefinition, getPtyHarnessAdapter } from "../agent/harness/definitions.ts";
import type { SetupContext } from "./context.ts";
import { existsInPath, runDoctor } from "./doctor.ts";
import {
  DEFAULT_SETUP_TARGETS,
  type InstallPlanStep,
  mapToActionableDependencies,
  packageManagersOf,
  planSystemInstall,
  resolveMissingDependencies,
  type SystemTarget,
} from "./installPlan.ts";

const CURSOR_INSTALL_PAGE = "https://cursor.com/docs/cli/installation";

/** Installs what is missing of the targets. `onLog` hears every line at once; the answer carries them all again. */
export async function installDependencies(
  context: SetupContext,
  targets: readonly DependencyKey[] = DEFAULT_SETUP_TARGETS,
  onLog?: (line: string) => void,
): Promise<InstallResult> {
  // Duplicates go, and the first mention sets the order. The same list is used before and after
  // the install, so both reports are judged by the same targets.
  const wanted = [...new Set(targets)];
  const logs: string[] = [];
  const log = (line: string) => {
    logs.push(line);
    onLog?.(line);
  };

  const before = await runDoctor(context);
  const missing = resolveMissingDependencies(before, wanted);
  if (missing.length === 0) {
    log("All selected dependencies are already available.");
    return { ok: true, logs, status: before };
  }
  // The system's steps come first because an agent's install command may need npm. With npm and
  // gemini missing, node is installed first and `npm install -g` for Gemini follows.
  const plan = [
    ...(await buildInstallPlan(context.runner, mapToActionableDependencies(missing))),
    ...buildCliInstallPlan(missing),
  ];
  // Reached when no known package manager answers, but also when the missing targets have no
  // installer here, such as cursor alone.
  if (plan.length === 0) {
    log("No supported package manager found for automatic installation on this system.");
    return { ok: false, logs, status: await runDoctor(context) };
  }

  let failed = false;
  // The steps run one at a time, and a failed one doesn't stop those after it: a target that can
  // be installed still is.
  for (const step of plan) if (!(await runStep(context.runner, step, log))) failed = true;

  const status = await runDoctor(context);
  const stillMissing = resolveMissingDependencies(status, wanted);
  // What is missing outweighs a failed command in the log. If a command failed yet everything is
  // there, the answer is still not `ok`.
  if (stillMissing.length > 0) log(`Setup incomplete. Missing: ${stillMissing.join(", ")}.`);
  else if (failed) log("Setup finished but at least one installer command failed.");
  else log("Automatic setup completed successfully.");
  return { ok: stillMissing.length === 0 && !failed, logs, status };
}

/** The steps with which the first package manager found on this machine installs the targets. */
async function buildInstallPlan(runner: CommandRunner, targets: readonly SystemTarget[]): Promise<InstallPlanStep[]> {
  // Spares starting package managers when only agent programs are missing.
  if (targets.length === 0) return [];
  for (const manager of packageManagersOf(process.platform)) {
    // The order of `packageManagersOf` decides: on Linux, where both apt-get and dnf answer,
    // apt-get is used.
    if ((await existsInPath(runner, manager)).ok) return planSystemInstall(manager, targets);
  }
  return [];
}

/** Codex ships with the application, and Cursor has an installer of its own. */
export function buildCliInstallPlan(targets: readonly DependencyKey[]): InstallPlanStep[] {
  // A target without a step simply vanishes from the plan. The order of the others stays, so
  // opencode and gemini are installed as they were named.
  return targets.flatMap((target) => {
    const adapter = target === "opencode" || target === "gemini" ? getPtyHarnessAdapter(target) : undefined;
    return adapter ? [{ label: `Install ${target} CLI`, ...adapter.getInstallCommand() }] : [];
  });
}

async function runStep(runner: CommandRunner, step: InstallPlanStep, log: (line: string) => void): Promise<boolean> {
  // One piece of output may hold several lines. "no\n\n  network\r\n" is logged as "no" and
  // "network".
  const logAll = (text: string) => {
    for (const line of text.replaceAll("\r", "").split("\n")) if (line.trim()) log(line.trim());
  };
  log(`Running (${step.label}): ${[step.command, ...step.args].join(" ").trim()}`);
  const { code, stderr } = await runner.stream(step.command, step.args, { onData: logAll });
  if (code === 0) {
    log(`Step completed (${step.label}).`);
    return true;
  }
  log(`Step failed (${step.label}) with exit code ${code}.`);
  // The errors were already logged as they arrived; repeating them below the exit code puts the
  // cause next to the failure.
  logAll(stderr);
  return false;
}

/** Tells how to get an agent program; installs nothing. */
export function installGuidance(harnessId: string): InstallResult {
  // The id is any string, hence the cast. An unknown one finds no definition here and no adapter
  // below, and ends as an unsupported provider.
  if (getHarnessDefinition(harnessId as never)?.bundled) {
    return {
      ok: true,
      logs: [
        "Codex app server is bundled with the desktop app. No extra Codex CLI installation is required.",
        "If authentication is needed, Codex will prompt during your first Codex thread prompt.",
      ],
    };
  }
  // Has to be asked before the adapter's install command, so that Cursor gets the pointer to its
  // own installer.
  if (harnessId === "cursor") {
    return {
      ok: true,
      logs: [
        "Cursor CLI is not bundled with the desktop app.",
        `Install it from the official docs: ${CURSOR_INSTALL_PAGE}`,
        "After install, verify `cursor agent --version`, `cursor-agent --version`, or point the binary override at your `agent` shim.",
      ],
    };
  }
  // Shows the same command that `buildCliInstallPlan` would run for this harness.
  const install = getPtyHarnessAdapter(harnessId as never)?.getInstallCommand();
  if (!install) return { ok: false, logs: [`Unsupported provider: ${harnessId}`] };
  return {
    ok: true,
    logs: [
      `${findHarnessDescriptor(harnessId)?.label} is not bundled with the desktop app.`,
      `Install it with: ${[install.command, ...install.args].join(" ")}`,
    ],
  };
}
