import type { AppSettings, SystemTerminalOption } from "../../../shared/records/index.ts";
import { type TerminalCandidate, type TerminalLaunch, terminalCandidates, terminalLaunch } from "./candidates.ts";
import { findOnFlatpakHost, findPrograms, macAppExists } from "./findPrograms.ts";
import { spawnDetached } from "./spawnDetached.ts";

/** A candidate and, when it is installed, the name under which it was found. */
interface ProbedTerminal {
  candidate: TerminalCandidate;
  name?: string;
  /** Missing when only the host of a Flatpak sandbox has the program. */
  path?: string;
}

/** The terminal programs of the operating system: which are there, and opening one in a folder. */
export class SystemTerminals {
  #repository: { getSettings(): Pick<AppSettings, "preferredSystemTerminalId"> };

  constructor({ repository }: { repository: { getSettings(): Pick<AppSettings, "preferredSystemTerminalId"> } }) {
    this.#repository = repository;
  }

  /** Every known terminal, installed or not; the default is the one that `open` takes without a choice. */
  async list(): Promise<SystemTerminalOption[]> {
    const terminals = await probe();
    const [first] = this.#inOrderOfChoice(terminals);
    return terminals.map(({ candidate, name, path }) => ({
      id: candidate.id,
      label: candidate.label,
      command: (candidate.showsPath && path) || (candidate.command ?? candidate.programs[0] ?? ""),
      available: name !== undefined,
      isDefault: candidate === first?.candidate,
    }));
  }

  /** Opens a terminal window in the folder: the given one, else the preferred one, else the first that starts. */
  async open(folder: string, terminalId?: string): Promise<void> {
    if (await this.#launch(folder, undefined, terminalId)) return;
    throw new Error("Failed to launch a system terminal. Check your terminal settings and PATH.");
  }

  /** The same, running a program in it so that the user can answer its questions. */
  async openCommand(folder: string, program: string, args: readonly string[] = [], terminalId?: string): Promise<void> {
    if (await this.#launch(folder, [program, ...args], terminalId)) return;
    throw new Error("Failed to launch a terminal command. Check your terminal settings and PATH.");
  }

  async #launch(folder: string, command: readonly string[] | undefined, terminalId?: string): Promise<boolean> {
    const installed = this.#inOrderOfChoice(await probe(), terminalId);
    if (installed.length === 0) throw new Error("No system terminal detected. Install a terminal and try again.");
    for (const terminal of installed) {
      const launch = terminalLaunch(terminal.candidate, folder, command);
      if (launch && (await start(terminal, launch, folder))) return true;
    }
    return false;
  }

  /** The installed ones, the chosen one first. */
  #inOrderOfChoice(terminals: ProbedTerminal[], terminalId?: string): ProbedTerminal[] {
    const installed = terminals.filter(({ name }) => name !== undefined);
    const withId = (id: string | undefined) => installed.find(({ candidate }) => id && candidate.id === id);
    const chosen = withId(terminalId) ?? withId(this.#repository.getSettings().preferredSystemTerminalId.trim());
    return chosen ? [chosen, ...installed.filter((terminal) => terminal !== chosen)] : installed;
  }
}

const inFlatpak = () => process.platform === "linux" && Boolean(process.env.FLATPAK_ID);

/** Looks afresh each time: a terminal installed meanwhile is offered at once. */
async function probe(): Promise<ProbedTerminal[]> {
  const candidates = terminalCandidates();
  const names = candidates.flatMap(({ programs }) => programs);
  const [local, apps] = await Promise.all([
    findPrograms(names),
    Promise.all(candidates.map(async ({ macApp }) => macApp && (await macAppExists(macApp.name)))),
  ]);
  const onHost = inFlatpak() ? await findOnFlatpakHost(names.filter((name) => !local.has(name))) : new Set<string>();
  return candidates.map((candidate, index) => {
    if (candidate.macApp) return apps[index] ? { candidate, name: candidate.macApp.name } : { candidate };
    const name = candidate.programs.find((program) => local.has(program) || onHost.has(program));
    return name ? { candidate, name, path: local.get(name) } : { candidate };
  });
}

async function start({ name = "", path }: ProbedTerminal, launch: TerminalLaunch, folder: string): Promise<boolean> {
  if (await spawnDetached(launch.program ?? path ?? name, launch.args, folder)) return true;
  if (!inFlatpak()) return false;
  return spawnDetached("flatpak-spawn", ["--host", `--directory=${folder}`, name, ...launch.args], folder);
}
