import { DEFAULT_HOST, DEFAULT_HTTP_PORT } from "../../shared/defaults.ts";
import { asNumber, asObject, asString } from "../../shared/loose.ts";
import type { HttpApiSettings } from "../../shared/records/index.ts";

/** What the service follows. The paired browsers beside it are its own affair: see `Sessions`. */
export type HttpSettings = Omit<HttpApiSettings, "sessionTokens">;

/** Settings as the store or a page gives them, made complete. Port 0 lets the system choose one. */
export function readHttpSettings(given: unknown): HttpSettings {
  const { enabled, host, port, token } = asObject(given) ?? {};
  return {
    enabled: Boolean(enabled),
    host: asString(host) ?? DEFAULT_HOST,
    port: Math.min(Math.max(Math.floor(asNumber(port) ?? DEFAULT_HTTP_PORT), 0), 65_535),
    token: asString(token) ?? "",
  };
}
