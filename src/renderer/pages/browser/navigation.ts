import { isAllowedPreviewUrl, isAllowedWebLinkUrl } from "../../../shared/urls.ts";
import { desktopAPI, type EmbeddedView } from "../../api.ts";
import { makeStore } from "../../state/store.ts";

/** A development server that is just starting is asked again and again. */
const RETRY_MS = 2000;

export type Navigation = ReturnType<typeof createNavigation>;

/** Where the small browser is, and how it gets elsewhere. */
export function createNavigation(initialUrl: string) {
  const store = makeStore({ text: initialUrl, canGoBack: false, canGoForward: false, failedUrl: "" });
  let view: EmbeddedView | undefined;
  let requested = "";
  let loaded = "";
  let retry: ReturnType<typeof setTimeout>;

  /** False, and back to the address that is shown, for everything but whole web addresses. */
  function go(text: string): boolean {
    if (!isAllowedWebLinkUrl(text)) {
      store.set({ text: loaded || requested || initialUrl });
      return false;
    }
    requested = new URL(text).href;
    store.set({ text: requested });
    clearTimeout(retry);
    view?.load(requested);
    return true;
  }

  function follow({ type, url, canGoBack, canGoForward }: Parameters<Parameters<EmbeddedView["onEvent"]>[0]>[0]): void {
    store.set({ canGoBack, canGoForward });
    if (type === "failed") {
      store.set({ failedUrl: url });
      clearTimeout(retry);
      if (isAllowedPreviewUrl(url)) retry = setTimeout(() => view?.load(url), RETRY_MS);
    }
    if (type !== "navigated" && type !== "navigated-in-page") return;
    loaded = url;
    store.set({ text: url || store.get().text, failedUrl: "" });
  }

  go(initialUrl);
  return {
    store,
    go,
    back: () => view?.back(),
    forward: () => view?.forward(),
    reload: () => (store.get().failedUrl ? view?.load(store.get().failedUrl) : view?.reload()),

    /** Shows the pages in this element until the answer is called. */
    showIn(container: HTMLElement): () => void {
      const embedded = window.hostBridge!.embedView!(container);
      view = embedded;
      const stop = embedded.onEvent(follow);
      embedded.load(requested);
      return () => {
        stop();
        clearTimeout(retry);
        embedded.remove();
      };
    },

    openOutside() {
      const url = loaded || requested || store.get().text;
      // There is no place to say that it failed; the window itself still shows the page.
      desktopAPI.preview.openExternal({ url }).catch(() => {});
    },
  };
}
