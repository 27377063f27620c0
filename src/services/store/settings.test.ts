/*
 * Runs the settings code against a real SQLite store in a temporary folder, with the web access
 * token held in memory. Where the stored form matters, a test closes the store, reads or rewrites
 * the raw rows over a second connection, and opens the same data again. The last group leaves
 * settings aside and drives the secret store alone with a fake keyring.
 */
import { existsSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { DatabaseSync } from "node:sqlite";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import { defaultAppSettings } from "../../shared/defaults.ts";
import { createSecretStore, type Keyring } from "./secrets.ts";
import { withoutServiceFields } from "./settings.ts";
import { memorySecrets, temporaryRepository } from "./testing.ts";

/**
 * Call it inside a running test, since the cleanup is tied to that test's end. The cleanup closes
 * whichever repository was opened last, so a test that reopens has nothing more to remove.
 */
const created = (secrets = memorySecrets()) => {
  const temporary = temporaryRepository(secrets);
  onTestFinished(temporary.remove);
  return temporary;
};

/** What really lies in the database of a closed store. */
function storedSettings(userData: string, replacement?: string) {
  const database = new DatabaseSync(join(userData, "tamsel.db"));
  if (replacement !== undefined) {
    // The values go in by position, so this line depends on the column order of the table.
    database.prepare("INSERT OR REPLACE INTO settings VALUES ('app_settings', ?, '')").run(replacement);
  }
  // The sorting puts `app_settings` before `app_settings.damaged.…`, which the test of the damaged
  // record relies on.
  const rows = database.prepare("SELECT key, value FROM settings ORDER BY key").all();
  database.close();
  return rows.map(({ key, value }) => [String(key), String(value)] as const);
}

const session = { tokenHash: "h", tokenHint: "a...b", createdAt: "1", lastSeenAt: "2", expiresAt: "3" };

describe("settings", () => {
  it("start with the defaults and hand out copies", () => {
    const { repository } = created();
    const settings = repository.getSettings();
    expect(settings).toEqual(defaultAppSettings);
    // One change at each depth: a shared nested object of the defaults would show up in the second
    // read.
    settings.envVars.CHANGED = "yes";
    settings.harnessSettings.codex.binaryOverride = "changed";
    settings.codexDefaults.model = "changed";
    expect(repository.getSettings()).toEqual(defaultAppSettings);
  });

  it("merge nested records and replace the environment", async () => {
    const { repository, reopen } = created();
    repository.setSettings({
      envVars: { OLD: "1" },
      codexDefaults: { model: "first" },
      httpApi: { port: 4000, host: "127.0.0.1" },
      harnessSettings: { codex: { binaryOverride: "/bin/codex" } },
    });
    // `theme: undefined` counts as not given, so the default theme stays in the expected record.
    repository.setSettings({ permissionMode: "always_ask", theme: undefined });
    const { codexDefaults, httpApi } = defaultAppSettings;
    const expected = {
      ...defaultAppSettings,
      permissionMode: "always_ask",
      envVars: { OLD: "1" },
      codexDefaults: { ...codexDefaults, model: "first" },
      httpApi: { ...httpApi, port: 4000 },
      harnessSettings: { codex: { binaryOverride: "/bin/codex" }, opencode: {}, gemini: {}, cursor: {} },
      binaryOverrides: { codex: "/bin/codex" },
    };
    expect((await reopen()).getSettings()).toEqual(expected);
  });

  it("clear a program override in both places, and read one of an older record", async () => {
    const { repository, userData, open } = created();
    repository.setSettings({ harnessSettings: { codex: { binaryOverride: "/bin/codex" } } });
    // An empty text passes the filter for absent fields, so it beats the stored "/bin/codex" and
    // is then copied into `binaryOverrides`. Were it dropped as absent, the old path would come
    // back from there.
    const cleared = repository.setSettings({ harnessSettings: { codex: { binaryOverride: "" } } });
    expect([cleared.harnessSettings.codex, cleared.binaryOverrides]).toEqual([{ binaryOverride: "" }, { codex: "" }]);
    await repository.close();
    // The older form knows only `binaryOverrides`: reading carries the path over to
    // `harnessSettings`, keeps the unknown field and replaces the null theme by the default.
    storedSettings(
      userData,
      JSON.stringify({ binaryOverrides: { gemini: "/bin/gemini" }, later: "kept", theme: null }),
    );
    expect(open().getSettings()).toMatchObject({
      harnessSettings: { gemini: { binaryOverride: "/bin/gemini" } },
      later: "kept",
      theme: "midnight",
    });
  });

  it("keep a damaged record aside", async () => {
    const { repository, userData, open } = created();
    await repository.close();
    storedSettings(userData, '{"theme": "da');
    const complaint = vi.spyOn(console, "error").mockImplementation(() => {});
    onTestFinished(() => complaint.mockRestore());
    const reopened = open();
    expect(reopened.getSettings()).toEqual(defaultAppSettings);
    reopened.setSettings({ theme: "linen" });
    await reopened.close();
    expect(storedSettings(userData)).toEqual([
      ["app_settings", expect.stringContaining("linen")],
      [expect.stringMatching(/^app_settings\.damaged\./), '{"theme": "da'],
    ]);
    // The first read renames the damaged row, so later reads find no row and have nothing to
    // complain about.
    expect(complaint).toHaveBeenCalledOnce();
  });

  it("take from a page neither paired browsers nor a blank token", () => {
    const { repository } = created();
    const { httpApi } = repository.setSettings({ httpApi: { enabled: true, sessionTokens: [session] } });
    // The blank token and the empty list are both dropped before the merge, so the stored token
    // and the paired browser survive while the port changes.
    const draft = { theme: "dawn" as const, httpApi: { enabled: true, port: 4000, token: " ", sessionTokens: [] } };
    const saved = repository.setSettings(withoutServiceFields(draft));
    expect(saved).toMatchObject({ theme: "dawn", httpApi: { ...httpApi, port: 4000 } });
    expect(withoutServiceFields({ httpApi: { token: "new" } })).toEqual({ httpApi: { token: "new" } });
  });
});

describe("web access token", () => {
  it("is made when needed and never lies in the database", async () => {
    const { repository, userData, reopen } = created();
    const { token } = repository.setSettings({ httpApi: { enabled: true } }).httpApi;
    // 24 random bytes in hex make 48 characters.
    expect(token).toMatch(/^[0-9a-f]{48}$/);
    const reopened = await reopen();
    expect(reopened.getSettings().httpApi.token).toBe(token);
    // The access is switched off in the same update: left enabled, the empty token would be
    // replaced by a new one.
    expect(reopened.setSettings({ httpApi: { enabled: false, token: "" } }).httpApi.token).toBe("");
    await reopened.close();
    expect(JSON.parse(storedSettings(userData)[0]![1]).httpApi.token).toBe("");
  });

  it("moves from an older record into the secret store with the next save", async () => {
    const secrets = memorySecrets();
    const { repository, userData, open } = created(secrets);
    await repository.close();
    storedSettings(userData, JSON.stringify({ httpApi: { token: "old" } }));
    const reopened = open();
    // Reading alone moves nothing: the token still comes from the record, and the secret store
    // stays empty until a save.
    expect([reopened.getSettings().httpApi.token, secrets.read()]).toEqual(["old", ""]);
    reopened.setSettings({ theme: "dawn" });
    expect([reopened.getSettings().httpApi.token, secrets.read()]).toEqual(["old", "old"]);
  });

  it("is not lost when the secret store fails", () => {
    const secrets = memorySecrets("good");
    const { repository } = created(secrets);
    // Replaced only after the store has read "good", so the failure hits the save. The secret is
    // written before the row, hence neither the token nor the theme changes.
    secrets.write = () => {
      throw new Error("disk full");
    };
    expect(() => repository.setSettings({ httpApi: { token: "new" }, theme: "dawn" })).toThrow("disk full");
    expect(repository.getSettings()).toMatchObject({ theme: "midnight", httpApi: { token: "good" } });
  });
});

describe("secret store", () => {
  class FakeKeyring implements Keyring {
    entry: string | null = null;
    locked = false;

    getPassword() {
      if (this.locked) throw new Error("locked");
      return this.entry;
    }
    setPassword(entry: string | null) {
      // Called only for its error when locked; deleting passes through here too, so a locked ring
      // refuses all three operations.
      this.getPassword();
      this.entry = entry;
    }
    deletePassword() {
      this.setPassword(null);
      return true;
    }
  }

  it("uses the keyring, and asks for it only when a token lies there", () => {
    // The repository itself goes unused, but opening it provides the folder that the secret store
    // writes to.
    const { userData } = created();
    const ring = new FakeKeyring();
    const openKeyring = vi.fn(() => ring);
    const secrets = createSecretStore(userData, openKeyring);
    expect(secrets.read()).toBe("");
    secrets.write("");
    expect(openKeyring).not.toHaveBeenCalled();
    secrets.write("token");
    // A second store shares no memory with the first; it learns from the file that the keyring
    // holds the token.
    expect(createSecretStore(userData, openKeyring).read()).toBe("token");
    expect(readFileSync(join(userData, "web-access.json"), "utf8")).not.toContain("token");
    secrets.write("");
    expect([ring.entry, secrets.read()]).toEqual([null, ""]);
  });

  it.each([
    ["no keyring answers", () => undefined],
    ["it stays locked", () => Object.assign(new FakeKeyring(), { locked: true })],
  ])("uses a file for its user alone when %s", (_, openKeyring) => {
    const { userData } = created();
    const file = join(userData, "web-access.json");
    createSecretStore(userData, openKeyring).write("token");
    expect(createSecretStore(userData, openKeyring).read()).toBe("token");
    // The mask strips the file type and leaves the permission bits, which Windows doesn't keep in
    // this form.
    if (process.platform !== "win32") expect(statSync(file).mode & 0o777).toBe(0o600);
    createSecretStore(userData, openKeyring).write("");
    expect(existsSync(file)).toBe(false);
  });
});
