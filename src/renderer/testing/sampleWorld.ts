// A small believable world for development and tests, with every state that a list can show.
import { defaultAppSettings } from "../../shared/defaults.ts";
import type {
  AppSettings,
  GitSnapshot,
  MessageEvent,
  OrchestrationRunDetail,
  Project,
  ProjectSettings,
  ProjectTerminalState,
  Thread,
  UserInputQuestion,
  Workspace,
} from "../../shared/records/index.ts";
import { sampleConversation, samplePlanConversation, sampleShortConversation } from "./sampleConversation.ts";

/**
 * Everything the sample core reads and changes. Messages, questions and labels are keyed by thread
 * id; settings, terminals and git by project id. Records refer to each other by id alone, and
 * nothing here checks that the other end exists.
 */
export interface World {
  /**
   * Changed in place by the sample core, so it must not be the shared defaults object.
   */
  settings: AppSettings;
  workspaces: Workspace[];
  projects: Project[];
  threads: Thread[];
  /**
   * In rising order of `streamSeq`, from 1 without gaps; the core takes the next number from the
   * length.
   */
  messages: Record<string, MessageEvent[]>;
  runs: OrchestrationRunDetail[];
  /**
   * Holds an entry only while the thread waits, since the core deletes it with the answer.
   */
  questions: Record<string, UserInputQuestion[]>;
  /**
   * May lack a project, in which case the core adds defaults on the first request.
   */
  projectSettings: Record<string, ProjectSettings>;
  terminals: Record<string, ProjectTerminalState>;
  git: Record<string, GitSnapshot>;
  /** What agents once wrote about threads; the page keeps it itself. */
  threadLabels: Record<string, string>;
}

const minute = 60_000;
const hour = 60 * minute;
const day = 24 * hour;

/**
 * Counts back from the moment of the call, so the sample looks equally recent whenever it is
 * built.
 */
export const ago = (ms: number) => new Date(Date.now() - ms).toISOString();

/**
 * Creation lies one day before the last change: an age of two hours gives a record created 26
 * hours ago.
 */
const records = (age: number) => ({ createdAt: ago(age + day), updatedAt: ago(age) });

export const makeWorkspace = (id: string, name: string, color = "#64748b"): Workspace => ({
  ...records(0),
  id,
  name,
  icon: "",
  color,
});

/**
 * The extra fields come last and replace the defaults. The default workspace id matches the one
 * that `emptyWorld` creates.
 */
export const makeProject = (id: string, more: Partial<Project> = {}): Project => ({
  ...records(day),
  id,
  workspaceId: "default",
  name: id,
  path: `/home/ada/code/${id}`,
  color: "#64748b",
  ...more,
});

/**
 * `age` sets both dates. Another harness needs `harnessId` and `provider` together, because
 * neither is derived from the other.
 */
export const makeThread = (id: string, projectId: string, age = 0, more: Partial<Thread> = {}): Thread => ({
  ...records(age),
  id,
  projectId,
  title: id,
  harnessId: "codex",
  provider: "codex",
  status: "created",
  runState: "idle",
  ...more,
});

/**
 * A function, so that each caller gets containers of its own, and the settings are cloned for the
 * same reason. One workspace is always there because new projects go to the first.
 */
export const emptyWorld = (): World => ({
  settings: structuredClone(defaultAppSettings),
  workspaces: [makeWorkspace("default", "Default", "#2563eb")],
  projects: [],
  threads: [],
  messages: {},
  runs: [],
  questions: {},
  projectSettings: {},
  terminals: {},
  git: {},
  threadLabels: {},
});

/**
 * Threads and projects are built first, because the messages and the git states are derived from
 * them. The ids have to agree across the lists: `limits-tests` is a thread, the child of `limits`
 * and the child of the run.
 */
