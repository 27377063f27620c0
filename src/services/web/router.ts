import type { IncomingMessage } from "node:http";
import { type ApiServices, answerApi } from "./api.ts";
import { type Credential, isAskedByLocalName, isFromOwnPage } from "./credentials.ts";
import type { Pairing } from "./pairing.ts";
import type { PolledReads } from "./polledReads.ts";
import { failure, json, type Reply } from "./replies.ts";
import { answerWebClient, type WebClientSource } from "./webClient.ts";

/** What stands behind the server's one door. */
export interface Site {
  api: ApiServices & { polledReads: PolledReads };
  webClient: WebClientSource | undefined;
  pairing: Pairing;
  authorize(request: IncomingMessage): Credential | null;
  isTokenConfigured(): boolean;
}

/**
 * Every request comes through here. Open to everybody are the web client's files, the bootstrap route and the exchange
 * of a pairing code; anything else under "/api" is refused before it is looked at.
 */
export async function answerRequest(site: Site, request: IncomingMessage): Promise<Reply> {
  const { headers, method, url: target } = request;
  if (!target) return failure(400, "Request URL is required.");
  // Read once: no decision may rest on another spelling of the path.
  const url = URL.parse(target, `http://${headers.host ?? "127.0.0.1"}`);
  if (!url) throw new Error("The request's address or its Host header is malformed.");
  if (method === "OPTIONS") return { status: 204 };
  if (url.pathname === "/__tamsel/bootstrap" && (method === "GET" || method === "HEAD")) {
    return answerBootstrap(site, request);
  }
  const [root, ...pieces] = url.pathname.split("/").filter(Boolean);
  if (root !== "api") return answerWebClient(site.webClient, request, url);
  if (method === "POST" && pieces.join("/") === "pairing/exchange") return site.pairing.exchange(request);
  if (!site.authorize(request)) return failure(401, "Unauthorized.");
  return answerApi({ ...site.api, request, query: url.searchParams }, pieces);
}

/** Tells the web client how to get in; for a browser that can't yet, the desktop shows a code. */
async function answerBootstrap(site: Site, request: IncomingMessage): Promise<Reply> {
  const maySeeCode = () => isFromOwnPage(request) && isAskedByLocalName(request);
  if (request.method === "GET" && !site.authorize(request) && maySeeCode()) await site.pairing.present();
  const auth = {
    required: true,
    schemes: ["Bearer"],
    headerNames: ["Authorization", "X-Tamsel-Token"],
    tokenConfigured: site.isTokenConfigured(),
    pairingSupported: true,
  };
  return json(200, { appName: "Vantorel", apiBasePath: "/api", auth }, { "Cache-Control": "no-store" });
}
