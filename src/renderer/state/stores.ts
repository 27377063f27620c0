// Everything the desktop UI knows, by subject. Controllers write, components select.
import { defaultAppSettings } from "../../shared/defaults.ts";
import type { RequestedInputAnswer } from "../../shared/questions.ts";
import type {
  AppSettings,
  CodexAuthStatus,
  ComposerOptions,
  GitHistoryCommit,
  GitSnapshot,
  InstallStatus,
  MessageAttachment,
  MessageEvent,
  OpenCodeAuthStatus,
  OrchestrationChild,
  OrchestrationRun,
  Project,
  ProjectFileEntry,
  ProjectSettings,
  ProjectSetupEvent,
  ProjectTerminalState,
  SkillInfo,
  SkillReference,
  SystemTerminalOption,
  Thread,
  UserInputQuestion,
  Workspace,
} from "../../shared/records/index.ts";
import type { ActivityEntry } from "../../shared/timeline/entries.ts";
import type { SettingsTab } from "../windowMode.ts";
import { makeRecordStore, makeStore } from "./store.ts";

/** The lists of the core, archived entries included. */
export interface Catalog {
  workspaces: Workspace[];
  projects: Project[];
  /** Pinned first, then newest, then by title. */
  threads: Thread[];
  /** False until the first lists have arrived. */
  loaded: boolean;
  childrenByRun: Record<string, OrchestrationChild[]>;
}

export interface Selection {
  workspaceId: string | null;
  projectId: string | null;
  threadId: string | null;
}

/** How a thread's last run stands, as this window knows it. */
type ThreadRunStatus = "idle" | "running" | "completed" | "failed";

/** One prompt ready to be sent to one thread, at once or when its run has ended. */
export interface QueuedPrompt {
  id: string;
  input: string;
  attachments: MessageAttachment[];
  skills: SkillReference[];
  options: ComposerOptions;
  /** On its way to the core: neither sent again nor taken back. */
  inFlight?: boolean;
}

/** One record per thread: run state, questions, queue, paging, marks. */
export interface ThreadUi {
  runStatus: ThreadRunStatus;
  awaitingInput: boolean;
  questions: UserInputQuestion[];
  inputRequestId: string;
  answers: Record<string, RequestedInputAnswer>;
  questionIndex: number;
  submittingAnswers: boolean;
  queue: QueuedPrompt[];
  sending: boolean;
  /** The row flashes: its run has just ended. */
  completionFlash: boolean;
  /** A run ended that nobody has looked at yet. */
  finished: boolean;
  /** The short line below the title; kept over restarts. */
  label?: string;
  showSubthreads: boolean;
  runs: OrchestrationRun[];
  olderCursor?: number;
  hasOlder: boolean;
  loadingOlder: boolean;
}

/** The changes of one file against the last commit; it may be another than the selected one until git has answered. */
interface FileDiff {
  path: string;
  text?: string;
  /** Why there is none. */
  error?: string;
}

/** One record per project. */
export interface ProjectUi {
  settings?: ProjectSettings;
  terminals?: ProjectTerminalState;
  previewUrl: string;
  git?: GitSnapshot;
  history: { commits: GitHistoryCommit[]; open: boolean; loading: boolean };
  selectedGitFile: string | null;
  diff?: FileDiff;
  /** What stands in the commit field; kept until a commit has taken it. */
  commitMessage: string;
  gitInitFlash: boolean;
  setupEvent?: ProjectSetupEvent;
  files?: ProjectFileEntry[];
  skills?: SkillInfo[];
  showArchivedThreads: boolean;
  /** The sidebar section as last toggled; kept over restarts. */
  open: boolean;
  /** By action: the time of the failed result that somebody has dismissed. */
  dismissedResults?: Record<string, string>;
  /** On its way out of the application. */
  removing?: boolean;
}

/** The timeline of the open thread. All lists belong to `threadId`, whatever the selection says by now. */
export interface Conversation {
  threadId: string | null;
  phase: "empty" | "loading" | "ready" | "failed";
  messages: MessageEvent[];
  activity: ActivityEntry[];
  /** Answers that are being written right now, as far as they are there. */
  drafts: MessageEvent[];
}

export interface ComposerAttachment extends MessageAttachment {
  id: string;
  previewUrl: string;
}

/** What a person typed, attached, mentioned and chose: it belongs to its thread and comes back with it. */
export interface ComposerDraft {
  text: string;
  attachments: ComposerAttachment[];
  files: string[];
  /** The options chosen for this thread; absent: the defaults of its harness. */
  options?: ComposerOptions;
}

export interface Shell {
  /** Narrower than 960 px: the sidebar is a drawer. */
  narrow: boolean;
  sidebarOpen: boolean;
  rightPane: "none" | "preview" | "git";
  gitPaneWidth: number;
  maximized: boolean;
  altHeld: boolean;
  ctrlHeld: boolean;
  previewPopoutOpen: boolean;
  gitPopoutOpen: boolean;
  codeWindowOpen: boolean;
  /** By workspace id, or "__all__". */
  showArchivedProjects: Record<string, boolean>;
  /** The project whose new thread is being named in the sidebar. */
  newThreadProjectId: string | null;
}