export function sampleWorld(): World {
  const threads = [
    makeThread("limits", "atlas-api", 2 * minute, { title: "Rate limits per tenant", runState: "running" }),
    makeThread("limits-tests", "atlas-api", 3 * minute, {
      title: "Write limiter tests",
      parentThreadId: "limits",
      runState: "running",
    }),
    makeThread("sessions", "atlas-api", 20 * minute, {
      title: "Migrate sessions to SQLite",
      runState: "awaiting_input",
    }),
    makeThread("upload", "atlas-api", 2 * hour, { title: "Flaky upload test" }),
    makeThread("release", "atlas-api", 3 * day, { title: "Release checklist", pinnedAt: ago(day) }),
    makeThread("colours", "atlas-api", 5 * hour, {
      title: "Error colours in the admin view, which nobody can read",
      color: "#7c3aed",
      harnessId: "gemini",
      provider: "gemini",
    }),
    makeThread("old-logs", "atlas-api", 9 * day, { title: "Trim old logs", archivedAt: ago(4 * day) }),
    makeThread("old-fonts", "atlas-api", 12 * day, { title: "Self-host the fonts", archivedAt: ago(4 * day) }),
    makeThread("checkout", "storefront", 4 * minute, { title: "Checkout on small screens", runState: "running" }),
    makeThread("search", "storefront", 6 * minute, { title: "Search suggestions", runState: "running" }),
    makeThread("notes", "field-notes", 2 * day, { title: "Export to PDF" }),
    makeThread("invoice", "billing", 30 * minute, { title: "Invoice numbers", runState: "running" }),
    makeThread("playground", "sandbox", 4 * day, { title: "Try the new parser" }),
  ];
  // The first five own the threads above by id. `clients` and `labs` have to exist among the
  // workspaces below.
  const projects = [
    makeProject("atlas-api", { color: "#2563eb" }),
    makeProject("storefront", { color: "#059669" }),
    makeProject("field-notes", { color: "#d97706" }),
    makeProject("billing", { workspaceId: "clients", color: "#dc2626" }),
    makeProject("sandbox", { workspaceId: "labs", color: "#7c3aed" }),
    makeProject("old-site", { archivedAt: ago(20 * day) }),
    makeProject("prototype", { archivedAt: ago(40 * day) }),
    makeProject("hackday", { archivedAt: ago(90 * day) }),
  ];
  // Used for both the proposal and the child, so that `taskKey` matches a task of the run.
  const task = { key: "tests", title: "Write limiter tests", prompt: "Cover the tenant buckets." };
  return {
    ...emptyWorld(),
    workspaces: [
      makeWorkspace("default", "Default", "#2563eb"),
      makeWorkspace("clients", "Clients", "#059669"),
      makeWorkspace("labs", "Labs"),
    ],
    projects,
    threads,
    messages: Object.fromEntries(
      threads.map(({ id, title, updatedAt }) => {
        // The log is laid out backwards from the thread's last change, so no message is newer than
        // the thread.
        const end = Date.parse(updatedAt);
        if (id === "limits") return [id, sampleConversation(id, end)];
        // This thread waits for input, so its log ends in a plan, and it has a question under the
        // same id below.
        if (id === "sessions") return [id, samplePlanConversation(id, end)];
        // The other threads get a short log that uses their title as the prompt.
        return [id, sampleShortConversation(id, end, title)];
      }),
    ),
    runs: [
      {
        run: {
          ...records(3 * minute),
          id: "run-1",
          parentThreadId: "limits",
          proposal: {
            reason: "Tests can be written beside the change.",
            parentGoal: "Limits per tenant",
            tasks: [task],
          },
          policy: "auto",
          status: "running",
        },
        children: [
          {
            ...records(3 * minute),
            id: "child-1",
            runId: "run-1",
            taskKey: task.key,
            childThreadId: "limits-tests",
            title: task.title,
            prompt: task.prompt,
            status: "running",
          },
        ],
      },
    ],
    questions: {
      sessions: [
        {
          id: "store",
          header: "Session store",
          question: "Should the old store stay readable for one release?",
          options: [
            { label: "Yes", description: "Both stores are read, only the new one is written." },
            { label: "No", description: "Everybody signs in again." },
          ],
        },
      ],
    },
    projectSettings: { "atlas-api": atlasSettings() },
    terminals: { "atlas-api": atlasTerminals() },
    git: Object.fromEntries(projects.map(({ id }) => [id, id === "atlas-api" ? atlasGit() : cleanGit()])),
    threadLabels: {
      limits: "Token bucket in the gateway",
      "limits-tests": "Sub-thread",
      sessions: "Plan waits for you",
      upload: "Retry without sleeping",
      colours: "Contrast of the status badges",
      checkout: "Buttons below the fold",
      search: "Suggestions while typing",
    },
  };
}

/**
 * Builds new lists and objects on each call, so that changing one project's settings cannot reach
 * another's.
 */
export const makeProjectSettings = (projectId: string, more: Partial<ProjectSettings> = {}): ProjectSettings => ({
  ...records(0),
  projectId,
  envVars: {},
  devCommands: [],
  webLinks: [],
  overflowActionCommandIds: [],
  browserEnabled: true,
  autoStartDevTerminal: false,
  ...more,
});

/**
 * The command ids matter beyond this object: `atlasTerminals` builds one terminal from each, and
 * the core starts `default` when no id is given.
 */
const atlasSettings = () =>
  makeProjectSettings("atlas-api", {
    envVars: { LOG_LEVEL: "debug" },
    devCommands: [
      { id: "default", name: "Dev server", command: "npm run dev", autoStart: true, stayRunning: false },
      { id: "tests", name: "Tests", command: "npm test", autoStart: false, stayRunning: false, hotkey: "Mod+Shift+E" },
      { id: "build", name: "Build", command: "npm run build", autoStart: false, stayRunning: false },
    ],
    webLinks: [{ id: "docs", name: "Docs", url: "https://docs.example.com/" }],
    lastDetectedPreviewUrl: "http://localhost:5173/",
  });

