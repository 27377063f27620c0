import { type IPty, spawn } from "@lydell/node-pty";
import { sanitizePtyOutput } from "../../../shared/terminalText.ts";
import { endProcessGroup, ownGroup, rememberProcessGroup } from "../../../utils/processGroups.ts";
import type { Environment } from "../../../utils/searchPath.ts";
import { TerminalInput } from "../../../utils/terminalInput.ts";
import { PreviewAddressReader } from "./previewAddress.ts";

const MAX_OUTPUT_CHARS = 12_000;

/** Output is handed on at most this often, however fast it comes. */
const PUSH_EVERY_MS = 40;
/** An unfinished line that stays this long is taken as it stands. */
const QUIET_MS = 200;

export interface ActionProcessEvents {
  /** Readable text printed since the last call, cut to its end when that is long. */
  printed(text: string): void;
  previewAddress(url: string): void;
  ended(exitCode: number, signal?: number): void;
}

/**
 * One run of an action on a pseudo-terminal of its own. It remembers the end of the raw output and nothing more, so
 * neither memory nor the time spent on a push grows with what the program prints.
 */
export class ActionProcess {
  readonly pid: number;
  /** Resolves with `hasEnded`. */
  readonly ended: Promise<void>;
  hasEnded = false;
  lastOutputMs = 0;

  #pty: IPty;
  #input: TerminalInput;
  #events: ActionProcessEvents;
  #output = "";
  #unsentChars = 0;
  #previews = new PreviewAddressReader();
  #pushTimer: NodeJS.Timeout | undefined;
  #quietTimer: NodeJS.Timeout | undefined;

  constructor(
    program: { file: string; args: string[] | string; cwd: string; env: Environment },
    events: ActionProcessEvents,
  ) {
    this.#events = events;
    this.#pty = spawn(program.file, program.args, {
      name: "xterm-256color",
      cols: 120,
      rows: 40,
      cwd: program.cwd,
      env: program.env,
    });
    this.#input = new TerminalInput(this.#pty);
    this.pid = this.#pty.pid;
    this.#pty.onData((chunk) => this.#receive(chunk));

    // A pseudo-terminal's program leads a group of its own.
    const forget = rememberProcessGroup(this.pid);
    const ended = Promise.withResolvers<void>();
    this.ended = ended.promise;
    this.#pty.onExit(({ exitCode, signal }) => {
      forget();
      this.hasEnded = true;
      this.#push();
      this.#settle();
      clearTimeout(this.#quietTimer);
      events.ended(exitCode, signal);
      ended.resolve();
    });
  }

  /** The last 12,000 characters as the program wrote them, escape sequences included. */
  get outputTail(): string {
    return this.#output.slice(-MAX_OUTPUT_CHARS);
  }

  write(data: string): void {
    this.#input.type(data);
  }

  resize(cols: number, rows: number): void {
    this.#pty.resize(cols, rows);
  }

  /** Ends the program and everything it started; `ended` tells when that is done. */
  end(): void {
    if (ownGroup) endProcessGroup(this.pid);
    else this.#pty.kill();
  }

  #receive(chunk: string): void {
    const text = chunk.replaceAll("\0", "");
    this.#output += text;
    // Cut now and then only: cutting at every chunk would copy the whole tail each time.
    if (this.#output.length > 4 * MAX_OUTPUT_CHARS) this.#output = this.outputTail;
    this.#unsentChars += text.length;
    this.lastOutputMs = Date.now();
    this.#previews.read(text);
    this.#pushTimer ??= setTimeout(() => this.#push(), PUSH_EVERY_MS);
  }

  #push(): void {
    clearTimeout(this.#pushTimer);
    this.#pushTimer = undefined;
    if (this.#unsentChars === 0) return;
    const text = sanitizePtyOutput(this.#output.slice(-Math.min(this.#unsentChars, MAX_OUTPUT_CHARS)));
    this.#unsentChars = 0;
    if (text) this.#events.printed(text);
    this.#announcePreview();
    clearTimeout(this.#quietTimer);
    this.#quietTimer = setTimeout(() => this.#settle(), QUIET_MS);
  }

  /** The program has paused or ended: its unfinished line is all there will be. */
  #settle(): void {
    if (this.#unsentChars > 0) return;
    this.#previews.readOpenLine();
    this.#announcePreview();
  }

  #announcePreview(): void {
    const url = this.#previews.take();
    if (url) this.#events.previewAddress(url);
  }
}
