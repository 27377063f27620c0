import { run } from "../../../utils/run.ts";

/** Runs a program in a folder to its end. Fails, with what it wrote to its error output, unless it exits with 0. */
export async function runCommand(program: string, args: readonly string[], cwd: string): Promise<void> {
  const { code, stderr, failure } = await run(program, args, { cwd });
  if (failure) throw new Error(failure);
  if (code === 0) return;
  const details = stderr.trim();
  throw new Error(`${[program, ...args].join(" ")} failed with code ${code ?? "unknown"}${details && `: ${details}`}`);
}
