import type { DatabaseSync } from "node:sqlite";
import { checkOperations } from "./checks.ts";
import { messageOperations } from "./messages.ts";
import { orchestrationOperations } from "./orchestration.ts";
import { type AppPaths, createAppPaths, getThreadDataPath, type ThreadDataPaths } from "./paths.ts";
import { projectSettingsOperations } from "./projectSettings.ts";
import { projectOperations, workspaceOperations } from "./projects.ts";
import { initializeDatabase } from "./schema.ts";
import { createSecretStore, type SecretStore } from "./secrets.ts";
import { settingsOperations } from "./settings.ts";
import { threadOperations } from "./threads.ts";

/**
 * Everything that the application remembers. All operations are synchronous and stand alone: they may be taken out of
 * the record and handed on, `{ getProject: repository.getProject }`.
 */
export type Repository = ReturnType<typeof createRepository>;

function createRepository(database: DatabaseSync, paths: AppPaths, secrets: SecretStore) {
  const workspaces = workspaceOperations(database);
  const projects = projectOperations(database, workspaces);
  const settings = settingsOperations(database, secrets);
  const { forgetThread, ...messages } = messageOperations(database, paths.threadsDir);
  const changes = database.prepare("SELECT total_changes() AS count");
  return {
    ...settings,
    ...workspaces,
    ...projects,
    ...projectSettingsOperations(database, { ...projects, ...settings }),
    ...threadOperations(database, forgetThread),
    ...messages,
    ...orchestrationOperations(database),
    ...checkOperations(database),

    /** Where a thread keeps its files; creates the folder. */
    getThreadStoragePaths: (threadId: string): ThreadDataPaths => getThreadDataPath(paths.threadsDir, threadId),

    /** Grows with every change: as long as it is the same, what somebody has read is right. */
    changeCount: () => Number(changes.get()!.count),

    /** Writes what is pending and lets go of the database. Nothing else may be called afterwards. */
    async close(): Promise<void> {
      await messages.flushPendingFileWrites();
      if (database.isOpen) database.close();
    },
  };
}

/** Opens the data folder, creating what is missing. */
export function openRepository(userData: string, secrets: SecretStore = createSecretStore(userData)): Repository {
  const paths = createAppPaths(userData);
  return createRepository(initializeDatabase(paths.dbPath), paths, secrets);
}
