/*
 * Tests how the web client reaches a browser: from built files, as a notice when none are built,
 * or relayed from a development server. The first three tests send real requests to a service from
 * `startService`; the last calls the folder search directly. Each lays out its files in temporary
 * folders, and most run through a table of cases. Several cases hold bait, such as files beside
 * the client's folder or a second server, to show that nothing leaks out or strays.
 */
import { once } from "node:events";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder, writeFiles } from "../../../test/support/repositories.ts";
import { startService } from "./testing.ts";
import { resolveServiceClientRootPath } from "./webAssetPaths.ts";

test("hands out the built files, the client's page for its own addresses, and nothing beside them", async () => {
  const folder = temporaryFolder();
  // `client-secrets` begins with the name of the served folder, so comparing paths by bare prefix
  // would let it through. `key` lies right beside the folder.
  writeFiles(folder, {
    "client/index.html": "<p>page</p>",
    "client/assets/a b+c.JS": "script",
    "client/data": "data",
    "client-secrets/key": "secret",
    key: "secret",
  });
  // The spaces and the closing slash are deliberate: the root has to work in spite of them.
  const { ask } = await startService({ webClient: { staticRoot: ` ${join(folder, "client")}/ ` } });
  const html = "text/html; charset=utf-8";
  const brief = "public, max-age=300";
  const page = [200, html, "no-store", "<p>page</p>"];
  // The undefined third member means that the answer carries no Cache-Control header.
  const fails = (status: number, error: string) => [
    status,
    "application/json; charset=utf-8",
    undefined,
    JSON.stringify({ error }),
  ];
  const missing = fails(404, "Not found.");
  const outside = fails(403, "Forbidden.");
  const script = [200, "text/javascript; charset=utf-8", brief, "script"];
  // "/threads/5" is no file, so it gets the page unless an Accept header leaves HTML out. "/x/../"
  // is resolved when the URL is parsed, but in "/..%2Fkey" the encoded slash hides the dots until
  // decoding, after which the path points beside the folder: 403. "/..%2fclient%2fdata" leaves and
  // comes back, and is served because its final place counts. "%" and "%ff" can't be decoded at
  // all.
  const cases: [path: string, expected: unknown[], accept?: string][] = [
    ["/", page, "application/json"],
    ["/index.html?x=1", page],
    ["/threads/5", page],
    ["/threads/5", page, "image/png, */*"],
    ["/threads/5", missing, "application/json"],
    ["/threads/5", missing, ""],
    ["/assets", page],
    ["/assets/a%20b+c.JS", script],
    ["/%2F%2Fassets/a%20b+c.JS?v=2", script],
    ["/x/../assets/a%20b+c.JS", script],
    ["/data", [200, "application/octet-stream", brief, "data"]],
    ["/assets/gone.js", missing],
    ["/..%2Fkey", outside],
    ["/%2e%2e%2fclient-secrets/key", outside],
    ["/assets/..%2f..%2fkey", outside],
    ["/..%2fclient%2fdata", [200, "application/octet-stream", brief, "data"]],
    ["/%", fails(400, "Invalid path.")],
    ["/%ff", fails(400, "Invalid path.")],
    ["/data%00.js", missing],
  ];
  for (const [path, expected, accept] of cases) {
    // Without a given value no Accept header is sent, which differs from an empty one: for
    // "/threads/5" the first gets the page, the second 404.
    const { status, headers, text } = await ask("GET", path, {
      headers: accept === undefined ? {} : { Accept: accept },
    });
    // The path stands on both sides so that a failure shows which case it was.
    expect([path, status, headers["content-type"], headers["cache-control"], text]).toEqual([path, ...expected]);
    expect(headers).toMatchObject({ "x-frame-options": "DENY", "x-content-type-options": "nosniff" });
  }
  // HEAD reports the 4 bytes of "data" without sending them.
  expect(await ask("HEAD", "/data")).toMatchObject({ status: 200, text: "", headers: { "content-length": "4" } });
  expect(await ask("POST", "/")).toMatchObject({ status: 404, json: { error: "Not found." } });
});

test("says how to build a client that isn't there", async () => {
  const folder = temporaryFolder();
  writeFiles(folder, { "a.js": "script" });
  // No source, a blank root and a folder without `index.html` count alike. Even `a.js`, which
  // exists in the last one, isn't handed out.
  for (const webClient of [undefined, { staticRoot: " " }, { staticRoot: folder }]) {
    const { ask } = await startService({ webClient });
    const page = await ask("GET", "/a.js");
    expect(page).toMatchObject({ status: 503, headers: { "cache-control": "no-store" } });
    expect(page.text).toContain("<h1>Vantorel Web is unavailable</h1>");
    const json = await ask("GET", "/a.js", { headers: { Accept: "application/json" } });
    expect(json).toMatchObject({
      status: 503,
      headers: { "cache-control": "no-store" },
      json: { error: expect.stringContaining("Build the") },
    });
  }
});

