/*
 * Turns key presses in the window into switches of project and thread, project actions and the
 * common commands. Each press goes through `handle`, whose order decides who gets a key: thread
 * and project digits first, then the project's own hotkeys, then the letters of runCommandKey. The
 * helpers answer whether they used the key, and only then is the browser's default prevented. A
 * second set of listeners records in the shell store whether Alt and Ctrl are held.
 */
import { formatHotkey, normalizeHotkey } from "../../shared/hotkeys.ts";
import type { App } from "../app.ts";
import { listedProjects, threadRows } from "../state/lookups.ts";
import { runCommandKey } from "./commands.ts";
import { isEditableTarget } from "./editable.ts";
import { isMacOS } from "./platform.ts";

/** The digit that was pressed; with Option held, macOS types another character for it. */
function digitOf({ key, code }: KeyboardEvent): number | undefined {
  // Option+3 may arrive as key "£" with code "Digit3" and still gives 3. For other keys both
  // patterns fail, and Number(undefined) is NaN, which becomes undefined.
  return Number(/^[1-9]$/.exec(key)?.[0] ?? /^Digit([1-9])$/.exec(code)?.[1]) || undefined;
}

/** The main window's keys. A key without a target is left to whoever has the focus. The answer takes them back. */
export function installShortcuts(app: App): () => void {
  const { stores } = app;
  const selected = () => stores.selection.get();

  function focusProject(number: number): boolean {
    const project = listedProjects(stores.catalog.get(), selected().workspaceId).active[number - 1];
    if (!project) return false;
    void app.report("Project switch failed: ", app.selection.focusProject(project.id));
    return true;
  }

  function rowsOfProject() {
    const { projectId } = selected();
    return threadRows(stores.catalog.get().threads, projectId ?? "");
  }

  function openThread(number: number): boolean {
    const { active, archived } = rowsOfProject();
    // The digits run on into the archived threads when those are shown: with 3 active ones, 5
    // opens the second archived.
    const rows = stores.projects.of(selected().projectId).showArchivedThreads ? [...active, ...archived] : active;
    const thread = rows[number - 1]?.thread;
    if (thread) app.selection.openThread(thread.projectId, thread.id);
    return Boolean(thread);
  }

  function toggleArchivedThreads(): boolean {
    if (rowsOfProject().archived.length === 0) return false;
    stores.projects.patch(selected().projectId!, (ui) => ({ showArchivedThreads: !ui.showArchivedThreads }));
    return true;
  }

  function runActionOf(event: KeyboardEvent): boolean {
    const { projectId } = selected();
    const { settings, terminals } = stores.projects.of(projectId);
    const pressed = formatHotkey(event);
    // Both sides are brought to the same notation, so the way a hotkey is written in the settings
    // does not matter.
    const action = pressed && settings?.devCommands.find(({ hotkey }) => hotkey && normalizeHotkey(hotkey) === pressed);
    if (!projectId || !action) return false;
    const terminal = terminals?.terminals.find(({ commandId }) => commandId === action.id);
    const { start, stop } = app.actions;
    void app.report("Action hotkey failed: ", (terminal?.running ? stop : start)(projectId, action.id));
    return true;
  }

  /** Whether the key was meant for the window. */
  function handle(event: KeyboardEvent): boolean {
    const { altKey, ctrlKey, metaKey, shiftKey } = event;
    const key = event.key.toLowerCase();
    const digit = digitOf(event);
    // Stands before the check for the platform's own modifier because these keys use Ctrl on macOS
    // too. Both branches return, so an action bound to Ctrl+B or Ctrl+1 is not reached.
    if (ctrlKey && !altKey && !metaKey && !shiftKey) {
      if (key === "b") return toggleArchivedThreads();
      if (digit) return openThread(digit);
    }
    if (altKey && !shiftKey && !ctrlKey && !metaKey && digit) return focusProject(digit);
    if (!(isMacOS ? metaKey : ctrlKey)) return false;
    // Comes before the check for editable targets, so an action's hotkey also works while typing,
    // and wins over a command with the same letter.
    if (runActionOf(event)) return true;
    if (shiftKey || altKey || isEditableTarget(event.target)) return false;
    return runCommandKey(app, key);
  }

  const listening = new AbortController();
  const { signal } = listening;
  addEventListener(
    "keydown",
    (event) => {
      // Skips keys that an input method is still composing, repeats of a held key, and everything
      // while a modal dialog is open.
      if (event.isComposing || event.repeat || document.querySelector("[aria-modal=true]")) return;
      if (handle(event)) event.preventDefault();
    },
    { signal },
  );
  const followHeldKeys = ({ altKey, ctrlKey }: KeyboardEvent) =>
    stores.shell.set({ altHeld: altKey, ctrlHeld: ctrlKey });
  // Kept apart from the listener above, whose early return would miss a modifier pressed or
  // released over a modal dialog.
  addEventListener("keydown", followHeldKeys, { signal });
  addEventListener("keyup", followHeldKeys, { signal });
  // After a switch to another window the keyup goes there, and without this the keys would seem
  // held on return.
  addEventListener("blur", () => stores.shell.set({ altHeld: false, ctrlHeld: false }), { signal });
  return () => listening.abort();
}
