import { chmodSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";
import { asObject, asString, parseJson } from "../../shared/loose.ts";

/** Keeps the token of the web access. Tests hand in their own. */
export interface SecretStore {
  /** An empty text when there is none. */
  read(): string;
  /** An empty text forgets the token. */
  write(token: string): void;
}

/** One entry of the system's keyring; every operation may fail. */
export interface Keyring {
  getPassword(): string | null;
  setPassword(password: string): void;
  deletePassword(): boolean;
}

function systemKeyring(userData: string): Keyring | undefined {
  try {
    const { Entry } = createRequire(import.meta.url)("@napi-rs/keyring") as typeof import("@napi-rs/keyring");
    // The other store of Linux forgets everything when the machine restarts.
    return new Entry("vantorel", `web-access:${userData}`, { linux: { store: "secret-service" } });
  } catch {
    return undefined;
  }
}

/**
 * The token lies in the system's keyring or, where none answers, in a file for its user alone. The file also tells
 * where the token is: without web access nobody is ever asked to unlock a keyring.
 */
export function createSecretStore(userData: string, openKeyring = systemKeyring): SecretStore {
  const path = join(userData, "web-access.json");

  function note(content: { token: string } | { inKeyring: true }): void {
    // A half-written file would lose the token.
    writeFileSync(`${path}.new`, JSON.stringify(content), { mode: 0o600 });
    chmodSync(`${path}.new`, 0o600);
    renameSync(`${path}.new`, path);
  }

  function noted(): { token?: unknown; inKeyring?: unknown } {
    try {
      return asObject(parseJson(readFileSync(path, "utf8"))) ?? {};
    } catch {
      return {};
    }
  }

  return {
    read() {
      const { token, inKeyring } = noted();
      if (!inKeyring) return asString(token) ?? "";
      try {
        return openKeyring(userData)?.getPassword() ?? "";
      } catch {
        return "";
      }
    },
    write(token) {
      const wasInKeyring = noted().inKeyring;
      try {
        const keyring = token || wasInKeyring ? openKeyring(userData) : undefined;
        if (keyring && token) {
          keyring.setPassword(token);
          note({ inKeyring: true });
          return;
        }
        keyring?.deletePassword();
      } catch {
        // Locked or missing: the file serves.
      }
      if (token) note({ token });
      else rmSync(path, { force: true });
    },
  };
}
