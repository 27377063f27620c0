import type { App } from "../app.ts";

/**
 * What Cmd or Ctrl with a letter does, wherever the focus is: the window asks for its own keys, the composer for those
 * pressed in its text. False: the letter means nothing.
 */
export function runCommandKey(app: App, letter: string): boolean {
  switch (letter.toLowerCase()) {
    case "n":
      app.threads.startNew();
      return true;
    case "t":
      if (app.stores.selection.get().projectId) {
        void app.report("Open terminal failed: ", app.actions.openSystemTerminal());
      } else app.log("Create or select a project first.");
      return true;
    default:
      return false;
  }
}