/**
 * Turns each command into a terminal: `id` becomes `commandId`, and the hotkey is dropped because
 * it belongs to the settings only. The project is running because its `default` terminal is.
 */
const atlasTerminals = (): ProjectTerminalState => ({
  projectId: "atlas-api",
  running: true,
  outputTail: "",
  updatedAt: ago(minute),
  terminals: atlasSettings().devCommands.map(({ id, hotkey: _, ...command }) => ({
    ...command,
    commandId: id,
    running: id === "default",
    outputTail: id === "default" ? "ready in 312 ms\r\n  Local: http://localhost:5173/\r\n" : "",
    updatedAt: ago(minute),
  })),
});

/**
 * Returns a new snapshot each time, so projects never share one.
 */
export const cleanGit = (): GitSnapshot => ({
  state: {
    insideRepo: true,
    branch: "main",
    upstream: "origin/main",
    ahead: 0,
    behind: 0,
    clean: true,
    addedLines: 0,
    removedLines: 0,
    stagedCount: 0,
    unstagedCount: 0,
    untrackedCount: 0,
    files: [],
    branches: [{ name: "main", upstream: "origin/main", isCurrent: true, isLocal: true, isOnOrigin: true }],
  },
  outgoingCommits: [],
  incomingCommits: [],
});

function atlasGit(): GitSnapshot {
  // Takes the two status letters that git prints, index first. `M` and `M` is staged and unstaged,
  // a space and `D` is only unstaged, and two question marks are only untracked.
  const file = (path: string, indexStatus: string, workTreeStatus: string) => ({
    path,
    indexStatus,
    workTreeStatus,
    staged: !" ?".includes(indexStatus),
    unstaged: !" ?".includes(workTreeStatus),
    untracked: indexStatus === "?",
  });
  // Only a branch on both sides gets an upstream, so `tenant-limits` has none.
  const branch = (name: string, isLocal: boolean, isOnOrigin: boolean) => ({
    name,
    isCurrent: name === "main",
    isLocal,
    isOnOrigin,
    ...(isLocal && isOnOrigin && { upstream: `origin/${name}` }),
  });
  // The counts below are written by hand and have to follow this list. `limiter.ts` is both staged
  // and unstaged, so 1 + 3 + 1 makes five for four files.
  const files = [
    file("src/gateway/limiter.ts", "M", "M"),
    file("src/gateway/old-limiter.ts", " ", "D"),
    file("test/gateway/limiter.test.ts", " ", "M"),
    file("docs/limits.md", "?", "?"),
  ];
  // `ahead` and `behind` match the two outgoing commits and the incoming one. Of the 40 ticket
  // branches every third is local, from `ticket-1200` on, which makes 14.
  return {
    state: {
      ...cleanGit().state,
      ahead: 2,
      behind: 1,
      clean: false,
      addedLines: 128,
      removedLines: 34,
      stagedCount: 1,
      unstagedCount: 3,
      untrackedCount: 1,
      files,
      branches: [
        branch("main", true, true),
        branch("tenant-limits", true, false),
        branch("release/2.4", true, true),
        ...Array.from({ length: 40 }, (_, index) => branch(`ticket-${1200 + index}`, index % 3 === 0, true)),
      ],
    },
    outgoingCommits: [
      { hash: "4f1c2aa", summary: "Count requests by tenant" },
      { hash: "90b1e37", summary: "Name the buckets after plans" },
    ],
    incomingCommits: [{ hash: "c7d0551", summary: "Raise the limit of the free plan" }],
  };
}

/** A world of the given size, its threads spread evenly over the projects. */
export function largeWorld(projectCount = 200, threadCount = 5000): World {
  const colors = ["#2563eb", "#059669", "#d97706", "#dc2626", "#7c3aed", "#64748b"];
  // The six colours repeat, so `project-6` looks like `project-0`.
  const projects = Array.from({ length: projectCount }, (_, index) =>
    makeProject(`project-${index}`, { color: colors[index % colors.length] }),
  );
  // Thread 201 of the default size lands in `project-1`, and each thread is a minute older than
  // the one before. A parent lies exactly `projectCount` places earlier and so in the same
  // project: 203 belongs to `thread-3`, both in `project-3`. The check on the index keeps the
  // parent's number from going below zero.
  const threads = Array.from({ length: threadCount }, (_, index) =>
    makeThread(`thread-${index}`, `project-${index % projectCount}`, index * minute, {
      title: `Thread ${index} of many`,
      ...(index % 7 === 3 && { archivedAt: ago(day) }),
      ...(index % 11 === 5 && index >= projectCount && { parentThreadId: `thread-${index - projectCount}` }),
    }),
  );
  // Adds no messages, so every thread opens with an empty log.
  return { ...emptyWorld(), projects, threads };
}
