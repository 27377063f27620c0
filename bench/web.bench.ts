// What browsers wait for: lists and pages beside a bare server that sends the same bytes, and many of them at once.
import { type ChildProcess, fork } from "node:child_process";
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { Agent, createServer, get } from "node:http";
import type { AddressInfo } from "node:net";
import { PermissionEngine } from "../src/services/agent/permissionEngine.ts";
import { SessionManager } from "../src/services/agent/sessionManager.ts";
import { temporaryRepository } from "../src/services/store/testing.ts";
import { HttpApiService } from "../src/services/web/httpApiService.ts";
import type { Report } from "./run.ts";

const THREADS = 25;
const CLIENTS = 200;
const TEXT = "An answer of ordinary length, as an agent writes it between two commands. ".repeat(5);

const median = (times: number[]) => times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)]!;

/**
 * An order carries either `urls` or `polled`; with both, `urls` would win. It travels between the
 * processes as a message, so it holds plain data only.
 */
interface Order {
  headers: Record<string, string>;
  /** Asked one after the other, in turns. */
  urls?: string[];
  /** Asked by all clients at the same time. */
  polled?: string[];
}

/** Milliseconds per request, by address. A refused request is no number. */
type Times = number[][];

// The browsers live in a process of their own, as they would.
if (import.meta.main) {
  // Runs only in the forked process, where this file is the entry point. When `run.ts` imports it,
  // no listener is installed.
  process.on("message", async ({ headers, urls, polled }: Order) => {
    process.send!(urls ? await askInTurns(urls, headers) : await pollAtOnce(polled!, headers));
  });
}

/**
 * Gives one list per address, in the order of `urls`. The addresses alternate within a round, so
 * both servers meet the same conditions. Of 1,500 rounds the first 500 are dropped, which leaves
 * 1,000 times for each.
 */
async function askInTurns(urls: string[], headers: Record<string, string>): Promise<Times> {
  const times: Times = urls.map(() => []);
  for (let round = 0; round < 1500; round++) {
    for (const [index, url] of urls.entries()) {
      const start = performance.now();
      const text = await (await fetch(url, { headers })).text();
      // An answer with status 304 has no body, and parsing an empty text would throw.
      if (text) JSON.parse(text);
      // The first ones find a cold server.
      if (round >= 500) times[index]!.push(performance.now() - start);
    }
  }
  return times;
}

/**
 * Each client has an agent of its own, so none shares connections with another, and keeps them for
 * the next round. With two addresses, 200 clients make 400 requests at once. The lists returned
 * are by round here, not by address.
 */
async function pollAtOnce(urls: string[], headers: Record<string, string>): Promise<Times> {
  const agents = Array.from({ length: CLIENTS }, () => new Agent({ keepAlive: true }));
  const ask = (url: string, agent: Agent) =>
    new Promise<number>((resolve) => {
      const start = performance.now();
      // The body has to be drained with `resume`, or `end` would never come. The time therefore
      // covers the whole answer, not just its headers.
      get(url, { agent, headers }, (response) => {
        response
          .resume()
          .on("end", () => resolve(response.statusCode === 200 ? performance.now() - start : Number.NaN));
      }).on("error", () => resolve(Number.NaN));
    });
  const rounds: Times = [];
  for (let round = 0; round < 5; round++) {
    rounds.push(await Promise.all(agents.flatMap((agent) => urls.map((url) => ask(url, agent)))));
  }
  for (const agent of agents) agent.destroy();
  return rounds;
}

/**
 * Takes the next message as the answer to this order. Messages carry no id, so a second order must
 * wait until the first is answered.
 */
async function order(browsers: ChildProcess, wanted: Order): Promise<Times> {
  browsers.send(wanted);
  return (await once(browsers, "message"))[0];
}

