// What the desktop UI can do, in one record that is built once. Controllers hold the operations and reach each other
// through it; components select from the stores and call. Nothing here knows React, except `useApp`.
import { createContext, useContext } from "react";
import type { DesktopApi } from "../shared/bridge.ts";
import type { MainPageData } from "../shared/pages.ts";
import type {
  ComposerOptions,
  DependencyKey,
  HarnessId,
  MessageAttachment,
  MessageEvent,
  MessagePage,
  Project,
  ProjectSettings,
  ProjectTerminalState,
  SessionEvent,
  Thread,
  ThreadRunState,
  UserInputQuestion,
  WebLink,
} from "../shared/records/index.ts";
import type { QueuedPrompt, Selection, Stores } from "./state/stores.ts";
import type { WindowMode } from "./windowMode.ts";

export interface App {
  mode: WindowMode;
  api: DesktopApi;
  stores: Stores;
  /** Adds a line to the activity log. */
  log(line: string): void;
  /** Awaits the work; a failure becomes one log line, the prefix and the error's text, and the answer is undefined. */
  report<Result>(prefix: string, work: Promise<Result> | (() => Promise<Result>)): Promise<Result | undefined>;

  load: LoadController;
  selection: SelectionController;
  threads: ThreadsController;
  projects: ProjectsController;
  workspaces: WorkspacesController;
  actions: ActionsController;
  skills: SkillsController;
  panes: PanesController;
  git: GitController;
  readiness: ReadinessController;
  conversation: ConversationController;
  composer: ComposerController;
  sound: SoundController;
}

/** Asks the core for data and keeps the catalogue current. */
export interface LoadController {
  /** The start-up load, in every window mode. What came with the page isn't asked for. */
  start(data?: MainPageData): Promise<void>;
  /** Workspaces, projects and threads anew, then one repair of the selection. Calls made meanwhile share the next one. */
  refresh(): Promise<void>;
  settings(): Promise<void>;
  orchestration(parentThreadId: string): Promise<void>;
  projectSettings(projectId: string): Promise<ProjectSettings>;
  projectSkills(projectId: string): Promise<void>;
  projectFiles(projectId: string): Promise<void>;
  terminals(projectId: string): Promise<ProjectTerminalState>;
  /** Puts one project or thread as the core answered it into the lists. */
  mergeProject(project: Project): void;
  mergeThread(thread: Thread): void;
  /** Whether a thread's agent is at work, as the core said last: sets `runStatus` and `awaitingInput`. */
  takeRunState(threadId: string, runState: ThreadRunState): void;
  dispose(): void;
}

export interface SelectionController {
  /** Changes any part of the selection; the workspace follows the project. Opens the thread, activates the project. */
  select(change: Partial<Selection>): void;
  /** Opens a thread and selects its project and workspace. */
  openThread(projectId: string, threadId: string): void;
  /** Selects a project and opens its newest thread, or a new one where it has none. */
  focusProject(projectId: string): Promise<void>;
  selectWorkspace(workspaceId: string): Promise<void>;
  /** The project of the open thread, else the selected one. */
  contextProject(): Project | undefined;
  /** The harness of the open thread, else the default one. */
  harnessId(): HarnessId;
}

export interface ThreadsController {
  /** Asks in the sidebar for the title of a new thread. */
  startNew(projectId?: string): void;
  create(projectId?: string, title?: string, harnessId?: HarnessId): Promise<Thread | undefined>;
  rename(threadId: string, title: string): Promise<void>;
  setArchived(thread: Thread, archived: boolean): Promise<void>;
  setPinned(thread: Thread, pinned: boolean): Promise<void>;
  setColor(thread: Thread, color: string): Promise<void>;
  /** Asks first. */
  remove(thread: Thread): Promise<void>;
  removeArchived(projectId: string): Promise<void>;
  /** Allowed until the first prompt. */
  switchHarness(harnessId: HarnessId, model: string): Promise<void>;
  canSwitchHarness(): boolean;
  stopSubthread(childThreadId: string): Promise<void>;
}

export interface ProjectsController {
  openFromFolder(): Promise<void>;
  /** Open their dialogs; without a default project directory, the user is asked for it first. */
  startNew(): Promise<void>;
  startImport(): Promise<void>;
  createNew(request: { name: string; monorepo: boolean; templateIds: string[] }): Promise<void>;
  importFromPath(path: string): Promise<void>;
  cloneFromUrl(url: string): Promise<void>;
  rename(projectId: string, name: string): Promise<void>;
  setArchived(project: Project, archived: boolean): Promise<void>;
  /** Asks first. */
  remove(projectId: string): Promise<boolean>;
  openSettings(projectId?: string): Promise<void>;
  /** Saves nothing unless everything in it is right. */
  saveSettings(projectId: string, draft: ProjectSettingsDraft): Promise<void>;
  moveToWorkspace(projectId: string, workspaceId: string): Promise<void>;
}

