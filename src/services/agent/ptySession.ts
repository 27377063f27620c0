import { resolve } from "node:path";
import { type IPty, spawn } from "@lydell/node-pty";
import type { AppSettings, HarnessId } from "../../shared/records/index.ts";
import { sanitizePtyOutput } from "../../shared/terminalText.ts";
import { endProcessGroup, rememberProcessGroup } from "../../utils/processGroups.ts";
import { launchOf } from "../../utils/run.ts";
import { findCommandInPath } from "../../utils/searchPath.ts";
import { TerminalInput } from "../../utils/terminalInput.ts";
import type { AgentCore } from "./core.ts";
import { type AgentEnvironment, buildThreadEnv } from "./env.ts";
import { describeRuntimeError } from "./errors.ts";
import type { AdapterCommand } from "./harness/adapters.ts";
import { getPtyHarnessAdapter } from "./harness/definitions.ts";
import { hashEnvironment, type PtyRuntime, type RuntimeStart } from "./runtimes.ts";

/** Starts a thread's interactive agent program on a pseudo-terminal. */
export async function startPtyRuntime(core: AgentCore, start: RuntimeStart): Promise<void> {
  const { thread, cwd, options, register } = start;
  const { id: threadId, harnessId } = thread;
  const adapter = getPtyHarnessAdapter(harnessId);
  if (!adapter) throw new Error(`No PTY adapter registered for harness ${harnessId}`);
  const env = buildThreadEnv(core.repository, threadId, thread.projectId, harnessId);
  const binaryOverride = findBinaryOverride(core.repository.getSettings(), harnessId);
  const command = adapter.getRunCommand({ cwd, binaryOverride, options });
  const terminal = openTerminal(command, cwd, env, harnessId, binaryOverride);

  const forgetGroup = rememberProcessGroup(terminal.pid);
  const work = new TerminalWork(core, threadId);
  const input = new TerminalInput(terminal);
  const { promise: exited, resolve: onExited } = Promise.withResolvers<void>();
  const runtime: PtyRuntime = {
    kind: "pty",
    threadId,
    harnessId,
    cwd,
    exited,
    prompt(text) {
      work.begin();
      input.type(text.endsWith("\n") ? text : `${text}\n`);
    },
    resize: (columns, rows) => terminal.resize(columns, rows),
    end() {
      terminal.kill();
      endProcessGroup(terminal.pid);
      work.close();
    },
  };

  core.repository.startSession({ threadId, ptyPid: terminal.pid, cwd, envHash: hashEnvironment(env) });
  register(runtime);
  core.events.emit(threadId, "status", `Session started (${command.command}) on ${process.platform}`);

  // The thread may be deleted while its program still writes or ends: these callbacks must not throw.
  const guarded = (work: () => void) => {
    try {
      work();
    } catch (error) {
      core.logError("Terminal output could not be kept", error);
    }
  };
  terminal.onData((chunk) =>
    guarded(() => {
      const text = sanitizePtyOutput(adapter.parseOutputChunk(chunk));
      work.hear(text !== "");
      if (text) core.events.storeAnswer(threadId, text);
    }),
  );
  terminal.onExit(({ exitCode, signal }) => {
    forgetGroup();
    onExited();
    guarded(() => {
      endSession(core, runtime);
      const cause = signal ? ` signal ${signal}` : "";
      core.events.emit(threadId, "exit", `Process exited with code ${exitCode}${cause}`);
    });
    work.close();
  });
}

/** A runtime that was stopped has left its place already; when another has taken it, the thread's state is that one's. */
function endSession(core: AgentCore, runtime: PtyRuntime): void {
  const { threadId } = runtime;
  const current = core.runtimes.registered(threadId);
  if (core.closing || (current && current !== runtime) || !core.repository.getThread(threadId)) return;
  core.repository.stopSession(threadId);
  core.repository.setThreadExited(threadId);
  core.permissionEngine.clearThreadApprovals(threadId);
  core.runtimes.forget(runtime);
}

/** The settings page writes the first of the two places; an empty text there means "the default program". */
function findBinaryOverride(settings: AppSettings, harnessId: HarnessId): string | undefined {
  return (settings.harnessSettings[harnessId]?.binaryOverride ?? settings.binaryOverrides[harnessId]) || undefined;
}

function openTerminal(
  { command, args }: AdapterCommand,
  cwd: string,
  env: AgentEnvironment,
  harnessId: HarnessId,
  binaryOverride: string | undefined,
): IPty {
  try {
    // A pseudo-terminal starts anything: a missing program would only show as an exit.
    if (!findCommandInPath(/[\\/]/.test(command) ? resolve(cwd, command) : command, env)) {
      throw Object.assign(new Error(`${command} was not found`), { code: "ENOENT" });
    }
    const launch = launchOf(command, args, env);
    return spawn(launch.program, launch.windowsVerbatimArguments ? launch.args.join(" ") : [...launch.args], {
      name: "xterm-256color",
      cols: 120,
      rows: 40,
      cwd,
      env,
    });
  } catch (error) {
    const commandLine = [command, ...args].join(" ").trim();
    const hint = binaryOverride
      ? `Check the configured binary override: ${binaryOverride}`
      : `Check that the ${harnessId} CLI is installed and available on PATH.`;
    throw new Error(
      `Failed to start ${harnessId} session with "${commandLine}". ${hint} ${describeRuntimeError(error)}`,
    );
  }
}

/** A terminal program never says that it is done: it counts as at work until it has been silent for a while. */
class TerminalWork {
  readonly #core: AgentCore;
  readonly #threadId: string;
  #state: "new" | "prompted" | "closed" = "new";
  #done?: () => void;
  #silence?: NodeJS.Timeout;

  constructor(core: AgentCore, threadId: string) {
    this.#core = core;
    this.#threadId = threadId;
  }

  begin(): void {
    this.#state = "prompted";
    this.#done ??= this.#core.states.begin(this.#threadId);
    clearTimeout(this.#silence);
    this.#silence = setTimeout(() => this.#end(), this.#core.quietMs);
  }

  /** Any output shows that the program is still busy; only text shows that it is busy again. */
  hear(isText: boolean): void {
    if (this.#done || (isText && this.#state === "prompted")) this.begin();
  }

  close(): void {
    this.#state = "closed";
    this.#end();
  }

  #end(): void {
    clearTimeout(this.#silence);
    this.#done?.();
    this.#done = undefined;
  }
}
