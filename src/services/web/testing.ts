import { once } from "node:events";
import { request as httpRequest, type IncomingHttpHeaders } from "node:http";
import { text } from "node:stream/consumers";
import { onTestFinished } from "vitest";
import type { HttpApiSettings } from "../../shared/records/index.ts";
import { PermissionEngine } from "../agent/permissionEngine.ts";
import { SessionManager } from "../agent/sessionManager.ts";
import { GitService } from "../project/git/gitService.ts";
import { temporaryRepository } from "../store/testing.ts";
import { HttpApiService, type HttpApiServiceDeps } from "./httpApiService.ts";

export interface Ask {
  headers?: Record<string, string>;
  /** Sent as JSON unless it is a text. */
  body?: unknown;
}

export interface Answer {
  status: number;
  headers: IncomingHttpHeaders;
  text: string;
  // biome-ignore lint/suspicious/noExplicitAny: tests compare it as a whole or look at single members.
  json: any;
}

/** One request, its path sent as it stands. */
export async function ask(port: number, method: string, path: string, { headers, body }: Ask = {}): Promise<Answer> {
  // A text goes out untouched, which lets a test send malformed JSON; no body becomes an empty
  // text.
  const sent = body === undefined || typeof body === "string" ? (body ?? "") : JSON.stringify(body);
  // Counted in bytes, as "é" is one character but two bytes. The caller's headers come last and
  // can replace the length.
  const all = { "Content-Length": Buffer.byteLength(sent), ...headers };
  // `agent: false` gives each request a connection of its own, so none depends on what an earlier
  // one left behind.
  const request = httpRequest({ host: "127.0.0.1", port, method, path, headers: all, agent: false });
  request.end(sent);
  const [response] = await once(request, "response");
  const answer = await text(response);
  // An empty JSON answer, as HEAD gets, would make `JSON.parse` throw; it yields `{}`, as do other
  // content types.
  const json = response.headers["content-type"]?.startsWith("application/json") && answer ? JSON.parse(answer) : {};
  return { status: response.statusCode, headers: response.headers, text: answer, json };
}

/** A service that listens on this machine only, with a store, a project and a thread of its own. */
export async function startService(given: Partial<HttpApiServiceDeps> = {}) {
  const store = temporaryRepository();
  const repository = given.repository ?? store.repository;
  const log: unknown[][] = [];
  const note = (...line: unknown[]) => void log.push(line);
  // `given` is spread last, so a test can replace any of these parts; the session manager made
  // here already uses a given repository.
  const deps: HttpApiServiceDeps = {
    repository,
    sessionManager: new SessionManager({
      repository,
      permissionEngine: new PermissionEngine(repository, "prompt_on_risk"),
      emit: () => {},
    }),
    gitService: new GitService(),
    logger: { error: note, warn: note, info: note },
    ...given,
  };
  const service = new HttpApiService(deps);
  // Port 0 has the system pick a free one, so services can run side by side.
  const { token } = repository.setSettings({ httpApi: { enabled: true, port: 0 } }).httpApi;
  // `changes` follow the host, so a test can still set another one.
  const apply = (changes: Partial<HttpApiSettings> = {}) =>
    service.applySettings({ httpApi: { ...repository.getSettings().httpApi, host: "127.0.0.1", ...changes } });
  await apply();
  // The service closes before the store under it is removed.
  onTestFinished(async () => {
    await service.close();
    await store.remove();
  });
  const project = repository.createProject({ name: "Secret project", path: store.userData });
  const thread = repository.createThread({ projectId: project.id, title: "Secret thread" });
  const port = () => service.getState().port;

  return {
    service,
    repository,
    store,
    log,
    apply,
    project,
    thread,
    token,
    ask: (method: string, path: string, options?: Ask) => ask(port(), method, path, options),

    /** With the API token. */
    askAs: (method: string, path: string, body?: unknown, headers?: Record<string, string>) =>
      ask(port(), method, path, { body, headers: { "X-Tamsel-Token": token, ...headers } }),

    /** Pairs a browser; the answer is its Cookie header. */
    async pair(): Promise<string> {
      const { code } = service.createPairingCode();
      const { headers } = await ask(port(), "POST", "/api/pairing/exchange", { body: { code } });
      // Keeps what stands before the first semicolon: "a=1; Path=/" becomes "a=1".
      return headers["set-cookie"]![0]!.split(";")[0]!;
    },
  };
}
