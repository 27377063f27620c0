import type { Incoming, PageConfig, ViewEvent } from "../wire.ts";
import type { EmbeddedView, HostBridge } from "./api.ts";

/**
 * Runs before the scripts of every document and frame of a window. It is sent as text, so everything it uses stands
 * inside it.
 */
export function installPage(config: PageConfig): void {
  const globals = window as unknown as Record<string, unknown>;
  const send = globals[config.binding] as ((text: string) => void) | undefined;
  delete globals[config.binding];

  keepBrowserKeysOut();
  if (window !== window.top || !config.origins.includes(location.origin)) return;
  markNativeFrame();
  keepDroppedFilesOut();
  keepMinimumSize();
  if (!send) return;

  const bridge = connect(send);
  const openOutside = (url: string) => void bridge.request("host:openUrl", url).catch(() => {});
  keepForeignWindowsOut(openOutside);
  if (config.views) bridge.embedView = (container) => embedView(container, bridge);
  Object.defineProperty(window, "hostBridge", { value: Object.freeze(bridge) });

  function connect(post: (text: string) => void): HostBridge {
    const waiting = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>();
    const listeners = new Map<string, Set<{ call: (payload: unknown) => void }>>();
    // Pushes that arrive before the page has begun to listen; its scripts are through soon after it has loaded.
    let early: Map<string, unknown[]> | null = new Map();
    window.addEventListener("load", () => setTimeout(() => (early = null), 2000));
    let lastId = 0;

    const deliver = (listener: { call: (payload: unknown) => void }, payload: unknown) => {
      try {
        listener.call(payload);
      } catch (error) {
        reportError(error);
      }
    };
    const receive = (text: string) => {
      for (const message of JSON.parse(text) as Incoming[]) {
        if (typeof message[0] === "string") {
          const [channel, payload] = message;
          const group = listeners.get(channel);
          if (group) for (const listener of [...group]) deliver(listener, payload);
          else if (early?.has(channel)) early.get(channel)!.push(payload);
          else early?.set(channel, [payload]);
        } else {
          const [id, ok, value] = message as [number, boolean, unknown];
          const request = waiting.get(id);
          waiting.delete(id);
          if (ok) request?.resolve(value);
          else request?.reject(new Error(String(value)));
        }
      }
    };
    Object.defineProperty(window, config.binding, { value: receive });

    return {
      request: (channel, payload) =>
        new Promise((resolve, reject) => {
          // Nothing stays nothing: in a list it would become null.
          const text = JSON.stringify([++lastId, channel, ...(payload === undefined ? [] : [payload])]);
          waiting.set(lastId, { resolve, reject });
          post(text);
        }),
      subscribe(channel, listener) {
        const entry = { call: listener };
        const group = listeners.get(channel) ?? new Set();
        listeners.set(channel, group.add(entry));
        const missed = early?.get(channel) ?? [];
        early?.delete(channel);
        for (const payload of missed) deliver(entry, payload);
        return () => void group.delete(entry);
      },
    };
  }

  function embedView(container: HTMLElement, host: HostBridge): EmbeddedView {
    const frame = document.createElement("iframe");
    frame.name = `view-${crypto.randomUUID()}`;
    frame.setAttribute("sandbox", "allow-scripts allow-same-origin allow-forms allow-modals allow-downloads");
    frame.style.cssText = "display:block;width:100%;height:100%;border:0;background:#fff";
    container.append(frame);

    const listeners = new Set<{ call: (event: ViewEvent) => void }>();
    const unsubscribe = host.subscribe(`host:view:${frame.name}`, (event) => {
      for (const listener of [...listeners]) listener.call(event as ViewEvent);
    });
    // The host must know the frame before its first address, or it would miss the first events.
    const known = host.request("host:view", { name: frame.name, action: "attach" });
    const ask = (action: string) => host.request("host:view", { name: frame.name, action });
    const act = (action: string) => void ask(action).catch(() => {});
    return {
      load(url) {
        // Pages on "localhost" share our site and so keep their cookies; on 127.0.0.1 they would lose them.
        const address = new URL(url);
        if (address.hostname === "127.0.0.1") address.hostname = "localhost";
        const abilities = "fullscreen; autoplay; clipboard-write";
        // A page of this machine may ask its other servers, also when the host had to answer in its server's place. The
        // right ends where the frame leaves that page's origin: no site from elsewhere gets at this machine.
        const local = address.hostname === "localhost" ? "; loopback-network; local-network; local-network-access" : "";
        known.then(
          () => Object.assign(frame, { allow: abilities + local, src: address.href }),
          () => {},
        );
      },
      back: () => act("back"),
      forward: () => act("forward"),
      reload: () => act("reload"),
      openDevTools: async () => void (await ask("devtools")),
      onEvent(listener) {
        const entry = { call: listener };
        listeners.add(entry);
        return () => void listeners.delete(entry);
      },
      remove() {
        unsubscribe();
        frame.remove();
      },
    };
  }

  /** Blank windows of known names open; every other address is for the default browser. */
  function keepForeignWindowsOut(openOutside: (url: string) => void): void {
    const allowed = config.childWindows && new RegExp(config.childWindows.source, config.childWindows.flags);
    const open = window.open.bind(window);
    window.open = (url = "", name = "", features) => {
      const address = String(url);
      const blank = address === "" || address === "about:blank";
      if (blank && allowed?.test(name)) return open("", name, features);
      if (!blank) openOutside(new URL(address, document.baseURI).href);
      return null;
    };
    const follow = (event: MouseEvent) => {
      const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement && node.href);
      if (event.defaultPrevented || !(link instanceof HTMLAnchorElement) || link.download) return;
      const elsewhere = link.target !== "" && link.target !== "_self";
      if (!elsewhere && event.button === 0 && !event.ctrlKey && !event.metaKey && !event.shiftKey) return;
      event.preventDefault();
      openOutside(link.href);
    };
    window.addEventListener("click", follow);
    window.addEventListener("auxclick", (event) => event.button === 1 && follow(event));
  }

  /** New tabs and windows, saving, printing and the like belong to a browser, not to an application. */
  function keepBrowserKeysOut(): void {
    const isMac = navigator.platform.startsWith("Mac");
    window.addEventListener("keydown", (event) => {
      if (!(isMac ? event.metaKey : event.ctrlKey) || event.altKey) return;
      if (/^[dghjlnopstu]$/i.test(event.key)) event.preventDefault();
    });
  }

  /** A file dropped beside a drop zone would replace the page. */
  function keepDroppedFilesOut(): void {
    for (const type of ["dragover", "drop"] as const) {
      window.addEventListener(type, (event) => {
        if (event.defaultPrevented) return;
        event.preventDefault();
        if (event.dataTransfer) event.dataTransfer.dropEffect = "none";
      });
    }
  }

  /** The class stands there before anything is drawn. */
  function markNativeFrame(): void {
    const observer = new MutationObserver(() => {
      document.documentElement?.classList.add("native-frame");
      if (document.documentElement) observer.disconnect();
    });
    observer.observe(document, { childList: true });
  }

  function keepMinimumSize(): void {
    let timer = 0;
    window.addEventListener("resize", () => {
      clearTimeout(timer);
      timer = window.setTimeout(() => {
        const { minWidth, minHeight, fixedSize } = config;
        const width = fixedSize ? minWidth : Math.max(outerWidth, minWidth);
        const height = fixedSize ? minHeight : Math.max(outerHeight, minHeight);
        if (width !== outerWidth || height !== outerHeight) window.resizeTo(width, height);
      }, 200);
    });
  }
}
