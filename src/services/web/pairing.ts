import { AsyncLocalStorage } from "node:async_hooks";
import { randomInt } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { asString } from "../../shared/loose.ts";
import type { HttpPairingStatus } from "../../shared/records/index.ts";
import { isFromOwnPage, SESSION_COOKIE } from "./credentials.ts";
import type { Logger } from "./listener.ts";
import { failure, json, type Reply } from "./replies.ts";
import { readJsonBody } from "./requests.ts";
import { SESSION_LIFETIME_MS, type Sessions } from "./sessions.ts";

const CODE_LIFETIME_MS = 5 * 60 * 1000;
const WRONG_CODES = 5;
/** A browser's reply waits no longer than this for what happens on the desktop. */
const DESKTOP_WAIT_MS = 5000;

const noCode = failure(410, "No active pairing code. Generate a new code on the desktop app.");

/** How the desktop takes part in pairing. */
export interface PairingDesktop {
  /** Shows a code: the live one, or else one from `createPairingCode`. */
  onPairingPresentationRequested?(): Promise<void>;
  /** A browser has used the code. */
  onPairingCompleted?(): Promise<void>;
}

interface PairingSetup {
  sessions: Sessions;
  isListening(): boolean;
  desktop: PairingDesktop;
  logger: Logger;
}

/** A browser gets in by typing the code that the desktop shows. There is one code at a time, and it pairs one browser. */
export class Pairing {
  readonly #setup: PairingSetup;
  #code: { digits: string; expiresAt: number } | null = null;
  /** Counted over all codes: a browser can have codes renewed, and must not win guesses by it. */
  #wrongCodes = 0;
  #presentation: Promise<void> | null = null;
  /** Set in whatever a browser's wish for a code has started, to tell it from a wish at the desktop. */
  readonly #askedByBrowser = new AsyncLocalStorage<true>();

  constructor(setup: PairingSetup) {
    this.#setup = setup;
  }

  getStatus(): HttpPairingStatus {
    const code = this.#liveCode();
    return {
      available: this.#setup.isListening(),
      code: code?.digits ?? null,
      expiresAt: code ? new Date(code.expiresAt).toISOString() : null,
      activeSessions: this.#setup.sessions.list(),
    };
  }

  createCode(): HttpPairingStatus {
    if (!this.#setup.isListening()) return { ...this.getStatus(), code: null, expiresAt: null };
    if (!this.#askedByBrowser.getStore()) this.#wrongCodes = 0;
    if (this.#wrongCodes < WRONG_CODES) {
      this.#code = { digits: String(randomInt(100_000, 1_000_000)), expiresAt: Date.now() + CODE_LIFETIME_MS };
    }
    return this.getStatus();
  }

  dropCode(): void {
    this.#code = null;
  }

  /**
   * Has the desktop show a code, once for all browsers that ask meanwhile. After too many wrong codes only the desktop
   * itself can go on.
   */
  async present(): Promise<void> {
    const { desktop } = this.#setup;
    if (!desktop.onPairingPresentationRequested || this.#wrongCodes >= WRONG_CODES) return;
    this.#presentation ??= this.#askedByBrowser
      .run(true, () => this.#tellDesktop("onPairingPresentationRequested", "Failed to present pairing code"))
      .finally(() => {
        this.#presentation = null;
      });
    await this.#presentation;
  }

  /** A session for the right code. */
  async exchange(request: IncomingMessage): Promise<Reply> {
    if (!isFromOwnPage(request)) return failure(401, "Unauthorized.");
    if (!this.#liveCode()) return noCode;
    const digits = asString((await readJsonBody(request)).code)?.replace(/\s+/g, "");
    if (!digits) return failure(400, "Pairing code is required.");
    // From here to the spending of the code nothing may be waited for.
    const code = this.#liveCode();
    if (!code) return noCode;
    if (digits !== code.digits) {
      this.#wrongCodes++;
      if (this.#wrongCodes >= WRONG_CODES) this.#code = null;
      return failure(401, "Invalid pairing code.");
    }
    this.#code = null;
    this.#wrongCodes = 0;

    await this.#tellDesktop("onPairingCompleted", "Failed to finalize pairing presentation");
    const { token, expiresAt } = this.#setup.sessions.add({
      ipAddress: readRemoteAddress(request),
      userAgent: request.headers["user-agent"]?.trim() ?? "",
    });
    const lifetime = `Max-Age=${SESSION_LIFETIME_MS / 1000}; Expires=${expiresAt.toUTCString()}`;
    const cookie = `${SESSION_COOKIE}=${token}; Path=/; HttpOnly; SameSite=Lax; ${lifetime}`;
    return json(200, { ok: true }, { "Set-Cookie": cookie });
  }

  #liveCode() {
    if (this.#code && this.#code.expiresAt <= Date.now()) this.#code = null;
    return this.#code;
  }

  /** Waits for the desktop's part, but not for ever. Its failure is logged and changes nothing for the browser. */
  async #tellDesktop(event: keyof PairingDesktop, complaint: string): Promise<void> {
    const { desktop, logger } = this.#setup;
    const { promise: tooLate, reject } = Promise.withResolvers<never>();
    const timer = setTimeout(() => reject(new Error("The desktop took too long.")), DESKTOP_WAIT_MS);
    try {
      await Promise.race([desktop[event]?.(), tooLate]);
    } catch (error) {
      logger.error?.(complaint, error);
    } finally {
      clearTimeout(timer);
    }
  }
}

/** For display only: senders write the header as they like. */
function readRemoteAddress({ headers, socket }: IncomingMessage): string | undefined {
  const forwarded = String(headers["x-forwarded-for"] ?? "").trim();
  return forwarded ? forwarded.split(",")[0]!.trim() : socket.remoteAddress;
}
