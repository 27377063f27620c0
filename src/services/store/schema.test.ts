/*
 * Checks how the store's folder and database are opened: file modes, the upgrade of an older
 * database, and the cases where opening must fail. Older and broken databases are made by closing
 * a fresh store and changing its file directly. The last case starts a second process, to show
 * that the lock works between programs.
 */
import { readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { describe, expect, it, onTestFinished } from "vitest";
import { run } from "../../utils/run.ts";
import { openRepository } from "./repository.ts";
import { memorySecrets, temporaryRepository } from "./testing.ts";

const created = () => {
  const temporary = temporaryRepository();
  onTestFinished(temporary.remove);
  return { ...temporary, path: join(temporary.userData, "tamsel.db") };
};

/** Changes a closed store by hand. */
function edit(path: string, sql: string): void {
  // Works only after the store is closed, since an open one keeps the file locked.
  const database = new DatabaseSync(path);
  database.exec(sql);
  database.close();
}

describe("data folder", () => {
  it("starts with a default workspace, readable by its user alone", async () => {
    const { repository, userData } = created();
    expect(repository.listWorkspaces()).toMatchObject([{ name: "Default", icon: "grid", color: "#64748b" }]);
    const project = repository.createProject({ name: "App", path: "/app" });
    const thread = repository.createThread({ projectId: project.id, title: "Talk" });
    repository.appendMessage({ threadId: thread.id, role: "user", content: "secret" });
    // Message logs are written later than the call that appends them; without this wait the events
    // file might not exist yet when its mode is read.
    await repository.flushPendingFileWrites();
    if (process.platform === "win32") return;
    const { threadDir, eventsPath } = repository.getThreadStoragePaths(thread.id);
    const files = ["tamsel.db", "tamsel.db-wal"].map((name) => join(userData, name));
    // The mask drops the bits for the file type: 0o100600 becomes "600".
    const mode = (path: string) => (statSync(path).mode & 0o777).toString(8);
    expect([...files, eventsPath].map(mode)).toEqual(["600", "600", "600"]);
    expect([userData, join(userData, "threads"), threadDir].map(mode)).toEqual(["700", "700", "700"]);
  });

  it("brings an older database up to date", async () => {
    const { repository, path, open } = created();
    const workspace = repository.listWorkspaces()[0]!;
    const project = repository.createProject({ name: "App", path: "/app" });
    const [quiet, busy] = ["quiet", "busy"].map((title) => repository.createThread({ projectId: project.id, title }));
    // Later than the times of the threads themselves, so it is sure to decide their order.
    const ts = "2030-01-01T00:00:00.000Z";
    repository.appendMessage({ threadId: busy!.id, role: "assistant", content: "old answer", ts });
    await repository.close();
    // Index and trigger go first, because SQLite won't drop a column that they still use. Version
    // 0 makes the next opening work out the last message times anew.
    edit(
      path,
      `DROP INDEX idx_projects_workspace_updated; DROP TRIGGER message_events_last_message;
       ALTER TABLE projects DROP COLUMN workspace_id; ALTER TABLE projects DROP COLUMN color;
       ALTER TABLE message_events DROP COLUMN turn_id; ALTER TABLE threads DROP COLUMN last_message_at;
       PRAGMA user_version = 0;`,
    );
    const upgraded = open();
    expect(upgraded.getProject(project.id)).toEqual({ ...project, workspaceId: workspace.id, color: "#64748b" });
    // Puts busy first, which needs its last message time to be recovered from the stored message.
    expect(upgraded.listThreads().map(({ id }) => id)).toEqual([busy!.id, quiet!.id]);
    expect(upgraded.listThreads()[0]!.updatedAt).toBe(ts);
  });
});

describe("a database that can't be used", () => {
  it.each([
    ["is damaged", (path: string) => writeFileSync(path, "no database, ".repeat(500)), "it is damaged"],
    [
      "comes from a newer program",
      (path: string) => edit(path, "PRAGMA user_version = 99"),
      "a newer Vantorel wrote it",
    ],
  ])("is refused untouched when it %s", async (_, spoil, reason) => {
    const { repository, path, userData } = created();
    await repository.close();
    spoil(path);
    // Read after the damage is done, so the comparison covers just what the refused opening does.
    const before = readFileSync(path);
    expect(() => openRepository(userData, memorySecrets())).toThrow(`The database ${path} can't be opened: ${reason}`);
    expect(readFileSync(path).equals(before)).toBe(true);
  });

  it("is refused while another process holds it", async () => {
    // This store stays open during the test and so holds the lock that the second process runs
    // into.
    const { userData } = created();
    const script = `import { openRepository } from ${JSON.stringify(join(import.meta.dirname, "repository.ts"))};
      openRepository(process.argv[1]);`;
    // With -e there is no script path among the arguments, so the folder arrives as argv[1].
    const second = await run(process.execPath, ["--input-type=module", "-e", script, userData]);
    expect(second.code).toBe(1);
    expect(second.stderr).toContain("another program uses it, probably a second Vantorel");
  });
});
