import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { setTimeout as delay } from "node:timers/promises";
import type {
  DevCommand,
  Project,
  ProjectSettings,
  ProjectTerminal,
  ProjectTerminalEvent,
  ProjectTerminalState,
} from "../../../shared/records/index.ts";
import { fallbackUrlFromCommand } from "../../../shared/urls.ts";
import { withBundledRipgrepInPath } from "../../../utils/programs.ts";
import { type Environment, withRuntimePath } from "../../../utils/searchPath.ts";
import { ActionProcess } from "./actionProcess.ts";
import { afterPreviousRun, shellOf } from "./shell.ts";

const NO_SHELL = "No compatible shell found (tried $SHELL, bash, sh, zsh).";

export interface ProjectTerminalDependencies {
  repository: {
    getProject(id: string): Project | null;
    getProjectSettings(projectId: string): ProjectSettings;
    setLastDetectedPreviewUrl(projectId: string, url: string): unknown;
  };
  /** While an agent works in a project, its actions keep running when the user looks at another one. */
  hasActiveAgentSessionInProject?(projectId: string): boolean;
  emit(event: ProjectTerminalEvent): void;
}

/** What is known of one action: its latest run, and whether that still runs. */
interface ActionTerminal {
  latest?: ActionProcess;
  running: boolean;
  /** Why the latest run could not begin. */
  failure?: string;
  lastExitCode?: number;
  changedMs: number;
}

/** Runs the development commands of the projects, each on a pseudo-terminal of its own. */
export class ProjectTerminalManager {
  #dependencies: ProjectTerminalDependencies;
  /** By project, then by action. */
  #terminals = new Map<string, Map<string, ActionTerminal>>();
  #activeProjectId: string | undefined;

  constructor(dependencies: ProjectTerminalDependencies) {
    this.#dependencies = dependencies;
  }

