import type { Theme } from "../../shared/records/index.ts";
import "./fonts.css";
import "./midnight.css";
import "./graphite.css";
import "./dawn.css";
import "./linen.css";
import "./orange-cat.css";
import "./base.css";

/** Shows a page in this theme. Pass the document of a child window to dress it like its opener. */
export function applyTheme(theme: Theme, page: Document = document): void {
  page.documentElement.dataset.theme = theme;
}
