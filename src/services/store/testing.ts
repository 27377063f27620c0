import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openRepository, type Repository } from "./repository.ts";
import type { SecretStore } from "./secrets.ts";

export function memorySecrets(token = ""): SecretStore {
  return {
    read: () => token,
    write(given) {
      token = given;
    },
  };
}

export interface TemporaryRepository {
  repository: Repository;
  userData: string;
  /** Ends the repository and opens another one on the same data, as a restart of the core would. */
  reopen(): Promise<Repository>;
  remove(): Promise<void>;
}

/** A real store in a folder of its own, for tests: `const { repository, remove } = temporaryRepository()`. */
export function temporaryRepository(secrets = memorySecrets()): TemporaryRepository {
  const userData = mkdtempSync(join(tmpdir(), "vantorel-store-"));
  const temporary: TemporaryRepository = {
    repository: openRepository(userData, secrets),
    userData,
    async reopen() {
      await temporary.repository.close();
      temporary.repository = openRepository(userData, secrets);
      return temporary.repository;
    },
    async remove() {
      await temporary.repository.close();
      await rm(userData, { recursive: true, force: true });
    },
  };
  return temporary;
}
