/*
 * Starts a standalone page in two steps: readPageData parses the JSON embedded in the document and
 * applies its theme, then mountPage renders into the root element, so the theme is set before the
 * first render.
 */
import { type ReactNode, StrictMode } from "react";
import { createRoot } from "react-dom/client";
import type { Theme } from "../../shared/records/index.ts";
import { applyTheme, installTooltips } from "../../ui/index.ts";
import "./pages.css";

/** What the core has filled into a page that stands alone. */
export function readPageData<Data extends { theme: Theme }>(): Data {
  const data = JSON.parse(document.getElementById("data")!.textContent!) as Data;
  applyTheme(data.theme);
  return data;
}

export function mountPage(content: ReactNode): void {
  installTooltips();
  createRoot(document.getElementById("root")!).render(<StrictMode>{content}</StrictMode>);
}
