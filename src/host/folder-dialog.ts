/*
 * Lets the user pick a folder in a small browser window of its own. Each "list" request from the
 * page goes through listFolders, which turns the typed text into an absolute path and sends that
 * back with the folders inside it. A "choose" request settles the promise of pickFolderInWindow
 * with a path, or with null for a cancel, and then closes the window.
 */
import { readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, resolve } from "node:path";
import type { Surroundings } from "./chromium/window-page.ts";
import type { Windows } from "./chromium/windows.ts";

// For systems without a folder dialog of their own. Its page asks for two things: "list" a folder, and "choose" one.

const page = `<!doctype html>
<meta charset="utf-8">
<style>
  :root { color-scheme: dark; font: 13px system-ui, sans-serif }
  body { display: flex; flex-direction: column; gap: 8px; height: 100vh; margin: 0; padding: 12px; box-sizing: border-box }
  input, button { font: inherit; padding: 6px 10px }
  #folders { flex: 1; overflow: auto; border: 1px solid #8885; border-radius: 6px }
  #folders button { display: block; width: 100%; border: 0; background: none; text-align: left }
  #folders button:hover, #folders button:focus { background: #8883 }
  footer { display: flex; justify-content: flex-end; gap: 8px }
  #problem { flex: 1; color: #f87171 }
</style>
<input id="path" aria-label="Folder" spellcheck="false" autofocus>
<div id="folders"></div>
<footer><span id="problem"></span><button id="cancel">Cancel</button><button id="choose">Choose this folder</button></footer>
<script>
  const [path, folders, problem] = ["path", "folders", "problem"].map((id) => document.getElementById(id));
  const show = async (wanted) => {
    try {
      const found = await hostBridge.request("list", wanted);
      path.value = found.path;
      problem.textContent = "";
      folders.replaceChildren(...found.folders.map(({ name, path }) => {
        const button = document.createElement("button");
        button.textContent = name;
        button.onclick = () => show(path);
        return button;
      }));
      return found.path;
    } catch (error) {
      problem.textContent = error.message;
    }
  };
  const choose = async () => {
    const chosen = await show(path.value);
    if (chosen) hostBridge.request("choose", chosen);
  };
  document.getElementById("choose").onclick = choose;
  document.getElementById("cancel").onclick = () => hostBridge.request("choose", null);
  path.onkeydown = (event) => event.key === "Enter" && show(path.value);
  onkeydown = (event) => event.key === "Escape" && hostBridge.request("choose", null);
  show("~");
</script>`;

interface Listing {
  path: string;
  folders: { name: string; path: string }[];
}

export async function listFolders(wanted: string): Promise<Listing> {
  // With the home folder /home/me, "~/work" becomes /home/me/work. The lookahead leaves "~bob"
  // alone, so that is a folder of this name in the home folder, as any relative path is taken from
  // there. Empty input gives the home folder itself.
  const path = resolve(homedir(), wanted.trim().replace(/^~(?=$|[\\/])/, homedir()));
  // The page shows this message and keeps its old list, since the request rejects before anything
  // is replaced.
  const entries = await readdir(path, { withFileTypes: true }).catch(() => {
    throw new Error("There is no such folder, or it can't be read.");
  });
  // Symbolic links don't count as directories here, and hidden folders are left out. Both can
  // still be reached by typing their path.
  const names = entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith(".")).map(({ name }) => name);
  const folders = names.sort((a, b) => a.localeCompare(b)).map((name) => ({ name, path: resolve(path, name) }));
  // At the root, dirname gives the root again, so ".." just lists the same folder.
  return { path, folders: [{ name: "..", path: dirname(path) }, ...folders] };
}

/** The chosen folder, or null if the user cancelled or closed the window. */
export function pickFolderInWindow(title: string, windows: Windows): Promise<string | null> {
  return new Promise((resolveChoice, reject) => {
    const answer: Surroundings["answer"] = (channel, payload) => {
      if (channel === "list") return listFolders(String(payload));
      // Must come before the close: closing also answers null, and only the first answer to a
      // promise counts.
      resolveChoice(payload === null ? null : String(payload));
      window.close();
    };
    const options = { title, width: 560, height: 480, background: "#1b1b1e", bridge: true };
    const window = windows.create(options, answer);
    // Covers a window closed without a choice. After a choice this call has no effect.
    window.onClosed(() => resolveChoice(null));
    window.load({ html: page }).catch(reject);
  });
}
