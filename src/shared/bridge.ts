// The one table of what pages may ask of the core. The page object `desktopAPI`, the types of the request handlers
// and the check that every request has exactly one handler all come from it.
import type * as R from "./records/index.ts";

/** One request: its channel, and how the argument becomes the payload. `Payload` and `Reply` exist for the types alone. */
export interface Operation<Payload, Reply> {
  /**
   * This text is what goes to the messaging facility, not the key in the table. Renaming a key
   * changes what pages call and leaves the channel alone, so both have to be edited to keep them
   * alike.
   */
  channel: string;
  /** "none" sends nothing, whatever the page passed. */
  payload: "argument" | "none" | ((argument: never) => unknown);
  /**
   * The helpers below never set this member. It gives the two type parameters a place in the
   * structure, from which `infer` in DesktopApi and RequestHandlers reads them back; without it,
   * operations with different payloads would look the same to the compiler.
   */
  types?: (payload: Payload) => Reply;
}

/** One push channel; each window hears its events in the order in which the core sent them. */
export interface Subscription<Event> {
  /**
   * The presence of this key marks an entry as a subscription, both for OperationNames and for the
   * `in` test in createDesktopApi. A request must therefore not carry a member of this name.
   */
  event: string;
  /**
   * Unset at run time, like its namesake in Operation: it only carries the event's type to the
   * listener's signature.
   */
  types?: Event;
}

/**
 * The compiler can't infer the type arguments from a channel name, so each entry spells them out.
 * Left out, they would become unknown, and neither pages nor handlers would get a checked payload.
 */
const ask = <Payload, Reply>(channel: string): Operation<Payload, Reply> => ({ channel, payload: "argument" });
/**
 * A void payload lets pages call the function with no argument, since undefined is assignable to
 * void.
 */
const bare = <Reply>(channel: string): Operation<void, Reply> => ({ channel, payload: "none" });
const hear = <Event>(event: string): Subscription<Event> => ({ event });

/**
 * The member is a boolean and not the literal true, so callers have to look at it: a resolved
 * promise alone does not say that the request succeeded.
 */
export interface Ok {
  ok: boolean;
}
/**
 * Both toggleMaximize and isMaximized reply with this shape, so a page can handle the two replies
 * with the same code.
 */
export interface MaximizedState extends Ok {
  maximized: boolean;
}
/**
 * The default is unknown because an intersection with unknown changes nothing: plain InProject is
 * just `{ projectId: string }`, while `InProject<{ branch: string }>` requires both members.
 */
type InProject<More = unknown> = { projectId: string } & More;
/**
 * The common part of sendInput and steer. Only sendInput adds composer options to it, so a member
 * added here reaches both requests.
 */
type Prompt = {
  threadId: string;
  input: string;
  attachments?: R.MessageAttachment[];
  skills?: R.SkillReference[];
};

/**
 * The table has no type annotation on purpose of its use below: `typeof` must still see each key
 * and each entry's type arguments, which a Record type would wipe out. A new request added here
 * appears in DesktopApi at once and makes RequestHandlers demand a handler for it; a new
 * subscription appears on the page's side only.
 */
