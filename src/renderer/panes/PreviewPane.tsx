/*
 * Shows the selected project's development page in the side pane, under a header that reloads it,
 * opens its tools or moves it elsewhere. Store slices and previewOf decide between three bodies: a
 * note that the page is popped out, the embedded page, or a message saying why there is none. Page
 * owns the embedded view and its retries and lends the view to the header through onView. The
 * pop-out takes the page's place, so opening it unmounts Page and removes the view.
 */
import { AppWindow, Code, ExternalLink, Globe, RefreshCw, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { Button, EmptyState, IconButton } from "../../ui/index.ts";
import type { EmbeddedView } from "../api.ts";
import { useApp } from "../app.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { previewOf } from "./previewOf.ts";
import "./panes.css";

/**
 * Milliseconds between a failed load and the next attempt.
 */
const RETRY_DELAY = 2000;

/** The page that the selected project's development server serves. */
export function PreviewPane() {
  const { panes, report, stores } = useApp();
  const projectId = useSlice(stores.selection, (selection) => selection.projectId);
  const project = useRecord(stores.projects, projectId);
  const settings = useSlice(stores.settings, ({ current }) => current);
  const popoutOpen = useSlice(stores.shell, ({ previewPopoutOpen }) => previewPopoutOpen);
  // Filled by Page once its view exists and set back to null when Page unmounts, so the header's
  // buttons can't act on a removed view.
  const [view, setView] = useState<EmbeddedView | null>(null);
  const { url, enabled, inApp } = previewOf(project, settings);
  // Both must hold. A project with its browser disabled gets no frame even when the app is set to
  // show previews itself.
  const embeds = enabled && inApp;

  return (
    <>
      <header className="pane-header">
        <h2>Project Dev</h2>
        <span className="pane-space" />
        {embeds && (
          <>
            <IconButton size="small" label="Reload" disabled={!url || popoutOpen} onClick={() => view?.reload()}>
              <RefreshCw />
            </IconButton>
            <IconButton
              size="small"
              label="DevTools"
              disabled={!view && !popoutOpen}
              onClick={() =>
                void (popoutOpen
                  ? panes.openPopoutDevTools()
                  : report("Preview DevTools failed: ", view!.openDevTools()))
              }
            >
              <Code />
            </IconButton>
          </>
        )}
        <Button size="small" kind="quiet" disabled={!url} onClick={() => void panes.openPreviewOutside()}>
          Open Default
        </Button>
        {embeds && (
          <Button
            size="small"
            kind="quiet"
            disabled={!url && !popoutOpen}
            onClick={() => void (popoutOpen ? panes.closePreviewPopout() : panes.openPreviewPopout())}
          >
            {popoutOpen ? "Close Pop-out" : "Pop Out"}
          </Button>
        )}
        <IconButton size="small" label="Close" onClick={() => stores.shell.set({ rightPane: "none" })}>
          <X />
        </IconButton>
      </header>
      {popoutOpen ? (
        <EmptyState icon={<AppWindow />} title="Browser is popped out. Close pop-out to return it to the sidebar." />
      ) : (
        <>
          <p className="preview-address one-line" title={url}>
            {url || "Start dev command to detect browser URL."}
          </p>
          {embeds && url ? (
            <Page key={projectId} url={url} onView={setView} />
          ) : (
            <NoPage enabled={enabled} inApp={inApp} url={url} />
          )}
        </>
      )}
    </>
  );
}

/**
 * The order of the checks picks the message: disabled wins over the default browser, and that wins
 * over a missing address.
 */
function NoPage({ url, enabled, inApp }: { url: string; enabled: boolean; inApp: boolean }) {
  const { panes } = useApp();
  if (!enabled) return <EmptyState icon={<Globe />} title="Browser is disabled for this project." />;
  if (!inApp) {
    return (
      <EmptyState
        icon={<ExternalLink />}
        title="Preview is configured to open in the user's default browser."
        action={
          <Button disabled={!url} onClick={() => void panes.openPreviewOutside()}>
            Open Preview
          </Button>
        }
      />
    );
  }
  return (
    <EmptyState icon={<Globe />} title="No browser URL detected yet.">
      Start the project's development server: the address that it prints opens here.
    </EmptyState>
  );
}

/** The page in its frame. While nothing answers at the address, it is asked for again and again. */
function Page({ url, onView }: { url: string; onView(view: EmbeddedView | null): void }) {
  const box = useRef<HTMLDivElement>(null);
  // State and not a ref, because setting it renders again, and that is what lets the loading
  // effect below run with the new view.
  const [view, setView] = useState<EmbeddedView>();
  const [failures, setFailures] = useState(0);

  // Creates the view once per mount, as long as onView keeps its identity. PreviewPane passes a
  // state setter, which is stable; a function made anew on each render would tear the view down
  // and rebuild it every time.
  useEffect(() => {
    // The box is already in the page when an effect runs. Without a bridge that can embed, the
    // frame stays empty and the parent's view stays null.
    const embedded = window.hostBridge?.embedView?.(box.current!);
    if (!embedded) return;
    const stop = embedded.onEvent(({ type }) => {
      if (type === "failed") setFailures((count) => count + 1);
      if (type === "navigated") setFailures(0);
    });
    setView(embedded);
    onView(embedded);
    return () => {
      stop();
      embedded.remove();
      onView(null);
    };
  }, [onView]);

  useEffect(() => {
    view?.load(url);
  }, [view, url]);

  // Counting failures, not just flagging them, keeps the retries going: each one changes the
  // count, say from 1 to 2, which runs this effect again and sets a new timer. A navigation resets
  // the count to 0, and the cleanup drops a timer still pending.
  useEffect(() => {
    if (failures === 0) return;
    const timer = setTimeout(() => view?.load(url), RETRY_DELAY);
    return () => clearTimeout(timer);
  }, [view, url, failures]);

  return (
    <div className="preview-page">
      <div ref={box} className="preview-frame" />
      {failures > 0 && (
        <EmptyState icon={<Globe />} title={`Nothing answers at ${new URL(url).host}.`}>
          The page shows as soon as the project's development server runs.
        </EmptyState>
      )}
    </div>
  );
}