  /** The user looks at another project: ends what need not stay running there, starts what belongs to the new one. */
  setActiveProject(projectId?: string | null): { ok: true } {
    const next = projectId || undefined;
    const previous = this.#activeProjectId;
    if (next === previous) return { ok: true };
    this.#activeProjectId = next;

    if (previous && !this.#dependencies.hasActiveAgentSessionInProject?.(previous)) this.#leave(previous);
    if (!next) return { ok: true };

    const settings = this.#dependencies.repository.getProjectSettings(next);
    if (settings.autoStartDevTerminal && settings.devCommands.some((action) => action.autoStart)) {
      setTimeout(() => this.#autoStart(next), 0);
    }
    return { ok: true };
  }

  getState(projectId: string): ProjectTerminalState {
    const settings = this.#dependencies.repository.getProjectSettings(projectId);
    this.#endRemoved(projectId, settings.devCommands);
    const terminals = settings.devCommands.map((action) => describe(action, this.#terminal(projectId, action.id)));
    const main = terminals.find(({ commandId }) => commandId === settings.defaultDevCommandId) ?? terminals[0];
    return {
      projectId,
      running: terminals.some(({ running }) => running),
      terminals,
      ...(main && { commandId: main.commandId, command: main.command }),
      outputTail: main?.outputTail ?? "",
      ...(main?.pid !== undefined && { pid: main.pid }),
      ...(main?.lastExitCode !== undefined && { lastExitCode: main.lastExitCode }),
      updatedAt: new Date().toISOString(),
    };
  }

  /**
   * Starts one action, or all of them; what runs already is started anew. An unknown id means the default action.
   * With `autoStartOnly`, only the auto-start actions that don't run yet.
   */
  start(projectId: string, commandId?: string, autoStartOnly = false): ProjectTerminalState {
    const project = this.#dependencies.repository.getProject(projectId);
    if (!project) throw new Error("Project not found");
    const settings = this.#dependencies.repository.getProjectSettings(projectId);
    for (const action of actionsToStart(settings, commandId, autoStartOnly)) {
      if (autoStartOnly && this.#terminal(projectId, action.id).running) continue;
      this.#startAction(project, settings, action);
    }
    return this.getState(projectId);
  }

  /** Ends one running action, or all of them. Not ok when there was none. */
  stop(projectId: string, commandId?: string): { ok: boolean } {
    const stopped = this.#running(projectId).filter(([id]) => !commandId || id === commandId);
    if (stopped.length === 0) return { ok: false };
    const ended = stopped.map(([, terminal]) => end(terminal));
    this.#emit(projectId, "status", commandId ? `Stopped: ${commandId}` : "Stopped all dev terminals", { commandId });
    return { ok: ended.every(Boolean) };
  }

  /** Types into a running action. */
  write(projectId: string, commandId: string, data: string): { ok: boolean } {
    const process = this.#find(projectId, commandId);
    return { ok: process !== undefined && data !== "" && succeeds(() => process.write(data)) };
  }

  resize(projectId: string, commandId: string, cols: number, rows: number): { ok: boolean } {
    const process = this.#find(projectId, commandId);
    if (!process || !Number.isFinite(cols) || !Number.isFinite(rows)) return { ok: false };
    return { ok: succeeds(() => process.resize(Math.max(1, Math.floor(cols)), Math.max(1, Math.floor(rows)))) };
  }

  /** Call it when a project's settings were saved: actions that are no longer there end. */
  endRemovedActions(projectId: string): void {
    this.#endRemoved(projectId, this.#dependencies.repository.getProjectSettings(projectId).devCommands);
  }

  /** Call it before a project is deleted: ends its actions and forgets them; nothing more is heard of them. */
  disposeProject(projectId: string): void {
    for (const terminal of this.#terminals.get(projectId)?.values() ?? []) {
      if (terminal.running) end(terminal);
      terminal.latest = undefined;
    }
    this.#terminals.delete(projectId);
    if (this.#activeProjectId === projectId) this.#activeProjectId = undefined;
  }

  /** Ends every action of every project; answers when they are gone, or after three seconds. */
  async shutdown(): Promise<void> {
    const ended = [...this.#terminals.values()].flatMap((actions) => [...actions.values()].map((a) => a.latest?.ended));
    for (const id of [...this.#terminals.keys()]) this.disposeProject(id);
    this.#activeProjectId = undefined;
    await Promise.race([Promise.all(ended), delay(3_000, undefined, { ref: false })]);
  }

  #leave(projectId: string): void {
    if (!this.#dependencies.repository.getProject(projectId)) return;
    for (const action of this.#dependencies.repository.getProjectSettings(projectId).devCommands) {
      if (!action.stayRunning) this.stop(projectId, action.id);
    }
  }

  #autoStart(projectId: string): void {
    if (this.#activeProjectId !== projectId) return;
    try {
      this.start(projectId, undefined, true);
    } catch (error) {
      this.#emit(projectId, "stderr", error instanceof Error ? error.message : String(error));
    }
  }

  #startAction(project: Project, settings: ProjectSettings, action: DevCommand): void {
    const terminal = this.#terminal(project.id, action.id);
    if (terminal.running) this.stop(project.id, action.id);
    const about = { commandId: action.id, commandName: action.name };

    const shell = shellOf(action.command);
    if (!shell) {
      Object.assign(terminal, { latest: undefined, failure: NO_SHELL, lastExitCode: 127, changedMs: Date.now() });
      this.#emit(project.id, "stderr", NO_SHELL, about);
      this.#emit(project.id, "exit", `Exited ${action.name} with code 127`, { ...about, exitCode: 127 });
      return;
    }
    if (!existsSync(project.path)) throw new Error(`The project folder ${project.path} does not exist.`);

    const previous = terminal.latest;
    const launch = previous && !previous.hasEnded ? afterPreviousRun(previous.pid, shell) : shell;
    const env = environmentOf(project.id, settings.envVars);
    const run: ActionProcess = new ActionProcess(
      { ...launch, cwd: project.path, env },
      {
        printed: (text) => {
          if (terminal.latest === run) this.#emit(project.id, "stdout", text, about);
        },
        previewAddress: (url) => {
          if (terminal.latest === run) this.#applyPreviewUrl(project.id, url, "output");
        },
        ended: (exitCode, signal) => {
          // Started anew, or its project deleted: its end is nobody's business.
          if (terminal.latest !== run) return;
          Object.assign(terminal, { running: false, lastExitCode: exitCode, changedMs: Date.now() });
          const bySignal = signal ? ` signal ${signal}` : "";
          this.#emit(project.id, "exit", `Exited ${action.name} with code ${exitCode}${bySignal}`, {
            ...about,
            exitCode,
          });
        },
      },
    );
    Object.assign(terminal, { latest: run, running: true, changedMs: Date.now() });
    terminal.failure = undefined;
    terminal.lastExitCode = undefined;

    const envHash = createHash("sha1").update(JSON.stringify(env)).digest("hex");
    this.#emit(project.id, "status", `Started: ${action.name}`, { ...about, command: action.command, envHash });
    const guess = fallbackUrlFromCommand(action.command);
    if (guess) this.#applyPreviewUrl(project.id, guess, "command_fallback");
  }

  #applyPreviewUrl(projectId: string, url: string, source: "output" | "command_fallback"): void {
    // The project may have been deleted meanwhile, and a pseudo-terminal has no caller to tell.
    if (!succeeds(() => this.#dependencies.repository.setLastDetectedPreviewUrl(projectId, url))) return;
    this.#emit(projectId, "preview_url_detected", url, { source });
  }

  #endRemoved(projectId: string, actions: DevCommand[]): void {
    const ids = new Set(actions.map(({ id }) => id));
    for (const [id, terminal] of this.#terminals.get(projectId) ?? []) {
      if (ids.has(id)) continue;
      if (terminal.running) end(terminal);
      this.#terminals.get(projectId)?.delete(id);
    }
  }

  #terminal(projectId: string, commandId: string): ActionTerminal {
    const ofProject = this.#terminals.get(projectId) ?? new Map<string, ActionTerminal>();
    this.#terminals.set(projectId, ofProject);
    const terminal = ofProject.get(commandId) ?? { running: false, changedMs: Date.now() };
    ofProject.set(commandId, terminal);
    return terminal;
  }

  #running(projectId: string): [string, ActionTerminal][] {
    return [...(this.#terminals.get(projectId) ?? [])].filter(([, terminal]) => terminal.running);
  }

  /** The running action with this id, else the only one that runs. */
  #find(projectId: string, commandId: string): ActionProcess | undefined {
    const running = this.#running(projectId);
    const named = running.find(([id]) => id.trim() === commandId.trim());
    return (named ?? (running.length === 1 ? running[0] : undefined))?.[1].latest;
  }

  #emit(
    projectId: string,
    type: ProjectTerminalEvent["type"],
    payload: string,
    data?: ProjectTerminalEvent["data"],
  ): void {
    this.#dependencies.emit({ projectId, type, payload, ts: new Date().toISOString(), ...(data && { data }) });
  }
}

function actionsToStart(settings: ProjectSettings, commandId: string | undefined, autoStartOnly: boolean) {
  const actions = settings.devCommands;
  if (!commandId) return autoStartOnly ? actions.filter((action) => action.autoStart) : actions;
  const action =
    actions.find(({ id }) => id === commandId) ??
    actions.find(({ id }) => id === settings.defaultDevCommandId) ??
    actions[0];
  if (!action) throw new Error(`Action not found: ${commandId}`);
  return [action];
}

function environmentOf(projectId: string, envVars: Record<string, string>): Environment {
  return withBundledRipgrepInPath(
    withRuntimePath({
      ...process.env,
      ...envVars,
      FORCE_COLOR: "1",
      CLICOLOR: "1",
      CLICOLOR_FORCE: "1",
      TERM: "xterm-256color",
      TAMSEL_PROJECT_ID: projectId,
    }),
  );
}

function describe(action: DevCommand, terminal: ActionTerminal): ProjectTerminal {
  const { latest, running, failure, lastExitCode, changedMs } = terminal;
  return {
    commandId: action.id,
    name: action.name,
    command: action.command,
    running,
    outputTail: failure ?? latest?.outputTail ?? "",
    ...(running && latest && { pid: latest.pid }),
    ...(lastExitCode !== undefined && { lastExitCode }),
    updatedAt: new Date(Math.max(changedMs, latest?.lastOutputMs ?? 0)).toISOString(),
    autoStart: action.autoStart,
    stayRunning: action.stayRunning,
  };
}

function end(terminal: ActionTerminal): boolean {
  terminal.running = false;
  terminal.changedMs = Date.now();
  return succeeds(() => terminal.latest?.end());
}

function succeeds(act: () => unknown): boolean {
  try {
    act();
    return true;
  } catch {
    return false;
  }
}