/** The one dialog that is open. Its draft lives in the dialog and goes with it. */
export type Dialog =
  | { kind: "renameThread"; threadId: string }
  | { kind: "projectSettings"; projectId: string }
  | { kind: "newProject" }
  | { kind: "importProject" }
  | { kind: "newWorkspace" }
  | { kind: "dependencySetup" };

export interface Readiness {
  install: InstallStatus | null;
  codexAuth: CodexAuthStatus | null;
  openCodeAuth: OpenCodeAuthStatus | null;
  codexLoginBusy: boolean;
  openCodeLoginBusy: boolean;
  signInNoticeDismissed: boolean;
  setupNoticeDismissed: boolean;
  setupInstalling: boolean;
  setupLines: string[];
  updateVersion: string | null;
  updateDismissed: boolean;
  updatePending: boolean;
}

/** The git operation that this window runs; there is one at a time, whatever its project. */
interface GitWork {
  /** "stage", "commit"; "push-sequence" during every step of a push; null when nothing runs. */
  busy: string | null;
  /** The step of a push sequence: "Commit 4/5". */
  progress: string | null;
  /** The agent writes the message of the commit that runs. */
  writingMessage: boolean;
  refreshing: boolean;
}

interface SettingsState {
  current: AppSettings;
  loaded: boolean;
  tab: SettingsTab;
  systemTerminals: SystemTerminalOption[];
  /** Skills of scope user, system and admin. */
  appSkills: SkillInfo[];
}

/** The skill document that is being edited; it stays open until another takes its place. */
export interface SkillEditor {
  /** Empty: none. */
  path: string;
  text: string;
  savedText: string;
  saving: boolean;
}

export const EMPTY_THREAD: ThreadUi = Object.freeze({
  runStatus: "idle",
  awaitingInput: false,
  questions: [],
  inputRequestId: "",
  answers: {},
  questionIndex: 0,
  submittingAnswers: false,
  queue: [],
  sending: false,
  completionFlash: false,
  finished: false,
  showSubthreads: false,
  runs: [],
  hasOlder: false,
  loadingOlder: false,
}) as ThreadUi;

/** The marks of a thread whose agent asks nothing. */
export const NO_QUESTIONS = {
  awaitingInput: false,
  questions: EMPTY_THREAD.questions,
  inputRequestId: "",
  answers: EMPTY_THREAD.answers,
  questionIndex: 0,
};

export const EMPTY_PROJECT: ProjectUi = Object.freeze({
  previewUrl: "",
  history: { commits: [], open: false, loading: false },
  selectedGitFile: null,
  commitMessage: "",
  gitInitFlash: false,
  showArchivedThreads: false,
  open: true,
}) as ProjectUi;

export const EMPTY_DRAFT: ComposerDraft = Object.freeze({ text: "", attachments: [], files: [] }) as ComposerDraft;

export function createStores(settingsTab: SettingsTab) {
  return {
    catalog: makeStore<Catalog>({ workspaces: [], projects: [], threads: [], loaded: false, childrenByRun: {} }),
    selection: makeStore<Selection>({ workspaceId: null, projectId: null, threadId: null }),
    threads: makeRecordStore<ThreadUi>(EMPTY_THREAD),
    projects: makeRecordStore<ProjectUi>(EMPTY_PROJECT),
    conversation: makeStore<Conversation>({
      threadId: null,
      phase: "empty",
      messages: [],
      activity: [],
      drafts: [],
    }),
    drafts: makeRecordStore<ComposerDraft>(EMPTY_DRAFT),
    shell: makeStore<Shell>({
      narrow: false,
      sidebarOpen: false,
      rightPane: "none",
      gitPaneWidth: 520,
      maximized: false,
      altHeld: false,
      ctrlHeld: false,
      previewPopoutOpen: false,
      gitPopoutOpen: false,
      codeWindowOpen: false,
      showArchivedProjects: {},
      newThreadProjectId: null,
    }),
    dialog: makeStore<{ open: Dialog | null }>({ open: null }),
    settings: makeStore<SettingsState>({
      current: defaultAppSettings,
      loaded: false,
      tab: settingsTab,
      systemTerminals: [],
      appSkills: [],
    }),
    skillEditor: makeStore<SkillEditor>({ path: "", text: "", savedText: "", saving: false }),
    readiness: makeStore<Readiness>({
      install: null,
      codexAuth: null,
      openCodeAuth: null,
      codexLoginBusy: false,
      openCodeLoginBusy: false,
      signInNoticeDismissed: false,
      setupNoticeDismissed: false,
      setupInstalling: false,
      setupLines: [],
      updateVersion: null,
      updateDismissed: false,
      updatePending: false,
    }),
    git: makeStore<GitWork>({ busy: null, progress: null, writingMessage: false, refreshing: false }),
    log: makeStore<{ lines: string[] }>({ lines: [] }),
  };
}

export type Stores = ReturnType<typeof createStores>;