test("relays the development server's answers, and never asks another one", async () => {
  const listen = async (answer: (request: IncomingMessage, response: ServerResponse) => void) => {
    // Port 0 gives each server a free port, and with it an origin of its own.
    const server = createServer(answer).listen(0, "127.0.0.1");
    await once(server, "listening");
    onTestFinished(() => void server.close());
    return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  };
  // Whatever reaches the second server is noted here; it must still be empty at the end.
  const strayed: unknown[] = [];
  const elsewhere = await listen((request, response) => {
    strayed.push(request.url);
    response.end("elsewhere");
  });
  const asked: IncomingMessage[] = [];
  const dev = await listen((request, response) => {
    asked.push(request);
    // The relay follows this one itself, as it stays on the same origin.
    if (request.url === "/moved") return void response.writeHead(302, { Location: "/new?x" }).end();
    // Another port is another origin, so this redirect goes to the browser unfollowed.
    if (request.url === "/away") return void response.writeHead(302, { Location: `${elsewhere}/x` }).end();
    const status = request.url === "/gone" ? 404 : 200;
    // `fetch` unpacks the body, so passing on "gzip" would make a browser unpack plain text.
    response.writeHead(status, { "Content-Encoding": "gzip", "Set-Cookie": ["a=1", "b=2"], "X-Own": "yes" });
    response.end(gzipSync(`dev ${request.url}`));
  });
  // The address has a path, query and fragment to show that the request's own replace them, and a
  // `staticRoot` to show that the development server comes first.
  const { ask, pair } = await startService({ webClient: { devServerUrl: `${dev}/base?q#f`, staticRoot: "/" } });
  const headers = { Cookie: await pair(), Authorization: "Bearer x", Accept: "" };
  const answer = await ask("GET", "/src/main.ts?t=1", { headers });
  expect(answer).toMatchObject({
    status: 200,
    text: "dev /src/main.ts?t=1",
    headers: { "x-own": "yes", "set-cookie": ["a=1", "b=2"] },
  });
  expect(answer.headers).not.toHaveProperty("content-encoding");
  expect(asked[0]!.headers).toMatchObject({ accept: "" });
  expect(asked[0]!.headers).not.toHaveProperty("cookie");
  expect(asked[0]!.headers).not.toHaveProperty("authorization");

  const stranger = elsewhere.slice("http:".length);
  const cases: [path: string, status: number, text: string][] = [
    ["/gone", 404, "dev /gone"],
    ["/moved", 200, "dev /new?x"],
    ["/away", 302, ""],
    [`/.${stranger}/x`, 200, `dev ${stranger}/x`],
    ["/@fs/..%2f", 200, "dev /@fs/..%2f"],
  ];
  for (const [path, status, text] of cases) expect(await ask("GET", path)).toMatchObject({ status, text });
  expect(strayed).toEqual([]);
  expect(await ask("HEAD", "/x")).toMatchObject({ status: 200, text: "" });
  // The method is passed on, so HEAD isn't turned into GET.
  expect(asked.at(-1)!.method).toBe("HEAD");
});

test("finds the built client in the distribution, else in the source tree", () => {
  const packages = "repo/apps/desktop";
  // In turn: "renderer" has no "client" in its name. `http-client` without a page is passed over
  // for `WebClient`, whose capitals don't matter and which comes before the source tree. A file
  // called `client.txt` is no folder, and in the distribution a page must lie directly in the
  // client's folder. In the source tree it must lie in `dist`, so `a-client` is skipped.
  const cases: [files: string[], client: string | null][] = [
    [["dist/renderer/index.html"], null],
    [["dist/http-client/x", "dist/WebClient/index.html", `${packages}/http-client/dist/index.html`], "dist/WebClient"],
    [
      ["dist/client.txt", "dist/client/dist/index.html", `${packages}/http-client/dist/index.html`],
      `${packages}/http-client/dist`,
    ],
    [[`${packages}/a-client/index.html`, `${packages}/b-client/dist/index.html`], `${packages}/b-client/dist`],
  ];
  for (const [files, client] of cases) {
    const folder = temporaryFolder();
    // Empty files will do, as the search only looks at whether they exist.
    writeFiles(folder, Object.fromEntries(files.map((file) => [file, ""])));
    const found = resolveServiceClientRootPath({ distRoot: join(folder, "dist"), repoRoot: join(folder, "repo") });
    expect(found).toBe(client && join(folder, client));
  }
});
