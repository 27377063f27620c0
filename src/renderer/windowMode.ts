/** Which window this page is: its query string says so once, at start. */
export interface WindowMode {
  kind: "main" | "settings" | "code";
  /** The code window's first project. */
  codeProjectId?: string;
  settingsTab: SettingsTab;
}

export type SettingsTab = "general" | "web" | "harnesses" | "codex" | "env" | "skills";
const SETTINGS_TABS: SettingsTab[] = ["general", "web", "harnesses", "codex", "env", "skills"];

export function readWindowMode(search: string): WindowMode {
  const query = new URLSearchParams(search);
  const kind = query.get("settingsWindow") === "1" ? "settings" : query.get("codeWindow") === "1" ? "code" : "main";
  const tab = SETTINGS_TABS.find((known) => known === query.get("settingsTab"));
  return {
    kind,
    codeProjectId: (kind === "code" && query.get("codeProjectId")?.trim()) || undefined,
    settingsTab: (kind === "settings" && tab) || "general",
  };
}
