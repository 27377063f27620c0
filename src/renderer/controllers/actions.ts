/*
 * Starts and stops a project's actions and keeps the outcome in the projects store. The core knows
 * nothing of dismissed results and goes on reporting them, so `dismissedResults` holds the
 * `updatedAt` of each by its action, and `normalizeState` takes the exit code out again while the
 * times agree. A start forgets the dismissal and stores the normalized answer; a stop loads the
 * state afterwards.
 */
import type { ProjectTerminal, ProjectTerminalState } from "../../shared/records/index.ts";
import type { ActionsController, App } from "../app.ts";
import { joinCalls } from "./joinCalls.ts";

export function createActions(app: App): ActionsController {
  const { api, stores } = app;
  const { projects, selection } = stores;
  const openProjectId = () => selection.get().projectId ?? undefined;
  // Undefined is not blank: it stands for all actions. An empty or blank id is refused, so that a
  // lost id can't be taken for that.
  const isBlank = (commandId: string | undefined) => commandId?.trim() === "";

  const controller: ActionsController = {
    /** Without an action's id, all of the project's. What runs already starts anew. */
    start: joinCalls(async (projectId, commandId) => {
      if (isBlank(commandId)) return app.log("Terminal start failed: missing command id.");
      // Done before the request, so that the new run's result can't be held back. With an id only
      // that action's entry goes, without one all of them.
      projects.patch(projectId, ({ dismissedResults = {} }) => {
        const { [commandId ?? ""]: _, ...others } = dismissedResults;
        return { dismissedResults: commandId ? others : {} };
      });
      const state = await api.projectTerminal.start({ projectId, commandId });
      projects.patch(projectId, { terminals: controller.normalizeState(state) });
    }),

    stop: joinCalls(async (projectId, commandId) => {
      if (isBlank(commandId)) return app.log("Terminal stop failed: missing command id.");
      await api.projectTerminal.stop({ projectId, commandId });
      await app.load.terminals(projectId);
    }),

    restart: (projectId, commandId) => controller.start(projectId, commandId),

    dismissResult(projectId, commandId) {
      const { terminals: state, dismissedResults } = projects.of(projectId);
      const dismissed = state?.terminals.find((terminal) => terminal.commandId === commandId);
      // Also stops a repeated dismissal. The first one gave the entry a new `updatedAt`, and
      // remembering that would no longer match the core's time, so the failure would return with
      // the next load.
      if (!state || dismissed?.lastExitCode === undefined) return;
      const updatedAt = new Date().toISOString();
      projects.patch(projectId, {
        dismissedResults: { ...dismissedResults, [commandId]: dismissed.updatedAt },
        terminals: {
          ...state,
          updatedAt,
          terminals: state.terminals.map((terminal) =>
            terminal === dismissed ? { ...withoutResult(terminal), updatedAt } : terminal,
          ),
        },
      });
    },

    normalizeState(state) {
      const { dismissedResults = {} } = projects.of(state.projectId);
      const terminals = state.terminals.map((terminal) =>
        terminal.lastExitCode && dismissedResults[terminal.commandId] === terminal.updatedAt
          ? withoutResult(terminal)
          : terminal,
      );
      // The project's own exit code is taken from this action alone, after dismissals have been
      // applied. If the action is missing or has no code, the field is left out, while `running`
      // is true as soon as any action runs.
      const main = terminals.find(({ commandId }) => commandId === state.commandId);
      return {
        ...withoutResult(state),
        terminals,
        running: terminals.some((terminal) => terminal.running),
        outputTail: main?.outputTail ?? state.outputTail,
        ...(main?.lastExitCode !== undefined && { lastExitCode: main.lastExitCode }),
      };
    },

    async openSystemTerminal(projectId = openProjectId(), terminalId) {
      if (!projectId) return app.log("Create or select a project first.");
      await api.projects.openTerminal({ projectId, terminalId });
    },

    async openFiles(projectId = openProjectId()) {
      if (projectId) await api.projects.openFiles({ projectId });
    },
  };
  return controller;
}

/**
 * Returns a copy without the field instead of setting it to undefined; the entry passed in stays
 * as it is.
 */
function withoutResult<Entry extends ProjectTerminal | ProjectTerminalState>(entry: Entry): Entry {
  const { lastExitCode: _, ...rest } = entry;
  return rest as Entry;
}
