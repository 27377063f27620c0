// Constants that core and pages share: settings before the first save, the tables behind pickers, and a few numbers.
import { DEFAULT_CODEX_THREAD_OPTIONS } from "./harness/catalogue.ts";
import type {
  AppSettings,
  CodexAuthStatus,
  ComposerOptions,
  DependencyKey,
  HttpApiSettings,
  TerminalSwitchBehavior,
  Theme,
} from "./records/index.ts";

/** Slate grey: the colour of everything that nobody coloured. */
export const DEFAULT_COLOR = "#64748b";

export const DEFAULT_HOST = "0.0.0.0";
export const DEFAULT_HTTP_PORT = 3210;

export const httpApiDefaults: Readonly<HttpApiSettings> = {
  enabled: false,
  host: DEFAULT_HOST,
  port: DEFAULT_HTTP_PORT,
  token: "",
  sessionTokens: [],
};

/** The settings of a fresh installation. Copy before changing: `structuredClone` or a spread per level. */
export const defaultAppSettings: Readonly<AppSettings> = {
  permissionMode: "prompt_on_risk",
  theme: "midnight",
  browserMode: "in_app",
  defaultHarnessId: "codex",
  harnessSettings: { codex: {}, opencode: {}, gemini: {}, cursor: {} },
  binaryOverrides: {},
  envVars: {},
  codexDefaults: DEFAULT_CODEX_THREAD_OPTIONS,
  defaultProjectDirectory: "",
  autoRenameThreadTitles: true,
  showThreadSummaries: true,
  useTurtleSpinners: false,
  condenseActivityTimeline: true,
  preferredSystemTerminalId: "",
  projectTerminalSwitchBehaviorDefault: "start_stop",
  subthreadPolicyDefault: "auto",
  httpApi: httpApiDefaults,
};

/** The web client sends every field with each prompt, the fast mode too. */
export const webComposerDefaults: Readonly<ComposerOptions> = { ...DEFAULT_CODEX_THREAD_OPTIONS, modelFastMode: false };

/** Stands in when the account can't be read; `message` then says why. */
export const DEFAULT_CODEX_AUTH_STATUS: Readonly<CodexAuthStatus> = {
  authenticated: false,
  requiresOpenaiAuth: true,
  message: "",
};

export const themeOptions: readonly { value: Theme; label: string }[] = [
  { value: "midnight", label: "Midnight" },
  { value: "graphite", label: "Graphite" },
  { value: "dawn", label: "Dawn" },
  { value: "linen", label: "Linen" },
  { value: "orange-cat", label: "Orange Cat" },
];

export const isLightTheme = (theme: string | undefined): boolean => theme === "dawn" || theme === "linen";

export const terminalSwitchBehaviorOptions: readonly { value: TerminalSwitchBehavior; label: string }[] = [
  { value: "start_stop", label: "Start on enter, stop on leave" },
  { value: "start_only", label: "Start on enter, keep running" },
  { value: "manual", label: "Manual only" },
];

/** Tools that every harness needs. */
export const coreDependencyKeys: ReadonlySet<string> = new Set<DependencyKey>(["node", "npm", "git", "rg"]);

export const dependencyLabels: Readonly<Record<DependencyKey, string>> = {
  node: "Node.js",
  npm: "npm",
  git: "Git",
  rg: "ripgrep",
  codex: "Codex app server",
  opencode: "OpenCode CLI",
  gemini: "Gemini CLI",
  cursor: "Cursor CLI",
};

/** Files asked for when a project's index for "@" mentions is loaded. */
export const fileIndexLimit = 5000;
/** The branch picker draws only the rows in view: their height in pixels, and how many more before and after. */
export const branchRowHeight = 30;
export const branchRowOverscan = 6;
/** Height in pixels to which a closed trace entry is cut. */
export const collapsedTraceHeight = 420;

/** Which rows of a long list to draw, and where, for a scroll offset and a visible height. */
export function listWindow(count: number, scrollTop: number, height: number) {
  const first = Math.max(0, Math.floor(scrollTop / branchRowHeight) - branchRowOverscan);
  const rows = Math.ceil(height / branchRowHeight) + 2 * branchRowOverscan;
  return { first, end: Math.min(count, first + rows), top: first * branchRowHeight, height: count * branchRowHeight };
}
