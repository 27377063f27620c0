import { hash, randomBytes } from "node:crypto";
import { asList, asObject, asString } from "../../shared/loose.ts";
import type { HttpSessionRecord } from "../../shared/records/index.ts";
import type { Repository } from "../store/repository.ts";

export const SESSION_LIFETIME_MS = 30 * 24 * 60 * 60 * 1000;

const hashOf = (token: string) => hash("sha256", token);

/** A stored time, text or milliseconds, as the ISO text in which times are compared here. */
function readTime(value: unknown): string | undefined {
  const time = typeof value === "string" || typeof value === "number" ? new Date(value).getTime() : Number.NaN;
  return time > 0 ? new Date(time).toISOString() : undefined;
}

/**
 * The paired browsers. This table says who they are; the settings keep a copy, which nobody else may write. A session's
 * token is known to its browser alone: here it goes by its hash.
 */
export class Sessions {
  readonly #repository: Pick<Repository, "getSettings" | "setSettings">;
  readonly #byHash = new Map<string, HttpSessionRecord>();

  constructor(repository: Pick<Repository, "getSettings" | "setSettings">) {
    this.#repository = repository;
    this.#load(asList(repository.getSettings().httpApi.sessionTokens));
  }

  /** Lets a browser in: its token, which is not kept here. */
  add(browser: { ipAddress?: string; userAgent?: string }): { token: string; expiresAt: Date } {
    const token = randomBytes(32).toString("hex");
    const tokenHash = hashOf(token);
    const now = new Date();
    const expiresAt = new Date(now.getTime() + SESSION_LIFETIME_MS);
    this.#byHash.set(tokenHash, {
      tokenHash,
      tokenHint: `${token.slice(0, 6)}...${token.slice(-6)}`,
      createdAt: now.toISOString(),
      lastSeenAt: now.toISOString(),
      expiresAt: expiresAt.toISOString(),
      ...browser,
    });
    this.#save();
    return { token, expiresAt };
  }

  /** Whether the token opens a live session, which then counts as seen just now. */
  accept(token: string): boolean {
    const session = this.#byHash.get(hashOf(token));
    if (!session) return false;
    const now = new Date().toISOString();
    if (session.expiresAt > now) {
      // Kept in memory until something else is saved: browsers ask every few seconds.
      session.lastSeenAt = now;
      return true;
    }
    this.#byHash.delete(session.tokenHash);
    this.#save();
    return false;
  }

  /** The live sessions, the latest seen first. */
  list(): HttpSessionRecord[] {
    const live = this.#live();
    if (live.length < this.#byHash.size) {
      const hashes = new Set(live.map((session) => session.tokenHash));
      for (const tokenHash of [...this.#byHash.keys()]) if (!hashes.has(tokenHash)) this.#byHash.delete(tokenHash);
      this.#save();
    }
    return live;
  }

  /** Shuts a browser out, named by its session's hash, token or hint. False when there is none. */
  remove(name: string): boolean {
    const wanted = asString(name);
    if (!wanted) return false;
    const hashes = [wanted, hashOf(wanted)];
    const session =
      hashes.map((tokenHash) => this.#byHash.get(tokenHash)).find(Boolean) ??
      [...this.#byHash.values()].find((candidate) => candidate.tokenHint === wanted);
    if (!session) return false;
    this.#byHash.delete(session.tokenHash);
    this.#save();
    return true;
  }

  #live(): HttpSessionRecord[] {
    const now = new Date().toISOString();
    return [...this.#byHash.values()]
      .filter((session) => session.expiresAt > now)
      .sort((a, b) => (a.lastSeenAt < b.lastSeenAt ? 1 : a.lastSeenAt > b.lastSeenAt ? -1 : 0))
      .map((session) => ({ ...session }));
  }

  /** Beside the list everything stays as it is stored: other settings may be newer than those the service runs on. */
  #save(): void {
    const { httpApi } = this.#repository.getSettings();
    this.#repository.setSettings({ httpApi: { ...httpApi, sessionTokens: this.#live() } });
  }

  #load(stored: unknown[]): void {
    const now = new Date().toISOString();
    let holdsTokens = false;
    for (const record of stored.map(asObject)) {
      // Older records hold the token itself.
      const token = asString(record?.tokenHash) ? undefined : asString(record?.token);
      if (token) holdsTokens = true;
      const tokenHash = token ? hashOf(token) : asString(record?.tokenHash);
      const tokenHint = record?.tokenHint;
      const [createdAt, lastSeenAt, expiresAt] = [record?.createdAt, record?.lastSeenAt, record?.expiresAt].map(
        readTime,
      );
      if (!tokenHash || typeof tokenHint !== "string" || !tokenHint || !createdAt || !lastSeenAt || !expiresAt)
        continue;
      if (expiresAt <= now) continue;
      const ipAddress = asString(record?.ipAddress);
      const userAgent = asString(record?.userAgent);
      this.#byHash.set(tokenHash, { tokenHash, tokenHint, createdAt, lastSeenAt, expiresAt, ipAddress, userAgent });
    }
    if (holdsTokens) this.#save();
  }
}
