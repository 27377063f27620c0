/*
 * Plays both sides of pairing against a running service: `knock` asks for the bootstrap data,
 * which makes the simulated desktop show a code, and `offer` sends a code to the exchange. The
 * codes the desktop has shown collect in `shown`, so a test can tell how often it was asked and
 * what a browser could have typed. Clocks are faked only in part, since the requests go over real
 * sockets.
 */
import { subscribe, unsubscribe } from "node:diagnostics_channel";
import { afterEach, expect, test, vi } from "vitest";
import { HttpApiService } from "./httpApiService.ts";
import { type Ask, ask, startService } from "./testing.ts";

const EXCHANGE = "/api/pairing/exchange";
const BOOTSTRAP = "/__tamsel/bootstrap";

afterEach(() => {
  vi.useRealTimers();
});

/** A service whose desktop shows codes as the application does. */
async function startWithDesktop(show: () => Promise<void> | void = () => {}) {
  const shown: string[] = [];
  const world = await startService({
    async onPairingPresentationRequested() {
      // Puts an await between the browser's wish and `createPairingCode`. The mark that a browser
      // asked must survive it, or each new code would set the count of wrong guesses back to 0.
      await Promise.resolve();
      const code = world.service.getPairingStatus().code ?? world.service.createPairingCode().code;
      if (!code) return;
      shown.push(code);
      await show();
    },
    // The exchange waits for this before it adds the session, which leaves time for a second
    // request with the same code to come in between.
    onPairingCompleted: () => new Promise((resolve) => setTimeout(resolve, 20)),
  });
  const knock = (options?: Ask, method = "GET") => world.ask(method, BOOTSTRAP, options);
  const offer = (code: unknown, headers?: Record<string, string>) =>
    world.ask("POST", EXCHANGE, { body: { code }, headers });
  return { ...world, shown, knock, offer };
}

/** Another six digits than the live code's. */
const wrong = (code: string) => String(code === "111111" ? 222_222 : 111_111);

test("a browser pairs by the shown code, stays in over restarts, and is out once revoked", async () => {
  const { ask: askHere, knock, offer, repository, service, shown, store } = await startWithDesktop();
  const hello = await knock();
  expect(hello).toMatchObject({
    status: 200,
    headers: { "cache-control": "no-store" },
    json: { appName: "Vantorel", apiBasePath: "/api", auth: { tokenConfigured: true, pairingSupported: true } },
  });
  expect(shown).toEqual([expect.stringMatching(/^[1-9]\d{5}$/)]);

  const digits = shown[0]!;
  const typed = ` ${digits.slice(0, 3)}\t${digits.slice(3)}\n`;
  const headers = { "User-Agent": " Phone ", "X-Forwarded-For": " 10.0.0.7 , 10.0.0.1" };
  const paired = await offer(typed, headers);
  expect(paired).toMatchObject({ status: 200, json: { ok: true } });
  // The pattern takes everything from the first "; " on, and its group hands that rest back as the
  // second element.
  const [cookie, attributes] = paired.headers["set-cookie"]![0]!.split(/; (.*)/s);
  expect(attributes).toMatch(/^Path=\/; HttpOnly; SameSite=Lax; Max-Age=2592000; Expires=\w{3}, \d\d .* GMT$/);
  const inside = { headers: { Cookie: cookie! } };
  expect((await askHere("GET", "/api/projects", inside)).status).toBe(200);

  const { activeSessions, code } = service.getPairingStatus();
  expect(code).toBeNull();
  expect(activeSessions).toMatchObject([{ ipAddress: "10.0.0.7", userAgent: "Phone" }]);
  const secret = cookie!.split("=")[1]!;
  expect(JSON.stringify(repository.getSettings())).not.toContain(secret);
  expect(repository.getSettings().httpApi.sessionTokens).toMatchObject([{ tokenHash: activeSessions[0]!.tokenHash }]);

  await service.close();
  const reopened = await store.reopen();
  const next = new HttpApiService({
    repository: reopened,
    sessionManager: { sendInput: vi.fn(), withRunState: vi.fn() },
  });
  // A new service stays off until settings are applied, whatever the store says. It can know the
  // browser only by the stored hash.
  await next.applySettings(reopened.getSettings());
  const again = () => ask(next.getState().port, "GET", "/api/projects", inside);
  expect((await again()).status).toBe(200);
  expect(next.removeSession("nobody")).toBe(false);
  expect(next.removeSession(activeSessions[0]!.tokenHash)).toBe(true);
  expect((await again()).status).toBe(401);
  expect(reopened.getSettings().httpApi.sessionTokens).toEqual([]);
  await next.close();
});

