import { randomBytes } from "node:crypto";
import type { DatabaseSync } from "node:sqlite";
import { DEFAULT_HOST, defaultAppSettings } from "../../shared/defaults.ts";
import { harnessIdList } from "../../shared/harness/lookups.ts";
import { asObject, parseJson } from "../../shared/loose.ts";
import type { AppSettings, AppSettingsUpdate } from "../../shared/records/index.ts";
import type { SecretStore } from "./secrets.ts";
import { now } from "./sql.ts";

const KEY = "app_settings";

/** The given fields over the stored ones. An absent or empty field is no wish to clear it. */
function overlay<Fields extends object>(stored: Fields, given: unknown): Fields {
  const fields = Object.entries(asObject(given) ?? {}).filter(([, value]) => value != null);
  return { ...stored, ...Object.fromEntries(fields) };
}

/** Fills gaps with the defaults; unknown fields stay, no value is refused. */
function normalize(given: object): AppSettings {
  const settings = overlay(structuredClone(defaultAppSettings) as AppSettings, given);
  const harnesses = overlay({ ...defaultAppSettings.harnessSettings }, settings.harnessSettings);
  const overrides = { ...asObject(settings.binaryOverrides) } as AppSettings["binaryOverrides"];
  for (const id of harnessIdList) {
    const older = overrides[id] ? { binaryOverride: overrides[id] } : {};
    harnesses[id] = overlay(older, harnesses[id]);
    if (harnesses[id].binaryOverride === undefined) delete overrides[id];
    else overrides[id] = harnesses[id].binaryOverride;
  }
  return {
    ...settings,
    harnessSettings: harnesses,
    binaryOverrides: overrides,
    envVars: { ...asObject(settings.envVars) } as Record<string, string>,
    httpApi: { ...overlay({ ...defaultAppSettings.httpApi }, settings.httpApi), host: DEFAULT_HOST },
    codexDefaults: overlay({ ...defaultAppSettings.codexDefaults }, settings.codexDefaults),
  };
}

/**
 * What a page may write of an update. The list of paired browsers belongs to the HTTP service, and a blank token in a
 * page's draft is only one that the page never saw: written back, they would revive a revoked browser or lock out all.
 */
export function withoutServiceFields(update: AppSettingsUpdate): AppSettingsUpdate {
  if (!update.httpApi) return update;
  const { sessionTokens: _, token, ...httpApi } = update.httpApi;
  return { ...update, httpApi: token?.trim() ? { ...httpApi, token } : httpApi };
}

/** The application's one settings record. Its web access token lies in the secret store, never in the database. */
export function settingsOperations(database: DatabaseSync, secrets: SecretStore) {
  const select = database.prepare("SELECT value FROM settings WHERE key = ?");
  const setAside = database.prepare("UPDATE settings SET key = ? WHERE key = ?");
  const put = database.prepare(
    `INSERT INTO settings (key, value, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
  );
  let secretToken = secrets.read();

  function getSettings(): AppSettings {
    const row = select.get(KEY);
    const stored = row && asObject(parseJson(String(row.value)));
    if (row && !stored) {
      const key = `${KEY}.damaged.${now()}`;
      setAside.run(key, KEY);
      console.error(`The settings can't be read: the defaults apply. The damaged record is kept as "${key}".`);
    }
    const settings = normalize(stored ?? {});
    if (secretToken) settings.httpApi.token = secretToken;
    return settings;
  }

  return {
    /** A new record on every call: changing it changes nothing else. */
    getSettings,

    /** Nested records are merged field by field, `envVars` and `sessionTokens` are replaced as a whole. */
    setSettings(update: AppSettingsUpdate): AppSettings {
      const current = getSettings();
      const settings = normalize({
        ...overlay(current, update),
        harnessSettings: overlay(current.harnessSettings, update.harnessSettings),
        binaryOverrides: overlay(current.binaryOverrides, update.binaryOverrides),
        httpApi: overlay(current.httpApi, update.httpApi),
        codexDefaults: overlay(current.codexDefaults, update.codexDefaults),
      });
      const { httpApi } = settings;
      if (httpApi.enabled && !httpApi.token.trim()) httpApi.token = randomBytes(24).toString("hex");
      // The secret first: a failure in between loses no token.
      if (httpApi.token !== secretToken) secrets.write(httpApi.token);
      secretToken = httpApi.token;
      put.run(KEY, JSON.stringify({ ...settings, httpApi: { ...httpApi, token: "" } }), now());
      return settings;
    },
  };
}
