// A core in the page: answers from a world in memory and changes it, so that the whole UI can be used without one.

import type {
  GitCommandResult,
  InstallStatus,
  MessageEvent,
  Project,
  ProjectTerminal,
  SessionEvent,
  SessionEventData,
  SkillInfo,
  Thread,
  ThreadRunState,
} from "../../shared/records/index.ts";
import { describeSkill, newSkillDocument } from "../../shared/skillDocuments.ts";
import { collectThreadFamily } from "../../shared/threads.ts";
import { createFakeBridge, type FakeBridge } from "./fakeBridge.ts";
import {
  ago,
  cleanGit,
  makeProject,
  makeProjectSettings,
  makeThread,
  makeWorkspace,
  type World,
} from "./sampleWorld.ts";

/**
 * Used when a request for events names no prompt count.
 */
const PROMPTS_PER_PAGE = 3;
/**
 * A function, because each record and event needs the time of its own moment.
 */
const now = () => ago(0);
/**
 * Many handlers answer with this one object. That works because `copies` clones it for each
 * caller.
 */
const ok = { ok: true };
const gitDone: GitCommandResult = { ok: true, stdout: "", stderr: "" };
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

const sampleDiff = `diff --git a/src/gateway/limiter.ts b/src/gateway/limiter.ts
--- a/src/gateway/limiter.ts
+++ b/src/gateway/limiter.ts
@@ -12,6 +12,7 @@ export function limiter(options: LimiterOptions) {
   const buckets = new Map<string, Bucket>()
-  const key = request.ip
+  const key = request.tenant?.id ?? request.ip
+  const bucket = buckets.get(key) ?? refill(options, now())
   if (bucket.tokens < 1) return tooMany(bucket.resetAt)
`;

/**
 * Builds new records on each call, since a core switches them on and off in place. The first two
 * are enabled, and only the second has the scope `repo`.
 */
const sampleSkills = (): SkillInfo[] =>
  ["review", "release-notes", "translate"].map((name, index) => ({
    name,
    path: `/home/ada/.codex/skills/${name}/SKILL.md`,
    description: `Helps to ${name.replace("-", " ")}.`,
    enabled: index < 2,
    scope: index === 1 ? "repo" : "user",
  }));

/**
 * The flags, the ready list and the details tell the same story three times, so a change to one
 * tool has to be made in each place.
 */
const installed: InstallStatus = {
  ...{ nodeOk: true, npmOk: true, gitOk: true, rgOk: true },
  ...{ codexOk: true, opencodeOk: true, geminiOk: false, cursorOk: false },
  readyHarnessIds: ["codex", "opencode"],
  details: (["node", "npm", "git", "rg", "codex", "opencode", "gemini", "cursor"] as const).map((key) => ({
    key,
    ok: key !== "gemini" && key !== "cursor",
    message: key === "gemini" || key === "cursor" ? "Not found on this computer." : "Ready",
  })),
};

/**
 * Returns the record itself and not a copy, so a caller that writes to it changes the world.
 * Inside a handler the error becomes a rejected request, because `copies` wraps handlers in async
 * functions.
 */
function find<T extends { id: string }>(list: T[], id: string, name: string): T {
  const record = list.find((candidate) => candidate.id === id);
  if (!record) throw new Error(`${name} not found`);
  return record;
}

/** Answers what a page of the log holds: the newest prompts before the given position. */
function pageOf(log: MessageEvent[], before = Number.POSITIVE_INFINITY, prompts = PROMPTS_PER_PAGE) {
  // The bound is exclusive, so `nextBeforeStreamSeq` can be sent back as it is without repeating
  // an entry.
  const older = log.filter((entry) => entry.streamSeq < before);
  const starts = older.filter((entry) => entry.role === "user").map((entry) => entry.streamSeq);
  // Pages are cut at prompts, so a turn is never split. The default sample conversation has its
  // last prompts at 41, 45, 49 and 56: the first page starts at 45, and the next one, asked for
  // before 45, starts at 33. With fewer prompts than asked for, 0 lets everything through.
  const first = starts.at(-prompts) ?? 0;
  // Without older prompts the position is left out of the answer altogether.
  const hasMore = starts.length > prompts;
  return {
    events: older.filter((entry) => entry.streamSeq >= first),
    hasMore,
    ...(hasMore && { nextBeforeStreamSeq: first }),
  };
}

