import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { listReachableUrls } from "./addresses.ts";
import { failure, type Reply, send } from "./replies.ts";

/** Takes texts with "%s" and "%d", and an error behind them. `console` is one. */
export type Logger = Partial<Record<"error" | "warn" | "info", (message: string, ...values: unknown[]) => void>>;

/** Longer than the 12 seconds between two looks of the web client, so that they share a connection. */
const IDLE_CONNECTION_MS = 30_000;
/** What requests get to finish when the server stops. */
const FAREWELL_MS = 1500;

/** Where the server listens. `port` is the bound one, which differs from the wanted one for 0 and after a fallback. */
export interface Place {
  host: string;
  wantedPort: number;
  port: number;
  urls: string[];
}

/** The HTTP server: none or one. Starting and stopping must not overlap. */
export class Listener {
  readonly #answer: (request: IncomingMessage) => Promise<Reply>;
  readonly #logger: Logger;
  #current: { server: Server; place: Place } | null = null;

  constructor(answer: (request: IncomingMessage) => Promise<Reply>, logger: Logger) {
    this.#answer = answer;
    this.#logger = logger;
  }

  get place(): Place | null {
    return this.#current?.place ?? null;
  }

  /** Rejects with the system's error when the port can't be had. */
  async start(host: string, wantedPort: number): Promise<void> {
    const server = await this.#bind(host, wantedPort);
    const { port } = server.address() as AddressInfo;
    if (wantedPort > 0 && port !== wantedPort) {
      const message = "HTTP API port %d is unavailable; using %d for this dev session.";
      this.#logger.warn?.(message, wantedPort, port);
    }
    this.#current = { server, place: { host, wantedPort, port, urls: listReachableUrls(host, port) } };
    this.#logger.info?.("HTTP API listening on %s:%d", host, port);
  }

  async stop(): Promise<void> {
    const server = this.#current?.server;
    this.#current = null;
    if (!server) return;
    const timer = setTimeout(() => server.closeAllConnections(), FAREWELL_MS);
    const closed = once(server, "close");
    server.close();
    await closed;
    clearTimeout(timer);
  }

  /** While somebody works on the application, another copy may hold the port: the next ten are tried then. */
  async #bind(host: string, wantedPort: number): Promise<Server> {
    const moves = process.env.TAMSEL_DEV_ALLOW_HTTP_API_PORT_FALLBACK === "1" && wantedPort > 0;
    const lastPort = wantedPort + (moves ? 10 : 0);
    for (let port = wantedPort; ; port++) {
      const options = { keepAliveTimeout: IDLE_CONNECTION_MS, requireHostHeader: false };
      const server = createServer(options, (request, response) => void this.#serve(request, response));
      try {
        server.listen(port, host);
        await once(server, "listening");
        // Unheard, a connection that can't be accepted would end the application.
        server.on("error", (error) => this.#logger.warn?.("HTTP API server failure", error));
        return server;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE" || port === lastPort) throw error;
      }
    }
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    try {
      await send(request, response, await this.#answer(request));
    } catch (error) {
      this.#logger.error?.("HTTP API request failed", error);
      const message = error instanceof Error ? error.message : String(error);
      if (response.headersSent) response.end();
      else await send(request, response, failure(500, message || "Internal server error."));
    }
  }
}
