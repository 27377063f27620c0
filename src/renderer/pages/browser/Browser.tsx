/*
 * Draws the address bar and buttons of a small browser around an element that holds the embedded
 * page. Navigation owns the state: buttons and the Enter key call it, its store reports back the
 * address, the history flags and any failure, and this component renders them. Typing changes only
 * the text in the store; nothing loads before Enter.
 */
import { ArrowLeft, ArrowRight, Globe, RotateCw } from "lucide-react";
import { useEffect, useRef } from "react";
import type { Theme } from "../../../shared/records/index.ts";
import { isAllowedPreviewUrl } from "../../../shared/urls.ts";
import { Button, EmptyState, IconButton, TextField, tooltip } from "../../../ui/index.ts";
import { useSlice } from "../../state/store.ts";
import { PageHeader } from "../PageHeader.tsx";
import type { Navigation } from "./navigation.ts";
import "./browser.css";

/** One web page with what is needed to get around in it. */
export function Browser({ navigation, theme }: { navigation: Navigation; theme: Theme }) {
  const { text, canGoBack, canGoForward, failedUrl } = useSlice(navigation.store, (state) => state);
  const frame = useRef<HTMLDivElement>(null);
  // showIn returns its own cleanup, which stops the events and the retry timer and removes the
  // view. Each run creates a view and loads the requested address again, so a repeated effect is
  // harmless to the page shown.
  useEffect(() => navigation.showIn(frame.current!), [navigation]);

  return (
    <>
      <PageHeader title="Vantorel - Browser" theme={theme}>
        <IconButton label="Back" disabled={!canGoBack} onClick={navigation.back}>
          <ArrowLeft />
        </IconButton>
        <IconButton label="Forward" disabled={!canGoForward} onClick={navigation.forward}>
          <ArrowRight />
        </IconButton>
        <IconButton label="Reload" onClick={navigation.reload}>
          <RotateCw />
        </IconButton>
        <TextField
          className="browser-address"
          mono
          aria-label="Address"
          icon={<Globe />}
          value={text}
          onChange={(value) => navigation.store.set({ text: value })}
          onKeyDown={(event) => {
            // go either loads the address in its normalised form or puts the earlier one back into
            // the field.
            if (event.key !== "Enter") return;
            event.preventDefault();
            navigation.go(text);
          }}
        />
        <Button {...tooltip("Open in default browser")} onClick={navigation.openOutside}>
          Open Default
        </Button>
      </PageHeader>
      <main className="browser-page">
        <div ref={frame} />
        {failedUrl && (
          <EmptyState icon={<Globe />} title={`Nothing answers at ${new URL(failedUrl).host}.`}>
            {isAllowedPreviewUrl(failedUrl)
              ? "The page shows as soon as the project's development server runs."
              : "Check the address and the connection, then reload."}
          </EmptyState>
        )}
      </main>
    </>
  );
}