/**
 * Requests change `world` in place, and the changes that a page must hear about go out as events
 * through `bridge.push`. The caller's object is used directly, so two cores that should not affect
 * each other need a world each. Prompts start `run`, which goes on after its request has been
 * answered; the other handlers finish their work before they answer.
 */
export function createSampleCore(world: World): FakeBridge {
  // Threads whose run should end early. `stop` adds to it, and `run` looks at it before each word
  // and clears the thread when it starts.
  const stopped = new Set<string>();
  const skills = sampleSkills();
  // Document text by path. It has to stay in step with `skills`, which is why `writeDocument`
  // touches both.
  const documents = new Map(skills.map(({ name, path }) => [path, newSkillDocument(name)]));
  const thread = (id: string) => find(world.threads, id, "Thread");
  const project = (id: string) => find(world.projects, id, "Project");
  // The time is assigned last, so it wins over an `updatedAt` among the values. A value of
  // `undefined` is assigned too, which is how an archive date gets cleared.
  const change = <T extends { updatedAt: string }>(record: T, values: Partial<T>) =>
    Object.assign(record, values, { updatedAt: now() });
  // One counter serves all kinds, so a project and then a thread become `new-project-1` and
  // `new-thread-2`.
  let lastId = 0;
  const newId = (kind: string) => `new-${kind}-${++lastId}`;

  // Uses `bridge`, which is declared further down. This works because events are sent only from
  // handlers, runs and the timer, all of them after `createFakeBridge` has returned.
  function emit(threadId: string, type: SessionEvent["type"], payload: string, data?: SessionEventData) {
    bridge.push("sessions", "onEvent", { threadId, type, payload, ts: now(), data } satisfies SessionEvent);
  }

  // The record changes before the event goes out, so a listener that asks for the thread again
  // finds the new state.
  function setRunState(threadId: string, runState: ThreadRunState) {
    thread(threadId).runState = runState;
    emit(threadId, "progress", `Run state: ${runState}`, { category: "turn", runState });
  }

  function store(threadId: string, role: MessageEvent["role"], content: string): MessageEvent {
    // A thread made by `create` has no log until its first entry.
    world.messages[threadId] ??= [];
    const log = world.messages[threadId];
    // Continues the numbering of the sample logs, which also run from 1 without gaps: after four
    // entries the next is 5. Removing entries from a log would produce a number twice.
    const streamSeq = log.length + 1;
    const entry = { id: `${threadId}-${streamSeq}`, threadId, role, content, ts: now(), streamSeq };
    log.push(entry);
    thread(threadId).updatedAt = entry.ts;
    return entry;
  }

  /** A whole run in three seconds: a command, then an answer word by word. */
  async function run(threadId: string, input: string) {
    // Forgets an earlier stop, which would otherwise end this run before its first word.
    stopped.delete(threadId);
    // Stored before any event, because the event carries the stored message with its id and
    // number.
    const message = store(threadId, "user", input);
    emit(threadId, "progress", "Prompt stored", { category: "turn", message });
    setRunState(threadId, "running");
    emit(threadId, "progress", "Turn started", { category: "turn", phase: "running" });
    await pause(400);
    // Both command events spread this object, so they share an `itemId` and can be joined into one
    // step.
    const command = { category: "command", itemType: "command_execution", itemId: newId("item"), command: "npm test" };
    emit(threadId, "progress", "Running command: npm test", { ...command, status: "in_progress" });
    await pause(900);
    const done = { ...command, status: "completed", exitCode: 0, outputTail: "Tests: 18 passed" };
    emit(threadId, "progress", "Command completed: npm test", done);
    const answer = `You wrote: ${input}\n\nThis answer comes from the sample core, **word by word**, so that streaming can be seen.`;
    const itemId = newId("item");
    // Each draft holds the whole text so far, not just the new word: `You`, then `You wrote:`, and
    // so on. The search returns -1 after the last space, so the last word arrives only with the
    // final message.
    for (let end = answer.indexOf(" "); end > 0 && !stopped.has(threadId); end = answer.indexOf(" ", end + 1)) {
      const text = answer.slice(0, end);
      emit(threadId, "progress", "Drafting response...", { category: "assistant_draft", itemId, text });
      await pause(60);
    }
    // The message is stored first because the final event names its id and number. That event also
    // repeats the `itemId` of the drafts, which ties them to the finished answer.
    const { id: messageId, streamSeq } = store(threadId, "assistant", answer);
    emit(threadId, "stdout", answer, { category: "assistant_message", itemId, final: true, messageId, streamSeq });
    // Read after the loop, so a stop during the last pause still counts as an interruption.
    const phase = stopped.has(threadId) ? "interrupted" : "completed";
    emit(threadId, "progress", "Turn completed", { category: "turn", phase, status: phase });
    setRunState(threadId, "idle");
  }

  // Creates the state on first use and keeps it in the world, so later calls work on the same
  // object.
  const terminalsOf = (projectId: string) => {
    world.terminals[projectId] ??= { projectId, running: false, outputTail: "", updatedAt: now(), terminals: [] };
    return world.terminals[projectId];
  };
  // Without a command id it means the terminal `default`. An id that matches no terminal changes
  // none of them.
  function setRunning(projectId: string, running: boolean, commandId = "default") {
    const state = terminalsOf(projectId);
    state.terminals = state.terminals.map(
      (terminal): ProjectTerminal =>
        terminal.commandId === commandId ? { ...terminal, running, updatedAt: now() } : terminal,
    );
    // The project counts as running while at least one terminal does: stopping `tests` leaves it
    // true as long as `default` still runs.
    state.running = state.terminals.some((terminal) => terminal.running);
    const event = { projectId, type: "status", payload: running ? "running" : "stopped", ts: now() };
    bridge.push("projectTerminal", "onEvent", event);
    return state;
  }

  // The given values come last and win over the first workspace. Without a path, `makeProject`
  // derives one from the new id.
  function addProject(values: Partial<Project> & { name: string }): Project {
    const added = makeProject(newId("project"), { workspaceId: world.workspaces[0]!.id, updatedAt: now(), ...values });
    world.projects.push(added);
    return added;
  }

  /** Real answers cross a process boundary as copies. */
  const copies = <Handlers extends object>(handlers: Handlers): Handlers =>
    Object.fromEntries(
      Object.entries(handlers).map(([name, handler]) => [
        name,
        async (payload: unknown) => structuredClone(await handler(payload)),
      ]),
    ) as Handlers;

  const bridge = createFakeBridge({
    workspaces: copies({
      list: () => world.workspaces,
      create({ name, color, moveProjectIds = [] }) {
        const workspace = makeWorkspace(newId("workspace"), name, color);
        world.workspaces.push(workspace);
        // Moves the listed projects over; an unknown id rejects the request.
        for (const id of moveProjectIds) project(id).workspaceId = workspace.id;
        return workspace;
      },
      update: ({ id, ...values }) => change(find(world.workspaces, id, "Workspace"), values),
      delete({ id }) {
        // Has to come before the next line, so that the first workspace is one that remains. If
        // the deleted one holds projects, another has to be left to take them.
        world.workspaces = world.workspaces.filter((workspace) => workspace.id !== id);
        for (const entry of world.projects) if (entry.workspaceId === id) entry.workspaceId = world.workspaces[0]!.id;
        return ok;
      },
    }),
    projects: copies({
      list: () => world.projects,
      create: (values) => addProject(values),
      createInDirectory: ({ name, parentDir }) => addProject({ name, path: `${parentDir}/${name}` }),
      listGitRepositories: () =>
        ["atlas-api", "weather", "recipes"].map((name) => ({
          name,
          path: `/home/ada/code/${name}`,
          remoteUrl: `git@example.com:ada/${name}.git`,
        })),
      // Without a name the last part of the path is used, `weather` for `/home/ada/code/weather`.
      importFromPath: ({ path, name }) => addProject({ name: name ?? path.split("/").at(-1)!, path }),
      cloneFromGitUrl: ({ url }) =>
        addProject({
          name: url
            .split("/")
            .at(-1)!
            .replace(/\.git$/, ""),
        }),
      update: ({ id, ...values }) => change(project(id), values),
      archive: ({ id, archived }) => change(project(id), { archivedAt: archived ? now() : undefined }),
      delete({ id }) {
        world.projects = world.projects.filter((entry) => entry.id !== id);
        // The threads go with their project, so that none is left pointing to a missing one.
        world.threads = world.threads.filter((entry) => entry.projectId !== id);
        return ok;
      },
      pickPath: () => "/home/ada/code/picked",
      openTerminal: () => ok,
      openFiles: () => ok,
      listSystemTerminals: () => [
        { id: "terminal", label: "Terminal", command: "terminal", available: true, isDefault: true },
      ],
      listFiles: () =>
        ["README.md", "docs/limits.md", "src/gateway/limiter.ts", "src/gateway/headers.ts", "test/limiter.test.ts"].map(
          (path, index) => ({ path, updatedAtMs: Date.now() - index * 60_000 }),
        ),
      openWebLink: () => ok,
      getWebLinkState: () => ({ open: false }),
    }),
    projectSettings: copies({
      // Defaults are stored when first asked for, so asking again gives the same dates.
      get: ({ projectId }) => (world.projectSettings[projectId] ??= makeProjectSettings(projectId)),
      set: ({ projectId, ...values }) =>
        (world.projectSettings[projectId] = Object.assign(
          world.projectSettings[projectId] ?? makeProjectSettings(projectId),
          values,
          { updatedAt: now() },
        ) as never),
    }),
    projectTerminal: copies({
      setActiveProject: () => ok,
      getState: ({ projectId }) => terminalsOf(projectId),
      start: ({ projectId, commandId }) => setRunning(projectId, true, commandId),
      stop({ projectId, commandId }) {
        setRunning(projectId, false, commandId);
        return ok;
      },
    }),
    threads: copies({
      list: () => world.threads,
      create({ projectId, title, harnessId = "codex" }) {
        const created = makeThread(newId("thread"), projectId, 0, { title, harnessId, provider: harnessId });
        world.threads.push(created);
        return created;
      },
      // The request has a `pinned` flag where the record keeps a time, so the flag is taken out
      // and translated. A field that was not sent leaves the record alone, while `pinned: false`
      // or an empty colour clears it.
      update({ id, pinned, color, ...values }) {
        return change(thread(id), {
          ...values,
          ...(pinned !== undefined && { pinnedAt: pinned ? now() : undefined }),
          ...(color !== undefined && { color: color || undefined }),
        });
      },
      // Archives or restores all members of the family alike, but answers with the named thread
      // only.
      archive({ id, archived }) {
        for (const member of collectThreadFamily(world.threads, id)) {
          thread(member).archivedAt = archived ? now() : undefined;
        }
        return thread(id);
      },
      delete({ id }) {
        // Collected before the list is filtered, since the family is worked out from that same
        // list.
        const family = collectThreadFamily(world.threads, id);
        world.threads = world.threads.filter((entry) => !family.has(entry.id));
        return ok;
      },
      // The limit is inclusive: 4 keeps entries 1 to 4, and the next prompt in the fork becomes 5.
      // The entries are copied because each gets a new `threadId`, and the state is reset because
      // the source may be running.
      fork({ id, upToStreamSeq = Number.POSITIVE_INFINITY }) {
        const source = thread(id);
        const fork: Thread = { ...source, id: newId("thread"), title: `${source.title} (fork)`, runState: "idle" };
        world.threads.push(fork);
        world.messages[fork.id] = (world.messages[id] ?? [])
          .filter((entry) => entry.streamSeq <= upToStreamSeq)
          .map((entry) => ({ ...entry, threadId: fork.id }));
        return fork;
      },
      events: ({ threadId, beforeStreamSeq, userPromptCount }) =>
        pageOf(world.messages[threadId] ?? [], beforeStreamSeq, userPromptCount),
    }),
    orchestration: copies({
      listRuns: ({ parentThreadId }) =>
        world.runs.map(({ run }) => run).filter((run) => run.parentThreadId === parentThreadId),
      // An unknown run is answered with null and not with an error.
      getRun: ({ runId }) => world.runs.find(({ run }) => run.id === runId) ?? null,
      stopChild({ childThreadId }) {
        for (const child of world.runs.flatMap(({ children }) => children)) {
          if (child.childThreadId === childThreadId) child.status = "stopped";
        }
        setRunState(childThreadId, "idle");
        return ok;
      },
    }),
    sessions: copies({
      start: ({ threadId }) => ({ threadId, ptyPid: -1, cwd: "/", envHash: "", startedAt: now() }),
      // The state turns idle at once, while `run` notices the stop at its next word. A thread that
      // is already idle gets no event.
      stop({ threadId }) {
        stopped.add(threadId);
        if (thread(threadId).runState !== "idle") setRunState(threadId, "idle");
        return ok;
      },
      sendInput({ threadId, input }) {
        // Not awaited, so the request is answered while the run goes on. Up to its first pause
        // `run` works synchronously, so the prompt is stored and the thread is running by then.
        void run(threadId, input);
        return ok;
      },
      // Adds a prompt without starting a run, so a run under way continues with its answer to the
      // earlier input.
      steer({ threadId, input }) {
        emit(threadId, "progress", "Prompt stored", { category: "turn", message: store(threadId, "user", input) });
        return ok;
      },
      submitUserInput({ threadId, requestId }) {
        // Removed first, so that the timer at the end does not ask a question that has been
        // answered.
        delete world.questions[threadId];
        emit(threadId, "progress", "Answered", { category: "user_input_request", phase: "completed", requestId });
        setRunState(threadId, "running");
        return ok;
      },
      compact: () => ok,
      reviewThread: () => ok,
      reviewCommit: () => ok,
      generateThreadMetadata: ({ input }) => ({ title: input.slice(0, 40), description: "A sample description" }),
    }),
    installer: copies({
      doctor: () => installed,
      verify: () => installed,
      getCodexAuthStatus: () => ({ authenticated: true, requiresOpenaiAuth: true, message: "Signed in." }),
      getAvailableModels: () => ({}),
      getOpenCodeAuthStatus: () => ({
        authenticated: false,
        hasStoredCredentials: false,
        ...{ methods: [], credentialMethods: [], environmentMethods: [], credentialProviders: [] },
        environmentProviders: [],
        message: "No credentials.",
      }),
    }),
    settings: copies({
      get: () => world.settings,
      set(values) {
        Object.assign(world.settings, values);
        // Sends a copy, because events do not pass through `copies` and the next `set` changes
        // this same object.
        bridge.push("settings", "onChanged", structuredClone(world.settings));
        return world.settings;
      },
      getHttpPairingStatus: () => ({ available: false, code: null, expiresAt: null, activeSessions: [] }),
      openWindow: () => ok,
    }),
    updates: copies({ check: () => ({ available: false }), apply: () => ok }),
    windowControls: copies({ isMaximized: () => ({ ok: true, maximized: false }) }),
    preview: copies({ openPopout: () => ok, closePopout: () => ok, navigate: () => ok, openExternal: () => ok }),
    codePanel: copies({ openPopout: () => ok, closePopout: () => ok }),
    git: copies({
      // A project without a snapshot gets a clean one, which is not stored.
      getSnapshot: ({ projectId }) => world.git[projectId] ?? cleanGit(),
      getState: ({ projectId }) => (world.git[projectId] ?? cleanGit()).state,
      getDiff: () => ({ ok: true, diff: sampleDiff, truncated: false }),
      // Newest first and two hours apart: index 0 is `Change number 30` with hash `a1b2c3d` and
      // the only refs. The step between hashes keeps all 30 different.
      getSharedHistory: () =>
        Array.from({ length: 30 }, (_, index) => ({
          hash: (0xa1b2c3d + index * 7919).toString(16),
          date: ago(index * 7_200_000),
          summary: `Change number ${30 - index}`,
          ...(index === 0 && { refs: "HEAD -> main" }),
        })),
      ...{ fetch: () => gitDone, pull: () => gitDone, push: () => gitDone, sync: () => gitDone },
      ...{ stage: () => gitDone, unstage: () => gitDone, discard: () => gitDone, init: () => gitDone },
      commit: () => ({ ...gitDone, message: "Count requests by tenant", autoGenerated: true, autoStaged: true }),
      ...{ checkoutBranch: () => gitDone, createBranch: () => gitDone },
    }),
    skills: copies({
      list: () => skills,
      setEnabled({ path, enabled }) {
        for (const skill of skills) if (skill.path === path) skill.enabled = enabled;
        return ok;
      },
      readDocument({ path }) {
        const content = documents.get(path);
        // Compares with `undefined`, so that an empty document can still be read.
        if (content === undefined) throw new Error(`ENOENT: no such file or directory, open '${path}'`);
        return { content };
      },
      writeDocument({ path, content }) {
        // Has to come before the text is stored, or a new path would look known and its skill
        // would never be listed.
        if (!documents.has(path)) skills.push(describeSkill(path, content));
        documents.set(path, content);
        return ok;
      },
    }),
  });

  // Threads that wait for an answer ask again as soon as somebody listens.
  setTimeout(() => {
    // Events are not kept for later listeners, hence the delay. The questions are read when the
    // timer fires, so one answered before then is not asked.
    for (const [threadId, questions] of Object.entries(world.questions)) {
      emit(threadId, "progress", "Waiting for your input", {
        category: "user_input_request",
        phase: "awaiting_user_input",
        requestId: `request-${threadId}`,
        questions,
      });
    }
  }, 500);
  return bridge;
}