/** What the project settings dialog edits, as typed. */
export interface ProjectSettingsDraft {
  name: string;
  color: string;
  workspaceId: string;
  envText: string;
  webLinks: WebLink[];
}

/** Skills, and the one document of theirs that this window edits. */
export interface SkillsController {
  /** For one project, or for all without its id. */
  setEnabled(path: string, enabled: boolean, projectId?: string): Promise<void>;
  /** Makes a skill in the project's folder and opens it in the editor. */
  create(projectId: string, name: string): Promise<void>;
  /** Opens a document in the editor; asks first when that would lose changes. */
  edit(path: string): Promise<void>;
  setText(text: string): void;
  save(): Promise<void>;
}

export interface WorkspacesController {
  create(request: { name: string; color: string; moveProjectIds: string[] }): Promise<void>;
  rename(workspaceId: string): Promise<void>;
  setColor(workspaceId: string, color: string): Promise<void>;
  /** Asks first. */
  remove(workspaceId: string): Promise<void>;
}

/** The project's own commands, running in its action terminals. */
export interface ActionsController {
  start(projectId: string, commandId?: string): Promise<void>;
  stop(projectId: string, commandId?: string): Promise<void>;
  restart(projectId: string, commandId: string): Promise<void>;
  /** Hides a failed result until the action runs again. */
  dismissResult(projectId: string, commandId: string): void;
  /** Applies dismissed results to a state before it is stored. */
  normalizeState(state: ProjectTerminalState): ProjectTerminalState;
  openSystemTerminal(projectId?: string, terminalId?: string): Promise<void>;
  openFiles(projectId?: string): Promise<void>;
}

/** What stands beside the conversation, and the windows that belong to it. */
export interface PanesController {
  /** The right pane shows the preview or git, never both. */
  togglePreview(): void;
  toggleGit(): void;
  toggleCodeWindow(): Promise<void>;
  openPreviewPopout(): Promise<void>;
  closePreviewPopout(): Promise<void>;
  /** The selected project's preview in the default browser. */
  openPreviewOutside(): Promise<void>;
  openPopoutDevTools(): Promise<void>;
  openWebLink(link: WebLink): Promise<void>;
  openExternal(url: string): Promise<void>;
}

/**
 * Git for the selected project. One operation runs at a time; another one asked for meanwhile is not started. Each
 * belongs to the project that was selected when it began, logs its failure and then reads the state anew.
 */
export interface GitController {
  /** Reads the state and the commits of a project anew. The newest answer holds; a failure reaches the caller. */
  refresh(projectId: string): Promise<void>;
  /** What a refresh button does. */
  refreshNow(): Promise<void>;
  fetch(): Promise<void>;
  /** Fetches, pulls and pushes. */
  sync(): Promise<void>;
  /** One file, or everything. */
  stage(path?: string): Promise<void>;
  unstage(path?: string): Promise<void>;
  /** Throws away everything that isn't staged. Asks first. */
  discardUnstaged(): Promise<void>;
  /** Commits with the project's `commitMessage`; the agent writes one where it is blank. */
  commit(): Promise<void>;
  /** Fetch, pull, stage, commit and push in turn, stopping at the first failure. */
  pushAll(): Promise<void>;
  init(): Promise<void>;
  /** True once git has answered, whatever it said; false when the name can't be one or nothing was asked. */
  switchOrCreateBranch(name: string): Promise<boolean>;
  selectFile(projectId: string, path: string | null): void;
  /** Reads the diff of the selected file into the project's record. */
  loadDiff(projectId: string): Promise<void>;
  toggleHistory(): Promise<void>;
  /** Hands the conflicted files to an agent, in a thread of their own. */
  resolveConflicts(): Promise<void>;
  togglePopout(): Promise<void>;
}

/** Whether agents can run, and what is missing. */
export interface ReadinessController {
  refreshInstall(): Promise<void>;
  refreshCodexAuth(): Promise<void>;
  refreshOpenCodeAuth(): Promise<void>;
  loginCodex(): Promise<void>;
  /** Installs the shared tools that are missing, unless told otherwise. True when all went well. */
  installDependencies(targets?: DependencyKey[]): Promise<boolean>;
  /** Logs what a harness needs and checks it again. */
  checkHarness(harnessId: HarnessId): Promise<void>;
  /** An agent run failed for want of a sign-in: the notice shows again. */
  codexSignInNeeded(): void;
  checkForUpdate(): Promise<void>;
  installUpdate(): Promise<void>;
}

