/*
 * Shows a set of plans in a separate browser window that is drawn by a React root of this page.
 * openPlanViewer finds or opens the window, has prepare build its document when needed, then
 * renders the plans into it. The module remembers the window and its root between calls, so a
 * later call renders into the same root. The window shares this page's app object, so its buttons
 * act directly on the composer and panes.
 */
import { Hammer } from "lucide-react";
import { useState } from "react";
import { createRoot, type Root } from "react-dom/client";
import { formatDateTimeLabel } from "../../shared/time.ts";
import { AppIcon, applyTheme, Button, CopyButton, classes, installTooltips, Markdown } from "../../ui/index.ts";
import type { App, Plan } from "../app.ts";
import { copyStyles } from "./copyStyles.ts";
import "./plan-viewer.css";

/**
 * window.open returns the window already open under this name instead of making a second one.
 */
const windowName = "tamsel-plan-viewer";
const features = "popup=yes,width=1080,height=820,resizable=yes,scrollbars=yes";

/**
 * The window last prepared and the root inside it. It may outlive a closed window, so it is
 * checked before use.
 */
let viewer: { page: Window; root: Root } | undefined;
let openings = 0;

/** Shows these plans in a window of their own, the given one first. There is one such window, which is used again. */
export function openPlanViewer(app: App, plans: Plan[], planId: string): void {
  const page = window.open("", windowName, features);
  // The browser gives null when it blocks the pop-up.
  if (!page) {
    app.log("Plan pop-out blocked.");
    return;
  }
  // A window closed and opened again is a different object, and one whose document was replaced
  // has lost the "plans" element. Either way the old root is useless and a new one is made.
  if (viewer?.page !== page || !page.document.getElementById("plans")) viewer = { page, root: prepare(page) };
  // Set on each opening, as the theme may have changed since the window was prepared.
  applyTheme(app.stores.settings.get().current.theme, page.document);
  // The new key mounts the viewer afresh, so firstId takes effect. With the same key, a reader who
  // had selected plan A would still see A after opening plan B.
  viewer.root.render(<PlanViewer key={++openings} app={app} plans={plans} firstId={planId} />);
  page.focus();
}

function prepare(page: Window): Root {
  const { document: target } = page;
  // Written anew, for a blank page is laid out by the rules of the last century.
  target.open();
  target.write('<!doctype html><html lang="en"><meta charset="utf-8"><title>Plan Viewer</title><div id="plans"></div>');
  target.close();
  // Has to follow the writing, which discards whatever the document held before.
  copyStyles(document, target);
  const removeTooltips = installTooltips(target);
  const root = createRoot(target.getElementById("plans")!);
  // Closing the window doesn't unmount a root that this page created, so its effects and the
  // tooltips are ended here.
  page.addEventListener("pagehide", () => {
    removeTooltips();
    root.unmount();
  });
  return root;
}

function PlanViewer({ app, plans, firstId }: { app: App; plans: Plan[]; firstId: string }) {
  const [selectedId, select] = useState(firstId);
  // An unknown id falls back to the first plan, so the list must hold at least one.
  const selected = plans.find((plan) => plan.id === selectedId) ?? plans[0]!;
  return (
    <div className="plan-viewer">
      <header className="plan-viewer-header">
        <AppIcon theme={app.stores.settings.get().current.theme} />
        <div className="plan-viewer-title">
          <strong>Plan Viewer</strong>
          <span className="one-line">{selected.summary}</span>
        </div>
        <CopyButton label="Copy plan" text={selected.markdown} />
        <Button
          kind="primary"
          onClick={() => void app.report("Build now failed: ", () => app.composer.buildPlan(selected.id))}
        >
          <Hammer /> Build now
        </Button>
      </header>
      <nav className="plan-viewer-list" aria-label="Plan Versions">
        <h2>Plan Versions</h2>
        {plans.map((plan) => (
          <button
            key={plan.id}
            type="button"
            className={classes("plan-viewer-entry", plan === selected && "is-active")}
            aria-current={plan === selected}
            onClick={() => select(plan.id)}
          >
            <span className="plan-viewer-summary">{plan.summary}</span>
            <span className="plan-viewer-meta">
              {plan.source === "proposed" ? "Proposed" : "Todo"} • {formatDateTimeLabel(plan.ts)}
            </span>
          </button>
        ))}
      </nav>
      <main className="plan-viewer-plan">
        <Markdown content={selected.markdown} onOpenLink={(url) => void app.panes.openExternal(url)} />
      </main>
    </div>
  );
}
