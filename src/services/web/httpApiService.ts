import type {
  AppSettings,
  HttpApiServerStatus,
  HttpApiSettings,
  HttpPairingStatus,
} from "../../shared/records/index.ts";
import type { Repository } from "../store/repository.ts";
import { listReachableUrls } from "./addresses.ts";
import type { ApiServices } from "./api.ts";
import { authorize } from "./credentials.ts";
import { Listener, type Logger } from "./listener.ts";
import { Pairing, type PairingDesktop } from "./pairing.ts";
import { PolledReads } from "./polledReads.ts";
import { answerRequest } from "./router.ts";
import { Sessions } from "./sessions.ts";
import { type HttpSettings, readHttpSettings } from "./settings.ts";
import type { WebClientSource } from "./webClient.ts";

export interface HttpApiServiceDeps extends ApiServices, PairingDesktop {
  logger?: Logger;
  /** Without one the web client answers as unavailable. */
  webClient?: WebClientSource;
}

/** Lets browsers elsewhere, typically a phone, follow threads and send prompts. Listens once settings are applied. */
export class HttpApiService {
  readonly #repository: Repository;
  readonly #sessions: Sessions;
  readonly #pairing: Pairing;
  readonly #listener: Listener;
  #settings: HttpSettings;
  #applying: Promise<void> = Promise.resolve();

  constructor(deps: HttpApiServiceDeps) {
    const { repository, logger = {}, webClient } = deps;
    this.#repository = repository;
    this.#settings = { ...readHttpSettings(repository.getSettings().httpApi), enabled: false };
    this.#sessions = new Sessions(repository);
    this.#pairing = new Pairing({
      sessions: this.#sessions,
      isListening: () => this.getState().listening,
      desktop: deps,
      logger,
    });
    const site = {
      api: { ...deps, polledReads: new PolledReads(repository) },
      webClient,
      pairing: this.#pairing,
      authorize: (request: Parameters<typeof authorize>[0]) => authorize(request, this.#sessions, this.#settings.token),
      isTokenConfigured: () => this.#settings.token !== "",
    };
    this.#listener = new Listener((request) => answerRequest(site, request), logger);
  }

  /**
   * Starts, restarts or stops the server as the settings want it, after all earlier calls. Rejects when the server can't
   * start, for example because its port is taken: the application goes on then, and the next call tries again.
   */
  applySettings({ httpApi }: Pick<AppSettings, "httpApi">): Promise<void> {
    return this.#enqueue(() => this.#apply(readHttpSettings(httpApi)));
  }

  /** Stops the server. The stored settings stay, so that it listens again at the next start of the application. */
  close(): Promise<void> {
    return this.#enqueue(() => this.#apply({ ...this.#settings, enabled: false }));
  }

  getState(): HttpApiServerStatus {
    const { enabled, host, port, token } = this.#settings;
    const place = this.#listener.place;
    return {
      enabled,
      host,
      port: place?.port ?? port,
      listening: place !== null,
      urls: [...(place?.urls ?? [])],
      tokenConfigured: token !== "",
    };
  }

  /** Where browsers find the service, or would with these settings in place of the current ones. */
  getReachableUrls(changes?: Partial<HttpApiSettings>): string[] {
    const { host, port } = readHttpSettings({ ...this.#settings, ...changes });
    const place = this.#listener.place;
    return place?.host === host && place.wantedPort === port ? [...place.urls] : listReachableUrls(host, port);
  }

  getPairingStatus(): HttpPairingStatus {
    return this.#pairing.getStatus();
  }

  /** Replaces the code that browsers pair with. None is made while nothing listens. */
  createPairingCode(): HttpPairingStatus {
    return this.#pairing.createCode();
  }

  /** Shuts a paired browser out at once. Named by its `tokenHash`; false when there is no such session. */
  removeSession(name: string): boolean {
    return this.#sessions.remove(name);
  }

  #enqueue(apply: () => Promise<void>): Promise<void> {
    this.#applying = this.#applying.catch(() => {}).then(apply);
    return this.#applying;
  }

  async #apply(next: HttpSettings): Promise<void> {
    // Before the old server has stopped: an old token is worth nothing from now on.
    this.#settings = next.enabled && !next.token ? this.#withNewToken(next) : next;
    const { enabled, host, port } = this.#settings;
    const place = this.#listener.place;
    if (enabled && place?.host === host && place.wantedPort === port) return;
    await this.#listener.stop();
    if (enabled) await this.#listener.start(host, port);
    else this.#pairing.dropCode();
  }

  /** The store makes a token for a service that is enabled without one. */
  #withNewToken(settings: HttpSettings): HttpSettings {
    return readHttpSettings(this.#repository.setSettings({ httpApi: settings }).httpApi);
  }
}