export const IPC_CHANNELS = {
  projects: {
    list: ask<{ includeArchived?: boolean } | undefined, R.Project[]>("projects:list"),
    create: ask<{ name: string; path: string; color?: string }, R.Project>("projects:create"),
    createInDirectory: ask<R.CreateInDirectoryRequest, R.Project>("projects:createInDirectory"),
    listGitRepositories: bare<R.DiscoveredRepository[]>("projects:listGitRepositories"),
    importFromPath: ask<{ path: string; name?: string }, R.Project>("projects:importFromPath"),
    cloneFromGitUrl: ask<{ url: string; name?: string }, R.Project>("projects:cloneFromGitUrl"),
    update: ask<{ id: string; workspaceId?: string; name?: string; path?: string; color?: string }, R.Project>(
      "projects:update",
    ),
    archive: {
      channel: "projects:archive",
      // Tolerates a missing or partial argument and drops any other members. Called with nothing
      // it gives an empty id and false; `{ id: "p1", archived: 1 }` becomes `{ id: "p1", archived:
      // true }`. Boolean goes by truthiness, so the text "false" also counts as true.
      payload: (argument?: { id?: string; archived?: unknown }) => ({
        id: argument?.id ?? "",
        archived: Boolean(argument?.archived),
      }),
    } as Operation<{ id: string; archived: boolean }, R.Project>,
    delete: ask<{ id: string }, Ok>("projects:delete"),
    pickPath: bare<string | null>("projects:pickPath"),
    openTerminal: ask<InProject<{ terminalId?: string }>, Ok>("projects:openTerminal"),
    listSystemTerminals: ask<undefined, R.SystemTerminalOption[]>("projects:listSystemTerminals"),
    openFiles: ask<InProject, Ok>("projects:openFiles"),
    listFiles: ask<InProject<{ limit?: number }>, R.ProjectFileEntry[]>("projects:listFiles"),
    listDirectory: ask<InProject<{ relativePath?: string }>, R.ProjectDirectoryEntry[]>("projects:listDirectory"),
    createFolder: ask<InProject<{ relativePath: string }>, Ok>("projects:createFolder"),
    renamePath: ask<InProject<{ fromRelativePath: string; toRelativePath: string }>, Ok>("projects:renamePath"),
    deletePath: ask<InProject<{ relativePath: string }>, Ok>("projects:deletePath"),
    readFile: ask<InProject<{ relativePath?: string; path?: string }>, R.ProjectFileContent>("projects:readFile"),
    /** `createOnly` refuses to replace a file that is already there. */
    writeFile: ask<
      InProject<{ relativePath?: string; path?: string; content: string; createOnly?: boolean }>,
      Ok & { mtimeMs: number }
    >("projects:writeFile"),
    onSetupEvent: hear<R.ProjectSetupEvent>("projects:setupEvent"),
    openWebLink: ask<{ url: string; name?: string; projectName?: string; focus?: boolean }, Ok>("projects:openWebLink"),
    getWebLinkState: bare<R.WebLinkWindowState>("projects:getWebLinkState"),
  },
  workspaces: {
    list: bare<R.Workspace[]>("workspaces:list"),
    create: ask<{ name: string; icon: string; color: string; moveProjectIds?: string[] }, R.Workspace>(
      "workspaces:create",
    ),
    update: ask<{ id: string; name?: string; icon?: string; color?: string }, R.Workspace>("workspaces:update"),
    delete: ask<{ id: string }, Ok>("workspaces:delete"),
  },
  projectSettings: {
    get: ask<InProject, R.ProjectSettings>("projectSettings:get"),
    set: ask<R.ProjectSettingsUpdate, R.ProjectSettings>("projectSettings:set"),
  },
  projectTerminal: {
    /** Null: no project is open any more. */
    setActiveProject: ask<{ projectId: string | null }, Ok>("projectTerminal:setActiveProject"),
    start: ask<InProject<{ commandId?: string }>, R.ProjectTerminalState>("projectTerminal:start"),
    stop: ask<InProject<{ commandId?: string }>, Ok>("projectTerminal:stop"),
    getState: ask<InProject, R.ProjectTerminalState>("projectTerminal:getState"),
    write: ask<InProject<{ commandId: string; data: string }>, Ok>("projectTerminal:write"),
    resize: ask<InProject<{ commandId: string; cols: number; rows: number }>, Ok>("projectTerminal:resize"),
    onEvent: hear<R.ProjectTerminalEvent>("projectTerminal:event"),
  },
  preview: {
    openPopout: ask<{ url: string; projectId?: string; projectName?: string }, Ok>("preview:openPopout"),
    closePopout: bare<Ok>("preview:closePopout"),
    /** Without `focus: false` the window comes to the front. */
    navigate: ask<{ url: string; projectId?: string; projectName?: string; focus?: boolean }, Ok>("preview:navigate"),
    openExternal: ask<{ url: string }, Ok>("preview:openExternal"),
    openDevTools: bare<Ok>("preview:openDevTools"),
    onEvent: hear<R.PreviewEvent>("preview:event"),
  },
  codePanel: {
    openPopout: ask<{ projectId?: string; projectName?: string } | undefined, Ok>("codePanel:openPopout"),
    closePopout: bare<Ok>("codePanel:closePopout"),
    onEvent: hear<R.CodePanelEvent>("codePanel:event"),
  },
  threads: {
    list: ask<{ projectId?: string; includeArchived?: boolean } | undefined, R.Thread[]>("threads:list"),
    create: ask<
      { projectId: string; title: string; harnessId?: R.HarnessId; provider?: R.HarnessId; parentThreadId?: string },
      R.Thread
    >("threads:create"),
    update: ask<
      {
        /**
         * The only required member here. Archiving is not among the changes: it has its own
         * request, threads.archive.
         */
        id: string;
        title?: string;
        color?: string;
        harnessId?: R.HarnessId;
        provider?: R.HarnessId;
        status?: R.ThreadStatus;
        pinned?: boolean;
      },
      R.Thread
    >("threads:update"),
    archive: ask<{ id: string; archived: boolean }, R.Thread>("threads:archive"),
    delete: ask<{ id: string }, Ok>("threads:delete"),
    fork: ask<{ id: string; upToStreamSeq?: number }, R.Thread>("threads:fork"),
    events: ask<{ threadId: string; beforeStreamSeq?: number; userPromptCount?: number }, R.MessagePage>(
      "threads:events",
    ),
    /** Somebody elsewhere, on a phone, made, changed or archived some: the lists are worth asking for again. */
    onChanged: hear<null>("threads:changed"),
  },
  orchestration: {
    listRuns: ask<{ parentThreadId: string }, R.OrchestrationRun[]>("orchestration:listRuns"),
    getRun: ask<{ runId: string }, R.OrchestrationRunDetail | null>("orchestration:getRun"),
    approveProposal: ask<{ runId: string; selectedTaskKeys?: string[] }, Ok>("orchestration:approveProposal"),
    stopChild: ask<{ childThreadId: string }, Ok>("orchestration:stopChild"),
    retryChild: ask<{ childRowId: string }, Ok>("orchestration:retryChild"),
  },
  sessions: {
    start: ask<{ threadId: string; options?: R.ComposerOptions }, R.ThreadSession>("sessions:start"),
    stop: ask<{ threadId: string }, Ok>("sessions:stop"),
    sendInput: ask<Prompt & { options?: R.ComposerOptions }, Ok>("sessions:sendInput"),
    steer: ask<Prompt, Ok>("sessions:steer"),
    submitUserInput: ask<{ threadId: string; requestId: string; answersByQuestionId: Record<string, string[]> }, Ok>(
      "sessions:submitUserInput",
    ),
    compact: ask<{ threadId: string }, Ok>("sessions:compact"),
    reviewThread: ask<{ threadId: string; instructions?: string }, Ok>("sessions:reviewThread"),
    reviewCommit: ask<{ threadId: string; sha: string; title?: string }, Ok>("sessions:reviewCommit"),
    generateThreadMetadata: ask<
      { threadId: string; input: string; options?: R.ComposerOptions },
      R.ThreadMetadataSuggestion | null
    >("sessions:generateThreadMetadata"),
    resize: ask<{ threadId: string; cols: number; rows: number }, Ok>("sessions:resize"),
    onEvent: hear<R.SessionEvent>("sessions:event"),
  },
  audio: {
    transcribe: ask<R.TranscriptionRequest, R.TranscriptionResult>("audio:transcribe"),
  },
  installer: {
    doctor: bare<R.InstallStatus>("installer:doctor"),
    installCli: ask<{ harnessId?: R.HarnessId; provider?: R.HarnessId }, R.InstallResult>("installer:installCli"),
    installDependencies: ask<{ targets?: R.DependencyKey[] } | undefined, R.InstallResult>(
      "installer:installDependencies",
    ),
    getCodexAuthStatus: bare<R.CodexAuthStatus>("installer:getCodexAuthStatus"),
    getAvailableModels: ask<
      { opencodeBinaryOverride?: string; geminiBinaryOverride?: string } | undefined,
      R.AvailableModels
    >("installer:getAvailableModels"),
    loginCodex: bare<R.AuthActionResult>("installer:loginCodex"),
    logoutCodex: bare<R.AuthActionResult>("installer:logoutCodex"),
    getOpenCodeAuthStatus: ask<{ binaryOverride?: string } | undefined, R.OpenCodeAuthStatus>(
      "installer:getOpenCodeAuthStatus",
    ),
    loginOpenCode: ask<{ cwd?: string; binaryOverride?: string; terminalId?: string } | undefined, R.AuthActionResult>(
      "installer:loginOpenCode",
    ),
    logoutOpenCode: ask<
      { cwd?: string; binaryOverride?: string; providerLabel?: string; terminalId?: string } | undefined,
      R.AuthActionResult
    >("installer:logoutOpenCode"),
    verify: bare<R.InstallStatus>("installer:verify"),
    onInstallLog: hear<string>("installer:installLog"),
  },
  permissions: {
    evaluate: ask<R.PermissionRequest, R.PermissionEvaluation>("permissions:evaluate"),
    setMode: ask<{ mode: R.PermissionMode }, Ok>("permissions:setMode"),
    getMode: bare<R.PermissionMode>("permissions:getMode"),
  },
  settings: {
    get: bare<R.AppSettings>("settings:get"),
    set: ask<R.AppSettingsUpdate, R.AppSettings>("settings:set"),
    onChanged: hear<R.AppSettings>("settings:changed"),
    getHttpPairingStatus: bare<R.HttpPairingStatus>("settings:getHttpPairingStatus"),
    createHttpPairingCode: bare<R.HttpPairingStatus>("settings:createHttpPairingCode"),
    removeHttpSession: ask<string, boolean>("settings:removeHttpSession"),
    getHttpAccessUrls: ask<Partial<R.HttpApiSettings> | undefined, string[]>("settings:getHttpAccessUrls"),
    openWindow: bare<Ok>("settings:openWindow"),
  },
  updates: {
    check: bare<R.UpdateCheckResult>("updates:check"),
    apply: bare<Ok>("updates:apply"),
  },
  windowControls: {
    minimize: bare<Ok>("windowControls:minimize"),
    toggleMaximize: bare<MaximizedState>("windowControls:toggleMaximize"),
    close: bare<Ok>("windowControls:close"),
    isMaximized: bare<MaximizedState>("windowControls:isMaximized"),
  },
  git: {
    getState: ask<InProject, R.GitState>("git:getState"),
    getSnapshot: ask<InProject, R.GitSnapshot>("git:getSnapshot"),
    getDiff: ask<InProject<{ path?: string }>, R.GitDiffResult>("git:getDiff"),
    getOutgoingCommits: ask<InProject, R.GitCommitSummary[]>("git:getOutgoingCommits"),
    getIncomingCommits: ask<InProject, R.GitCommitSummary[]>("git:getIncomingCommits"),
    getSharedHistory: ask<InProject<{ limit?: number }>, R.GitHistoryCommit[]>("git:getSharedHistory"),
    fetch: ask<InProject, R.GitCommandResult>("git:fetch"),
    pull: ask<InProject, R.GitCommandResult>("git:pull"),
    push: ask<InProject, R.GitCommandResult>("git:push"),
    sync: ask<InProject, R.GitCommandResult>("git:sync"),
    stage: ask<InProject<{ path?: string }>, R.GitCommandResult>("git:stage"),
    unstage: ask<InProject<{ path?: string }>, R.GitCommandResult>("git:unstage"),
    discard: ask<InProject<{ path?: string }>, R.GitCommandResult>("git:discard"),
    commit: ask<InProject<{ message?: string }>, R.GitCommitResult>("git:commit"),
    resolveConflictsAi: ask<InProject, R.GitCommandResult>("git:resolveConflictsAi"),
    init: ask<InProject, R.GitCommandResult>("git:init"),
    checkoutBranch: ask<InProject<{ branch: string }>, R.GitCommandResult>("git:checkoutBranch"),
    createBranch: ask<InProject<{ branch: string; checkout?: boolean }>, R.GitCommandResult>("git:createBranch"),
    /** Takes an open window to the project. Without `focus: false` it comes to the front. */
    openPopout: ask<InProject<{ projectName?: string; focus?: boolean }>, Ok>("git:openPopout"),
    closePopout: bare<Ok>("git:closePopout"),
    onEvent: hear<R.GitWindowEvent>("git:event"),
  },
  skills: {
    list: ask<{ projectId?: string } | undefined, R.SkillInfo[]>("skills:list"),
    setEnabled: ask<{ path: string; enabled: boolean; projectId?: string }, Ok>("skills:setEnabled"),
    readDocument: ask<{ path: string }, { content: string }>("skills:readDocument"),
    writeDocument: ask<{ path: string; content: string }, Ok>("skills:writeDocument"),
  },
};

