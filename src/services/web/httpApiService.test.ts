/*
 * Runs the HTTP API service on real loopback ports and checks what comes of its settings: the
 * reported state, the pairing status, the stored settings and the answers to live requests. The
 * order of steps matters, because the service queues its changes and leaves a running server alone
 * while host and wanted port stay the same. The last test needs no server and feeds loose values
 * to `readHttpSettings`.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { HttpApiService } from "./httpApiService.ts";
import { readHttpSettings } from "./settings.ts";
import { ask, startService } from "./testing.ts";

/** Somebody else's server; gives its port back when closed. */
async function occupyPort(port = 0) {
  const server = createServer((_request, response) => response.end("taken")).listen(port, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  return server;
}

const portOf = (server: { address(): unknown }) => (server.address() as AddressInfo).port;

test("follows the settings: another token works at once, another port after a restart, off means off", async () => {
  const { apply, service, token } = await startService();
  const first = service.getState();
  expect(first).toMatchObject({ enabled: true, listening: true, urls: [`http://127.0.0.1:${first.port}`] });
  // Port 0 is the wanted port here, so the live place matches and its URLs carry the bound port.
  // 99,999 is cut to 65,535, matches no place, and gets a URL without anything listening there.
  expect(service.getReachableUrls({ port: 0 })).toEqual(first.urls);
  expect(service.getReachableUrls({ port: 99_999 })).toEqual(["http://127.0.0.1:65535"]);
  const { code } = service.createPairingCode();

  // Only the token differs, so `#apply` swaps the settings and returns before it touches the
  // listener.
  await apply({ token: "other" });
  expect(service.getState()).toEqual(first);
  const statusFor = async (given: string) =>
    (await ask(service.getState().port, "GET", "/api/projects", { headers: { "X-Tamsel-Token": given } })).status;
  expect([await statusFor(token), await statusFor("other")]).toEqual([401, 200]);

  const free = await occupyPort();
  const port = portOf(free);
  free.close();
  await apply({ port });
  expect(service.getState()).toMatchObject({ port, listening: true });
  // A restart stops and starts the listener but keeps the code; switching the service off, as
  // below, drops it.
  expect(service.getPairingStatus().code).toBe(code);
  await expect(ask(first.port, "GET", "/")).rejects.toThrow("ECONNREFUSED");

  await apply({ enabled: false, port });
  expect(service.getState()).toMatchObject({ enabled: false, listening: false, port, urls: [] });
  expect(service.getPairingStatus()).toMatchObject({ available: false, code: null });
  expect(service.createPairingCode()).toMatchObject({ available: false, code: null });
});

test("a taken port is told honestly, holds up nothing, and is tried again", async () => {
  const { apply, service } = await startService();
  const { code } = service.createPairingCode();
  const taken = await occupyPort();
  const port = portOf(taken);
  // Both are queued before the first has failed. `#enqueue` swallows that rejection for the second
  // call, which finds no place and so tries the port itself.
  const [failed, next] = [apply({ port }), apply({ port, token: "next" })];
  await expect(failed).rejects.toThrow("EADDRINUSE");
  await expect(next).rejects.toThrow("EADDRINUSE");
  expect(service.getState()).toMatchObject({ enabled: true, listening: false, port, urls: [] });
  expect(service.createPairingCode()).toMatchObject({ available: false, code: null });
  // `createPairingCode` handed out nothing but left the earlier code alone, and so did the failed
  // starts.
  expect(service.getPairingStatus().code).toBe(code);

  // Read at each bind, so it must be set while `apply` runs. With port 5000 taken, 5001 to 5010
  // would be tried in turn.
  vi.stubEnv("TAMSEL_DEV_ALLOW_HTTP_API_PORT_FALLBACK", "1");
  await apply({ port });
  vi.unstubAllEnvs();
  const moved = service.getState();
  expect(moved.port).toBeGreaterThan(port);
  expect(moved.port).toBeLessThanOrEqual(port + 10);
  expect(service.getReachableUrls({ port })).toEqual([`http://127.0.0.1:${moved.port}`]);

  // Without this stop, `apply` would find the same host and wanted port and stay on the fallback
  // port.
  await service.close();
  taken.close();
  await apply({ port });
  expect(service.getState()).toMatchObject({ port, listening: true });
});

test("stops in time with requests that never end, and listens again at the next start", async () => {
  const { repository, service } = await startService();
  const half = connect(service.getState().port, "127.0.0.1");
  half.on("error", () => {});
  // One of nine promised bytes is sent. With no live code the exchange answers before it reads the
  // body, so data comes back while the request is still unfinished.
  half.write("POST /api/pairing/exchange HTTP/1.1\r\nHost: x\r\nContent-Length: 9\r\n\r\n{");
  const idle = connect(service.getState().port, "127.0.0.1");
  idle.on("error", () => {});
  await Promise.all([once(half, "data"), once(idle, "connect")]);
  const start = performance.now();
  await service.close();
  // Connections still open after 1.5 seconds are cut; the rest is room for a slow machine.
  expect(performance.now() - start).toBeLessThan(4000);
  expect(service.getState()).toMatchObject({ enabled: false, listening: false });
  expect(repository.getSettings().httpApi.enabled).toBe(true);
});

test("pairing and revoking write the list of browsers and nothing else", async () => {
  const { pair, repository, service } = await startService();
  // Written past the service, which still runs with its old port and token. If pairing saved those
  // along with the session, 4000 and "newer" would be lost.
  repository.setSettings({ httpApi: { port: 4000, token: "newer" } });
  await pair();
  const [session] = service.getPairingStatus().activeSessions;
  const stored = () => repository.getSettings().httpApi;
  expect(stored()).toMatchObject({ enabled: true, port: 4000, token: "newer", sessionTokens: [session] });
  await service.close();
  service.removeSession(session!.tokenHint);
  expect(stored()).toMatchObject({ enabled: true, port: 4000, token: "newer", sessionTokens: [] });
});

test("an enabled service without a token gets one", async () => {
  const { repository, service } = await startService();
  await service.close();
  repository.setSettings({ httpApi: { enabled: false, token: "" } });
  // Enabled with an empty token, the service writes the settings to the store and goes on with
  // what comes back, so both hold the same new token.
  await service.applySettings({ httpApi: { ...repository.getSettings().httpApi, enabled: true } });
  const { token } = repository.getSettings().httpApi;
  expect(token).toMatch(/^[0-9a-f]{48}$/);
  const headers = { Authorization: `Bearer ${token}` };
  expect((await ask(service.getState().port, "GET", "/api/projects", { headers })).status).toBe(200);
});

test("stored browsers are read with care: old forms, gaps and expired ones", async () => {
  const { repository } = await startService();
  const times = { createdAt: "2020-01-01", lastSeenAt: 1.6e12, expiresAt: "2999-01-01T00:00:00.000Z" };
  // Two of the eight survive: the first, and the one with a raw token in place of a hash. A past
  // expiry, an empty hint, a last visit at 0 or a missing hash rules an entry out.
  const sessionTokens = [
    { ...times, tokenHash: " a ", tokenHint: "first", userAgent: " Phone " },
    { ...times, token: "raw token", tokenHint: "old form" },
    { ...times, tokenHash: "b", tokenHint: "expired", expiresAt: "2020-01-02" },
    { ...times, tokenHash: "c", tokenHint: "" },
    { ...times, tokenHash: "d", tokenHint: "no time", lastSeenAt: 0 },
    { ...times, tokenHint: "no hash" },
    null,
    "text",
  ];
  repository.setSettings({ httpApi: { sessionTokens: sessionTokens as never } });
  const sessionManager = { sendInput: vi.fn(), withRunState: vi.fn() };
  const service = new HttpApiService({ repository, sessionManager });
  const hints = service.getPairingStatus().activeSessions.map(({ tokenHint }) => tokenHint);
  expect(hints).toEqual(["first", "old form"]);
  expect(JSON.stringify(repository.getSettings())).not.toContain("raw token");
  // The raw token still names its session, though the settings no longer contain it.
  expect(service.removeSession("raw token")).toBe(true);
});

test("settings of any kind become complete ones", () => {
  const complete = { enabled: false, host: "0.0.0.0", port: 3210, token: "" };
  // Each field is judged alone, and an unusable one gets its default: the text "80" gives 3210.
  // The text "false" counts as true because it isn't empty, and 80.9 loses its fraction.
  const cases: [unknown, object][] = [
    [undefined, {}],
    ["text", {}],
    [
      { enabled: "false", host: " ::1 ", port: 80.9, token: " t " },
      { enabled: true, host: "::1", port: 80, token: "t" },
    ],
    [{ enabled: 0, host: " ", port: "80", token: 5 }, {}],
    [{ port: -1 }, { port: 0 }],
    [{ port: 70_000 }, { port: 65_535 }],
  ];
  for (const [given, expected] of cases) expect(readHttpSettings(given)).toEqual({ ...complete, ...expected });
});
