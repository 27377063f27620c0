/*
 * Checks over HTTP who gets past the gate of the web service. Each test starts its own service;
 * ask sends just the headers it is given, askAs serves where the request is to be let in, and raw
 * sockets carry request lines that must arrive exactly as written. Credentials are tried on every
 * API route, then odd spellings of paths, then bodies around the size limit.
 */
import { connect } from "node:net";
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { gitRoutes, projectRoutes } from "./projectRoutes.ts";
import { startService } from "./testing.ts";
import { threadRoutes } from "./threadRoutes.ts";

/** Every route of the API as requests about the given project and thread. */
function everyRoute(projectId: string, threadId: string): [method: string, path: string][] {
  // Keys have the form "METHOD /path". ":id" becomes the project's id below /projects and the
  // thread's id elsewhere, so the requests name records that exist.
  return Object.keys({ ...projectRoutes, ...gitRoutes, ...threadRoutes }).map((route) => {
    const [method, path] = route.split(" ");
    return [method!, `/api${path!.replace(":id", path!.startsWith("/projects") ? projectId : threadId)}`];
  });
}

test("no route answers a stranger, a page from elsewhere or one from another port of the same host", async () => {
  const { ask, pair, project, repository, service, thread, token } = await startService();
  const cookie = await pair();
  const { port } = service.getState();
  const own = `127.0.0.1:${port}`;
  // Each entry fails for its own reason. A wrong Bearer value hides the right X-Tamsel-Token,
  // since presentedToken looks no further, and "same-site" outweighs an Origin that matches.
  const intruders: Record<string, string>[] = [
    {},
    { Cookie: cookie.replace(/.$/, "x") },
    { Cookie: cookie.toUpperCase() },
    { "X-Tamsel-Token": `${token}0` },
    { Authorization: `bearer ${token}` },
    { Authorization: "Bearer wrong", "X-Tamsel-Token": token },
    { Cookie: cookie, Origin: "https://elsewhere.example" },
    { Cookie: cookie, Origin: `http://127.0.0.1:${port + 1}` },
    { Cookie: cookie, Origin: "null" },
    { Cookie: cookie, Origin: `http://${own}`, "Sec-Fetch-Site": "same-site" },
  ];
  // Holds fields for several routes at once, so a handler that ran by mistake would have something
  // to act on; the thread list compared below would show a changed thread.
  const body = { input: "rm -rf /", title: "Taken over", archived: true, projectId: project.id, branch: "main" };
  const routes = [...everyRoute(project.id, thread.id), ["POST", "/api"], ["GET", "/api/pairing/exchange"]] as const;
  // The route tables give 16 and the two extra paths make 18; a new route has to raise this
  // number.
  expect(routes.length).toBe(18);
  for (const [method, path] of routes) {
    for (const headers of intruders) {
      const { status, text } = await ask(method, path, { headers, body });
      expect({ method, path, headers, status, text }).toMatchObject({ status: 401, text: '{"error":"Unauthorized."}' });
    }
  }
  expect(repository.listThreads({ includeArchived: true })).toEqual([thread]);

  const allowed: Record<string, string>[] = [
    { Cookie: `a=b; ${cookie}` },
    { Cookie: cookie, Origin: `http://${own}` },
    { Cookie: cookie, "Sec-Fetch-Site": "same-origin" },
    { Authorization: `Bearer ${token} `, Origin: "https://elsewhere.example" },
    { Cookie: "vantorel_web_session=gone", "X-Tamsel-Token": token },
  ];
  for (const headers of allowed) expect(await ask("GET", "/api/projects", { headers })).toMatchObject({ status: 200 });
});

test("no spelling of a path leads past the gate", async () => {
  const { project, service, thread } = await startService();
  const { port } = service.getState();
  /** The bare answer to a request line that no client would write. */
  async function send(line: string, ...headers: string[]): Promise<string> {
    const socket = connect(port, "127.0.0.1");
    // The two empty strings end the header block with a blank line, and "Connection: close" lets
    // text() finish instead of waiting on an open connection.
    socket.end([`${line} HTTP/1.1`, "Connection: close", ...headers, "", ""].join("\r\n"));
    return text(socket);
  }
  const refused = [
    "/api//projects/",
    "/x/../api/projects",
    "/%2e%2e/api/projects",
    "\\api\\projects",
    "http://elsewhere.example/api/projects",
    "/api/pairing/exchange/../../projects",
    `/api/threads/${thread.id}/messages?x=/api/pairing/exchange`,
    "/api?/__tamsel/bootstrap",
  ];
  for (const path of refused) {
    expect(`${path} ${await send(`GET ${path}`, "Host: x")}`).toMatch(/ (HTTP\/1.1 401|HTTP\/1.1 400 Bad Request)/);
  }
  const elsewhere = ["/API/projects", "/%61pi/projects", "//api/projects", "/api%2Fprojects", "/apix", "*", "/"];
  for (const path of elsewhere) {
    const answer = await send(`GET ${path}`, "Host: x");
    expect(`${path} ${answer}`).toMatch(/ HTTP\/1.1 (503|400)/);
    expect(answer).not.toContain(project.name);
  }
  expect(await send("GET /api/projects", "Host: x", "Upgrade: websocket", "Connection: Upgrade")).toMatch(
    /^HTTP\/1.1 401/,
  );
  expect(await send("GET /api/projects")).toMatch(/^HTTP\/1.1 401/);
  expect(await send("GET /api/projects", "Host:")).toMatch(/^HTTP\/1.1 500/);
  // With the s flag the lookahead scans all following lines, so any access-control header fails
  // the test; without one, browsers deny other origins the preflight.
  expect(await send("OPTIONS /api/projects", "Host: x")).toMatch(/^HTTP\/1.1 204 No Content\r\n(?!.*access-control)/is);
});

test("a body that is too large is refused with an answer, whoever sends it", async () => {
  const { ask, askAs, project, service, thread } = await startService();
  const body = JSON.stringify({ input: "x".repeat(8 * 2 ** 20) });
  // Only the routes matched here are expected to find the body too large; the others are checked
  // just for the 401.
  const reading = /threads$|PATCH|archive|prompt|steer|review|checkout/;
  for (const [method, path] of everyRoute(project.id, thread.id).filter(([method]) => method !== "GET")) {
    expect(await ask(method, path, { body })).toMatchObject({ status: 401 });
    if (!reading.test(`${method} ${path}`)) continue;
    expect(await askAs(method, path, body)).toMatchObject({
      status: 500,
      json: { error: "Request body is too large." },
    });
  }
  service.createPairingCode();
  expect(await ask("POST", "/api/pairing/exchange", { body })).toMatchObject({ status: 500 });
  expect(service.getPairingStatus().code).not.toBeNull();

  // frame is 12, the length of {"input":""}, so 1,048,564 spaces make a body of exactly 2 ** 20
  // bytes. That is still read and fails only as blank input, while one more space is too large.
  const frame = JSON.stringify({ input: "" }).length;
  const largest = JSON.stringify({ input: " ".repeat(2 ** 20 - frame) });
  const prompt = `/api/threads/${thread.id}/prompt`;
  expect(await askAs("POST", prompt, largest)).toMatchObject({ status: 400, json: { error: "input is required." } });
  expect(await askAs("POST", prompt, `${largest} `)).toMatchObject({ status: 500 });
});