type Table = typeof IPC_CHANNELS;
/**
 * Maps each key to its own name, or to never for a subscription, and then reads all the values as
 * a union, in which never disappears. For codePanel this leaves "openPopout" and "closePopout",
 * because onEvent carries an event.
 */
type OperationNames<Namespace> = {
  [Name in keyof Namespace]: Namespace[Name] extends { event: string } ? never : Name;
}[keyof Namespace];

/** The object that pages call: a function per request and per subscription. */
export type DesktopApi = {
  /**
   * Subscriptions become functions that take a listener and return the function that ends the
   * subscription. For requests, the test `undefined extends Payload` decides whether the argument
   * may be left out: `threads.list()` compiles because its payload includes undefined, while
   * `threads.delete()` without an id does not.
   */
  [Namespace in keyof Table]: {
    [Name in keyof Table[Namespace]]: Table[Namespace][Name] extends Subscription<infer Event>
      ? (listener: (event: Event) => void) => () => void
      : Table[Namespace][Name] extends Operation<infer Payload, infer Reply>
        ? undefined extends Payload
          ? (payload?: Payload) => Promise<Reply>
          : (payload: Payload) => Promise<Reply>
        : never;
  };
};

/** The core's side: exactly one handler per request. `Sender` is the window whose page asked. */
export type RequestHandlers<Sender> = {
  [Namespace in keyof Table]: {
    /**
     * Going through OperationNames keeps subscriptions out, so the core is not asked to handle
     * what it sends itself. A request without a handler is a compile error. Handlers may reply
     * directly or with a promise; pages get a promise in both cases.
     */
    [Name in OperationNames<Table[Namespace]>]: Table[Namespace][Name] extends Operation<infer Payload, infer Reply>
      ? (payload: Payload, sender: Sender) => Reply | Promise<Reply>
      : never;
  };
};

