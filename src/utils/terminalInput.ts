import { writeSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import type { IPty } from "@lydell/node-pty";

/** What the types of a Unix terminal leave out. */
type UnixTerminal = IPty & { fd: number; _socket: { destroyed: boolean } };

/** A terminal whose program doesn't read yet keeps this much on every system, and loses what is beyond. */
const KEPT_BYTES = 1000;
/** A program that has shown nothing for so long may be one that never does. */
const SILENT_START_MS = 10_000;
const RETRY_MS = 10;

/**
 * Types into a terminal as fast as its program reads. The terminal's own `write` holds the whole core up meanwhile, and
 * for ever when the program waits for somebody to read its output first.
 */
export class TerminalInput {
  readonly #terminal: IPty;
  readonly #listening = Promise.withResolvers<void>();
  #typed: Promise<void> = Promise.resolve();

  constructor(terminal: IPty) {
    this.#terminal = terminal;
    const timer = setTimeout(this.#listening.resolve, SILENT_START_MS).unref();
    const firstOutput = terminal.onData(() => {
      clearTimeout(timer);
      firstOutput.dispose();
      this.#listening.resolve();
    });
  }

  type(text: string): void {
    this.#typed = this.#typed.then(() => this.#type(text));
  }

  async #type(text: string): Promise<void> {
    let left = Buffer.from(text);
    if (left.length > KEPT_BYTES) await this.#listening.promise;
    if (process.platform === "win32") return this.#terminal.write(text);
    const terminal = this.#terminal as UnixTerminal;
    while (left.length > 0 && !terminal._socket.destroyed) {
      try {
        left = left.subarray(writeSync(terminal.fd, left));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EAGAIN") return;
        await sleep(RETRY_MS);
      }
    }
  }
}
