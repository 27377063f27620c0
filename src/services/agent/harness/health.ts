import type { HealthCheckResult } from "../../../shared/records/index.ts";
import { createCommandRunner } from "../../../utils/run.ts";

/** A program that asks for its version and hangs is as good as none. */
const timeoutMs = 15_000;

const runner = createCommandRunner();

/** Runs a program for its version. Never throws. */
export async function probe(program: string, args: string[]): Promise<HealthCheckResult> {
  const { code, stdout, stderr } = await runner.run(program, args, undefined, timeoutMs);
  if (code !== 0) return { ok: false, message: stderr || `${program} not available` };
  const version = firstLine(stdout) || firstLine(stderr) || "unknown";
  return { ok: true, version, message: "ok" };
}

/** The first of several programs that answers, else the last one's failure. */
export async function firstAvailable(programs: string[]): Promise<HealthCheckResult> {
  let result: HealthCheckResult = { ok: false, message: `${programs[0]} not available` };
  for (const program of programs) {
    result = await probe(program, ["--version"]);
    if (result.ok) break;
  }
  return result;
}

const firstLine = (text: string): string => text.trim().split(/\r?\n/)[0]?.trim() ?? "";
