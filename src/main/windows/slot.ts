import type { DesktopHost, HostWindow, WindowOptions } from "../../host/types.ts";

/** Brings a window to what was asked for. `isNew`: it shows nothing useful yet, so its page has to be loaded. */
type Arrange = (window: HostWindow, isNew: boolean) => Promise<void>;

/**
 * The place of one window: opened on demand, used again while it lives. Requests come one at a time, and the latest
 * wins: whoever it overtook gets its outcome.
 */
export class WindowSlot {
  readonly #host: Pick<DesktopHost, "createWindow">;
  readonly #options: () => WindowOptions;
  readonly #onClosed: (() => void) | undefined;
  #window: HostWindow | null = null;
  /** The window on which the last request succeeded: another one, or none, needs its page. */
  #arranged: HostWindow | null = null;
  #wanted: Arrange | null = null;
  #work: Promise<void> | null = null;

  constructor(host: Pick<DesktopHost, "createWindow">, options: () => WindowOptions, onClosed?: () => void) {
    this.#host = host;
    this.#options = options;
    this.#onClosed = onClosed;
  }

  get current(): HostWindow | null {
    return this.#window?.closed ? null : this.#window;
  }

  open(arrange: Arrange): Promise<void> {
    this.#wanted = arrange;
    this.#work ??= Promise.resolve().then(() => this.#serve());
    return this.#work;
  }

  close(): void {
    this.#wanted = null;
    this.current?.close();
  }

  async #serve(): Promise<void> {
    try {
      while (this.#wanted) {
        const arrange = this.#wanted;
        const failure = await this.#arrange(arrange);
        if (this.#wanted !== arrange) continue;
        this.#wanted = null;
        if (failure) throw failure.error;
      }
    } finally {
      // At once, so that no request joins work that is over.
      this.#work = null;
    }
  }

  async #arrange(arrange: Arrange): Promise<{ error: unknown } | undefined> {
    try {
      const window = this.current ?? this.#create();
      const isNew = this.#arranged !== window;
      this.#arranged = null;
      await arrange(window, isNew);
      this.#arranged = window;
      return undefined;
    } catch (error) {
      return { error };
    }
  }

  #create(): HostWindow {
    const window = this.#host.createWindow(this.#options());
    this.#window = window;
    window.onClosed(() => {
      // A request may have closed this one and opened the next before it was gone.
      if (this.#window !== window) return;
      this.#window = null;
      this.#onClosed?.();
    });
    return window;
  }
}
