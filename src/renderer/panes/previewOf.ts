import type { AppSettings } from "../../shared/records/index.ts";
import type { ProjectUi } from "../state/stores.ts";

/** Where a project's preview is, and whether and where it may be shown. */
export function previewOf({ previewUrl, settings }: ProjectUi, { browserMode }: AppSettings) {
  return {
    url: previewUrl,
    enabled: settings?.browserEnabled ?? true,
    /** Else in the default browser. */
    inApp: browserMode !== "default_browser",
  };
}
