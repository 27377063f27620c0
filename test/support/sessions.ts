import { realpathSync } from "node:fs";
import { onTestFinished } from "vitest";
import { PermissionEngine } from "../../src/services/agent/permissionEngine.ts";
import { SessionManager } from "../../src/services/agent/sessionManager.ts";
import { temporaryRepository } from "../../src/services/store/testing.ts";
import { readStoredActivity } from "../../src/shared/activity.ts";
import type { ComposerOptions, SessionEvent, Thread } from "../../src/shared/records/index.ts";
import { createCodexHome } from "./codexHome.ts";
import { type ModelScript, startModelServer } from "./modelServer.ts";
import { makeRepository } from "./repositories.ts";

export const CODING: ComposerOptions = { collaborationMode: "coding" };

/** A core's sessions on a store, a git project and a language model of their own, with the real codex program. */
export async function startSessions(script: ModelScript = [], files: Record<string, string> = { "a.txt": "one\n" }) {
  const model = await startModelServer(script);
  const home = createCodexHome(model.address);
  const store = temporaryRepository();
  const folder = realpathSync(makeRepository(files));
  store.repository.setSettings({ envVars: home.env, codexDefaults: { ...CODING, approvalPolicy: "never" } });
  const project = store.repository.createProject({ name: "Project", path: folder });

  const events: SessionEvent[] = [];
  const errors: unknown[] = [];
  const listeners = new Set<() => void>();
  const open = (quietMs?: number) =>
    new SessionManager({
      repository: store.repository,
      permissionEngine: new PermissionEngine(store.repository, "prompt_on_risk"),
      emit(event) {
        events.push(event);
        for (const listener of listeners) listener();
      },
      logError: (message, error) => errors.push([message, error]),
      quietMs,
    });

  const world = {
    manager: open(),
    /** Failures that nobody waited for. */
    errors,
    events,
    model,
    folder,
    project,
    home,
    get repository() {
      return store.repository;
    },

    newThread: (given: Partial<Thread> = {}): Thread =>
      store.repository.createThread({ projectId: project.id, title: "Thread", ...given }),

    /** Resolves with the first event that fits, from the past or to come. */
    async heard(fits: string | ((event: SessionEvent) => unknown), threadId?: string): Promise<SessionEvent> {
      const matches = (event: SessionEvent) =>
        (!threadId || event.threadId === threadId) &&
        (typeof fits === "string" ? event.payload.startsWith(fits) : fits(event));
      const find = () => events.find(matches);
      return new Promise((resolve) => {
        const look = () => {
          const found = find();
          if (!found) return;
          listeners.delete(look);
          resolve(found);
        };
        listeners.add(look);
        look();
      });
    },

    /** Resolves when the thread's agent has nothing left to do. */
    idle: (threadId: string): Promise<void> =>
      new Promise((resolve) => {
        const look = () => {
          if (world.manager.getRunState(threadId) !== "idle") return;
          listeners.delete(look);
          resolve();
        };
        listeners.add(look);
        look();
      }),

    /** Sends a prompt and waits for the end of everything that it starts. */
    async ask(threadId: string, input: string, options?: ComposerOptions): Promise<void> {
      if (!(await world.manager.sendInput(threadId, input, options))) throw new Error(`Not sent: ${input}`);
      await world.idle(threadId);
    },

    /** The conversation as it is stored: "user: Hi", "assistant: Hello", and activity by its text. */
    log: (threadId: string): string[] =>
      store.repository
        .listMessagesForFork({ threadId })
        .map((entry) => readStoredActivity(entry)?.payload ?? `${entry.role}: ${entry.content}`),

    /** What the model was last told by the user's side, without what codex adds by itself. */
    remembered: (): string[] =>
      ((model.requests.at(-1)?.body.input ?? []) as { role?: string; content: { text?: string }[] }[])
        .filter((item) => item.role === "user")
        .map((item) => item.content.map((part) => part.text ?? "").join(""))
        .filter((text) => !/^(<environment_context|# AGENTS|<permissions|<collaboration)/.test(text)),

    /** Ends the core and starts another one on the same data. */
    async restart(quietMs?: number): Promise<void> {
      await world.manager.shutdown();
      await store.reopen();
      events.length = 0;
      world.manager = open(quietMs);
    },
  };
  onTestFinished(async () => {
    await world.manager.shutdown();
    await store.remove();
    await model.close();
    home.remove();
  });
  return world;
}