/** Builds `desktopAPI` over a messaging facility. */
export function createDesktopApi(messaging: {
  /**
   * Replies arrive as unknown, and nothing here checks them against the table. Their types on the
   * page's side rest on the cast at the end of createDesktopApi.
   */
  request(channel: string, payload?: unknown): Promise<unknown>;
  /**
   * The returned function must end the subscription, as it is handed to the page unchanged.
   */
  subscribe(event: string, listener: (payload: unknown) => void): () => void;
}): DesktopApi {
  // Runs once per call and builds all functions up front; each one closes over its own entry, so
  // no lookup in the table happens when a page calls.
  const namespaces = Object.entries(IPC_CHANNELS).map(([namespace, entries]) => {
    // Object.entries sees a union of differently shaped namespaces. The cast reduces them to the
    // two kinds of entry that the code below tells apart.
    const functions = Object.entries(
      entries as Record<string, Operation<unknown, unknown> | Subscription<unknown>>,
    ).map(([name, entry]) => {
      // This test has to come first, since a subscription has no channel or payload to take apart.
      // The wrapper passes on the event alone, whatever else the facility supplies. Each call
      // makes a new wrapper, so a page stops listening through the returned function and not by
      // naming its listener again.
      if ("event" in entry) {
        return [
          name,
          (listener: (event: unknown) => void) => messaging.subscribe(entry.event, (event) => listener(event)),
        ];
      }
      const { channel, payload } = entry;
      // The function declares no parameter, so a click event handed over by a button that uses it
      // directly as its handler is not sent along.
      if (payload === "none") return [name, () => messaging.request(channel)];
      // The argument goes out as it came, and as undefined when omitted. Types do not exist at run
      // time, so the receiving handler gets whatever the page passed.
      if (payload === "argument") return [name, (argument?: unknown) => messaging.request(channel, argument)];
      // The entry's own function shapes the argument before anything is sent, so
      // `projects.archive()` still sends an object with both members. An exception in that
      // function would be thrown straight at the caller and not arrive as a rejected promise.
      return [name, (argument?: unknown) => messaging.request(channel, payload(argument as never))];
    });
    // Object.freeze works on one level only. Each namespace is frozen here and the outer object
    // below, so that pages can replace neither a function nor a whole namespace.
    return [namespace, Object.freeze(Object.fromEntries(functions))];
  });
  // Object.fromEntries loses the exact keys, so the cast restores them without proof. A new kind
  // of entry or payload needs a change both in the branches above and in the DesktopApi type, as
  // the compiler won't notice when the two drift apart.
  return Object.freeze(Object.fromEntries(namespaces)) as DesktopApi;
}
