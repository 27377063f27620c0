/*
 * Asks for a folder through the dialog programs of the system. They are tried in order, and each
 * run ends as a path, null or undefined; only undefined leads on to the next program.
 */
import { execFile } from "node:child_process";

interface Picker {
  program: string;
  args: string[];
  env?: Record<string, string>;
}

/** The system's own folder dialogs, the preferred first. */
function folderPickers(title: string, platform: NodeJS.Platform = process.platform): Picker[] {
  if (platform === "darwin") {
    // The title arrives as an argument rather than inside the script, so quotes in it need no
    // escaping.
    const script = `on run argv
      activate
      POSIX path of (choose folder with prompt (item 1 of argv))
    end run`;
    return [{ program: "osascript", args: ["-e", script, title] }];
  }
  if (platform === "win32") {
    // The title comes through the environment for the same reason, and UTF-8 output keeps accented
    // letters in paths intact. Exit code 1 reports a cancel.
    const script = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
      Add-Type -AssemblyName System.Windows.Forms
      $dialog = New-Object System.Windows.Forms.FolderBrowserDialog
      $dialog.Description = $env:PICKER_TITLE
      if ($dialog.ShowDialog() -ne 'OK') { exit 1 }
      $dialog.SelectedPath`;
    const args = ["-NoProfile", "-STA", "-Command", script];
    return [{ program: "powershell.exe", args, env: { PICKER_TITLE: title } }];
  }
  return [
    { program: "zenity", args: ["--file-selection", "--directory", `--title=${title}`] },
    { program: "kdialog", args: ["--title", title, "--getexistingdirectory", process.env.HOME ?? "/"] },
  ];
}

/** The chosen folder, null if the user cancelled, undefined if this dialog can't be shown here. */
function run({ program, args, env }: Picker): Promise<string | null | undefined> {
  return new Promise((resolve) => {
    execFile(program, args, { env: { ...process.env, ...env } }, (error, stdout, stderr) => {
      const path = stdout.replace(/\r?\n$/, "");
      // "/home/me/" becomes "/home/me", but the root "/" has length 1 and stays.
      if (!error && path) return resolve(path.length > 1 ? path.replace(/\/$/, "") : path);
      // A missing program or display makes the dialog unusable; other failures, and empty output,
      // count as a cancel.
      const unusable = error && (error.code === "ENOENT" || /cannot open display|could not connect/i.test(stderr));
      resolve(unusable ? undefined : null);
    });
  });
}

/** Undefined: this system has no dialog for it. */
export async function pickFolderNatively(title: string): Promise<string | null | undefined> {
  for (const picker of folderPickers(title)) {
    const path = await run(picker);
    if (path !== undefined) return path;
  }
  return undefined;
}