test("a code lets in one browser, for five minutes, and only from our own page", async () => {
  const { ask: askHere, offer, pair, service } = await startWithDesktop();
  const gone = { status: 410, json: { error: "No active pairing code. Generate a new code on the desktop app." } };
  // Broken JSON, yet the answer is 410: without a live code the body isn't read.
  expect(await askHere("POST", EXCHANGE, { body: "{" })).toMatchObject(gone);

  const { code } = service.createPairingCode();
  expect(await offer(Number(code))).toMatchObject({ status: 400, json: { error: "Pairing code is required." } });
  expect(await offer(wrong(code!))).toMatchObject({ status: 401, json: { error: "Invalid pairing code." } });
  // The second is the same host on another port, which is foreign too. Both are turned away before
  // the code is looked at, so it stays unspent.
  for (const Origin of ["https://elsewhere.example", "http://127.0.0.1:5173"]) {
    expect(await offer(code, { Origin })).toMatchObject({ status: 401, json: { error: "Unauthorized." } });
  }
  // The first to match spends the code before it waits for the desktop, so the other finds none.
  const both = await Promise.all([offer(code), offer(code)]);
  expect(both.map(({ status }) => status).sort()).toEqual([200, 410]);
  expect(service.getPairingStatus().activeSessions).toHaveLength(1);

  vi.useFakeTimers({ toFake: ["Date"] });
  const late = service.createPairingCode();
  // A code is already dead at the very millisecond of its expiry.
  vi.setSystemTime(Date.parse(late.expiresAt!));
  expect(await offer(late.code)).toMatchObject(gone);
  const Cookie = await pair();
  vi.setSystemTime(Date.now() + 30 * 24 * 3600 * 1000);
  expect((await askHere("GET", "/api/projects", { headers: { Cookie } })).status).toBe(401);
  expect(service.getPairingStatus()).toMatchObject({ code: null, activeSessions: [] });
});

test("having codes renewed gives no more guesses; only the desktop can go on", async () => {
  const { knock, offer, service, shown } = await startWithDesktop();
  vi.useFakeTimers({ toFake: ["Date"] });
  // Each round spends one wrong guess and then lets the code expire, so the next knock brings a
  // new one. The count runs on over all five codes, and the sixth knock shows nothing.
  for (let guess = 1; guess <= 5; guess++) {
    await knock();
    expect(shown).toHaveLength(guess);
    expect((await offer(wrong(shown.at(-1)!))).status).toBe(401);
    vi.setSystemTime(Date.now() + 5 * 60 * 1000);
  }
  await knock();
  expect(shown).toHaveLength(5);
  expect((await offer("123456")).status).toBe(410);

  // Called outside a browser's request, this sets the count back to 0. Four wrong guesses then
  // stay one below the limit, and the code lives on.
  const { code } = service.createPairingCode();
  for (let guess = 1; guess <= 4; guess++) await offer(wrong(code!));
  await knock();
  expect(shown.at(-1)).toBe(code);
  expect((await offer(code)).status).toBe(200);
});

test("only a browser that may see a code makes the desktop show one", async () => {
  const { ask: askHere, knock, pair, shown, token } = await startWithDesktop();
  // In turn: a request without a body to show, a browser already paired, one with the token, one
  // sent from another site, and one that used a foreign host name.
  const silent: [Ask, string?][] = [
    [{}, "HEAD"],
    [{ headers: { Cookie: await pair() } }],
    [{ headers: { "X-Tamsel-Token": token } }],
    [{ headers: { "Sec-Fetch-Site": "cross-site" } }],
    [{ headers: { Host: "rebound.example:3210" } }],
  ];
  for (const [options, method] of silent) expect((await knock(options, method)).status).toBe(200);
  expect((await askHere("GET", `${BOOTSTRAP}/`)).status).toBe(503);
  expect(shown).toEqual([]);
  // Each knock is awaited, so each has its own presentation, but all four find the same live code.
  for (const Host of ["localhost", "desk", "desk.local:80", "[::1]:3210"]) await knock({ headers: { Host } });
  expect(shown).toHaveLength(4);
  expect(new Set(shown).size).toBe(1);
});

test("browsers that ask at the same time share one window, and none waits for ever", async () => {
  const { knock, log, shown } = await startWithDesktop(() => new Promise(() => {}));
  let arrived = 0;
  const count = () => void arrived++;
  subscribe("http.server.request.start", count);
  // Must come before the knocks, so that the five-second limit is set on the faked clock.
  // `setImmediate` stays real and lets the loop below yield.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const waiting = [knock(), knock(), knock()];
  // A knock arriving after the time has moved on would start a second presentation, with a timer
  // that nobody advances.
  while (arrived < waiting.length) await new Promise(setImmediate);
  unsubscribe("http.server.request.start", count);
  vi.advanceTimersByTime(5000);
  expect((await Promise.all(waiting)).map(({ status }) => status)).toEqual([200, 200, 200]);
  expect(shown).toHaveLength(1);
  expect(log.at(-1)).toEqual(["Failed to present pairing code", new Error("The desktop took too long.")]);
});