/** What an agent proposed in an answer, or the steps that it ticks off while it works. */
export interface Plan {
  id: string;
  threadId: string;
  source: "proposed" | "todo";
  ts: string;
  /** One line. */
  summary: string;
  markdown: string;
}

export interface TimelineView {
  isAtEnd(): boolean;
  scrollToEnd(): void;
  /** Scrolls by what the window shows: down with 1, up with -1. */
  turnPage(step: 1 | -1): void;
}

/** The open thread's timeline, and what every session event means. */
export interface ConversationController {
  /** Loads the newest page, starts the session, scrolls to the end. Only the main window calls it. */
  activate(threadId: string | null): Promise<void>;
  applyPage(threadId: string, page: MessagePage, mode: "replace" | "prepend"): void;
  loadOlder(threadId: string): Promise<void>;
  /** The run state that an event carries is in the stores already, and the thread of a new prompt at the top. */
  handleEvent(event: SessionEvent): void;
  /** Shows a prompt that the core has accepted until its stored entry is announced. */
  showLocalPrompt(threadId: string, input: string, attachments: MessageAttachment[]): void;
  forkFrom(message: MessageEvent): Promise<void>;
  /** A plan of the open thread, or of the thread whose plans the viewer shows. */
  findPlan(planId: string): Plan | undefined;
  openPlanViewer(planId: string): void;
  /** Lets the sub-threads start that an agent has proposed. */
  approveSubthreads(runId: string): Promise<void>;
  /** The timeline says how it can be scrolled; the answer takes that back. */
  attachView(view: TimelineView): () => void;
  /** Whether the newest part of the timeline is in view. */
  isAtEnd(): boolean;
  scrollToEnd(): void;
  turnPage(step: 1 | -1): void;
  dispose(): void;
}

export interface ComposerView {
  /** Puts the caret at a position of the open thread's text, or leaves it where it was. */
  focus(caret?: number): void;
}

/** What a person writes, and its way to the agent: at once, queued or steered. */
export interface ComposerController {
  /** The options that a thread's next prompt will carry. */
  optionsOf(threadId: string | null): ComposerOptions;
  setOptions(change: ComposerOptions): void;
  /** Puts text into the open thread's composer; `focus` puts the caret at its end. */
  setText(text: string, options?: { focus?: boolean; caret?: number }): void;
  /** Every change that the person makes to a thread's text. */
  edit(threadId: string, text: string): void;
  /** A file picked for an "@" mention in the text. */
  mentionFile(threadId: string, path: string): void;
  /** Adds the images among the files to the open thread's next prompt. */
  attach(files: Iterable<File>): Promise<void>;
  removeAttachment(threadId: string, attachmentId: string): void;
  focus(): void;
  /** The text box says how it takes the focus; the answer takes that back. */
  attachView(view: ComposerView): () => void;
  /** Sends what the open thread's composer holds, or queues it behind the run. A failure puts it back and is logged. */
  send(): Promise<void>;
  steer(): Promise<void>;
  stop(): Promise<void>;
  /** Sends a prompt at once, or queues it behind what is under way. Rejects when the core doesn't take it. */
  sendPrompt(threadId: string, prompt: QueuedPrompt): Promise<void>;
  /** Sends the thread's first queued prompt, unless a run or such a send is in flight. */
  drainQueue(threadId: string): void;
  steerQueued(threadId: string, prompt: QueuedPrompt): Promise<void>;
  cancelQueued(threadId: string, promptId: string): void;
  buildPlan(planId: string): Promise<void>;
  /** Lets the agent sum up the open thread so far, which makes room for more. */
  summarize(): Promise<void>;
  review(): Promise<void>;
  /** Marks an answer. Choosing the marked one again goes on to the next question, and submits after the last. */
  chooseAnswer(question: UserInputQuestion, label: string): void;
  writeAnswer(question: UserInputQuestion, text: string): void;
  showQuestion(index: number): void;
  submitAnswers(): Promise<void>;
  /** Leaves questions unanswered that no run waits for. */
  dismissQuestions(): void;
}

export interface SoundController {
  completed(): void;
  attention(): void;
  dispose(): void;
}

const AppContext = createContext<App | null>(null);
export const AppProvider = AppContext.Provider;

export function useApp(): App {
  const app = useContext(AppContext);
  if (!app) throw new Error("This component stands outside the application.");
  return app;
}