export default async function measure(report: Report): Promise<void> {
  const store = temporaryRepository();
  const { repository } = store;
  const permissionEngine = new PermissionEngine(repository, "prompt_on_risk");
  const sessionManager = new SessionManager({ repository, permissionEngine, emit: () => {} });
  const service = new HttpApiService({ repository, sessionManager });
  // Port 0 lets the system choose a free one, which is why the address is read from the service's
  // state after the settings are applied.
  const { httpApi } = repository.setSettings({ httpApi: { enabled: true, port: 0 } });
  await service.applySettings({ httpApi: { ...httpApi, host: "127.0.0.1" } });
  const [address] = service.getState().urls;
  const headers = { "X-Tamsel-Token": httpApi.token };
  // Starts this same file again as the browsers' process, so that their work doesn't take time
  // from the event loop of the service under test.
  const browsers = fork(import.meta.filename);

  const project = repository.createProject({ name: "Bench", path: "/bench" });
  const threads = Array.from({ length: THREADS }, (_, index) =>
    repository.createThread({ projectId: project.id, title: `What thread ${index} is about` }),
  );
  const threadId = threads[0]!.id;
  // 300,000 bytes become 400,000 characters of base64, against 370 characters in an entry's text.
  const dataUrl = `data:image/png;base64,${randomBytes(300_000).toString("base64")}`;
  const attachments = [{ name: "photo.png", mimeType: "image/png", dataUrl, size: 300_000 }];
  repository.appendMessage({ threadId, role: "user", content: TEXT, attachments });
  for (let entry = 0; entry < 60; entry++) repository.appendMessage({ threadId, role: "assistant", content: TEXT });

  const list = `${address}/api/projects/${project.id}/threads?includeArchived=true`;
  const page = `${address}/api/threads/${threadId}/messages?userPromptCount=3`;

  try {
    for (const [name, url] of [
      [`a list of ${THREADS} threads`, list],
      ["a message page with a photo", page],
    ] as const) {
      // Fetched once from the service and then repeated by the bare server for any request.
      // Transfer and parsing are thus alike on both sides, and the difference is what the service
      // itself adds.
      const bytes = Buffer.from(await (await fetch(url, { headers })).arrayBuffer());
      const bare = createServer((_request, response) => {
        response.setHeader("Content-Type", "application/json; charset=utf-8");
        response.end(bytes);
      }).listen(0, "127.0.0.1");
      // The port is known only once the server listens.
      await once(bare, "listening");
      const bareUrl = `http://127.0.0.1:${(bare.address() as AddressInfo).port}/`;
      // The medians come back in the order of the addresses: the service first, the bare server
      // second.
      const [value, baseline] = (await order(browsers, { urls: [url, bareUrl], headers })).map(median);
      // Ends the connections that `fetch` keeps alive, so that this server doesn't live on beside
      // the next measurement.
      bare.closeAllConnections();
      bare.close();
      report({
        name: `${name}, fetched and parsed`,
        value: value!,
        unit: "ms",
        comparedWith: "from a bare server that sends the same bytes",
        baseline: baseline!,
        limit: "1.5 times that",
        ok: value! <= 1.5 * baseline!,
      });
    }

    const known = { ...headers, "If-None-Match": (await fetch(page, { headers })).headers.get("etag")! };
    // Asked here once more because the browsers' process reports only times, and the limit is
    // about the status.
    const { status } = await fetch(page, { headers: known });
    const [value] = (await order(browsers, { urls: [page], headers: known })).map(median);
    report({ name: "the same page, unchanged", value: value!, unit: "ms", limit: "status 304", ok: status === 304 });

    const rounds = await order(browsers, { polled: [list, page], headers });
    // Each round is measured against its own median, and the worst of the five counts. A slowest
    // request of 150 ms beside a median of 20 ms gives 7.5, which is within the limit.
    const slowest = Math.max(...rounds.map((times) => Math.max(...times) / median(times)));
    report({
      name: `${CLIENTS} clients ask for both at once: the slowest request`,
      value: slowest,
      unit: "medians",
      limit: "10, none refused",
      ok: slowest <= 10,
    });
  } finally {
    // Closing the channel lets the browsers' process end, as its message listener is what keeps it
    // running. The store goes last, since the service and the session manager both work with its
    // repository.
    browsers.disconnect();
    await service.close();
    await sessionManager.shutdown();
    await store.remove();
  }
}
