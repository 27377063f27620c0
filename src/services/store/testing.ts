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
  /** Opens the same data anew once the repository is closed. */
  open(): Repository;
  /** Both at once, as a restart of the core would. */
  reopen(): Promise<Repository>;
  remove(): Promise<void>;
}

/** A real store in a folder of its own, for tests: `const { repository, remove } = temporaryRepository()`. */
export function temporaryRepository(secrets = memorySecrets()): TemporaryRepository {
  const folder = mkdtempSync(join(tmpdir(), "vantorel-store-"));
  const userData = join(folder, "data");
  const temporary: TemporaryRepository = {
    repository: openRepository(userData, secrets),
    userData,
    open() {
      temporary.repository = openRepository(userData, secrets);
      return temporary.repository;
    },
    async reopen() {
      await temporary.repository.close();
      return temporary.open();
    },
    async remove() {
      await temporary.repository.close();
      await rm(folder, { recursive: true, force: true });
    },
  };
  return temporary;
}
