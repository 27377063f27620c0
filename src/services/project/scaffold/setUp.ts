/*
 * Writes the files of the chosen templates, lets npm install what they depend on, and runs at most
 * one script of the resulting package. The steps run strictly one after the other, each announced
 * through the `report` callback before it starts. A step that fails throws, and the one catch in
 * setUpProject turns that into the last report. npm is used only if a package.json lies in the
 * project folder, so a plain project without a template is ready once the files step is over.
 */
import { access, mkdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { toPackageName } from "../../../shared/projectNames.ts";
import type { ProjectSetupEvent, ProjectTemplateId } from "../../../shared/records/index.ts";
import { runCommand } from "./runCommand.ts";
import { electronFiles } from "./templates/electron.ts";
import type { TemplateFiles } from "./templates/files.ts";
import { monorepoFiles } from "./templates/monorepo.ts";
import { nextJsFiles } from "./templates/nextjs.ts";

/** Each template's files, and the folder of its application in a monorepo. */
const TEMPLATES: Record<ProjectTemplateId, { files(packageName: string): TemplateFiles; app: string }> = {
  nextjs: { files: nextJsFiles, app: "web" },
  electron: { files: electronFiles, app: "desktop" },
};

interface ProjectSetup {
  folder: string;
  name: string;
  monorepo: boolean;
  /**
   * At most one unless `monorepo` is set, which the caller checks: two templates in one folder
   * would both write package.json.
   */
  templateIds: readonly ProjectTemplateId[];
}

type Report = (phase: ProjectSetupEvent["phase"], message: string) => void;

/**
 * Fills the folder of a new project and installs its dependencies, reporting each step. Never fails: the last report is
 * "ready" or "failed", and what was written until then stays.
 */
export async function setUpProject(setup: ProjectSetup, report: Report): Promise<void> {
  const { folder } = setup;
  try {
    report("creating_folder", "Creating folder...");
    report("setting_up_files", "Setting up files...");
    await writeTemplates(setup);
    if (await exists(join(folder, "package.json"))) {
      report("installing_dependencies", "Installing dependencies...");
      await runCommand("npm", ["install"], folder);
      // Read after the installation, so that the scripts are those of package.json as npm left it.
      const scripts = await readPackageScripts(folder);
      // The order of this list decides, not the order in package.json.
      const script = ["setup", "bootstrap", "init"].find((name) => scripts.has(name));
      if (script) {
        report("running_setup_scripts", `Running ${script} script...`);
        await runCommand("npm", ["run", script], folder);
      }
    }
    report("ready", "Project is ready.");
  } catch (error) {
    report("failed", `Setup failed: ${error}`);
  }
}

async function writeTemplates({ folder, name, monorepo, templateIds }: ProjectSetup): Promise<void> {
  const packageName = toPackageName(name);
  if (monorepo) {
    await writeProjectFiles(folder, monorepoFiles(packageName));
    await mkdir(join(folder, "apps"), { recursive: true });
  }
  for (const id of templateIds) {
    const { files, app } = TEMPLATES[id];
    // For the package "my-app", the template "nextjs" goes to apps/web and is named "my-app-web".
    if (monorepo) await writeProjectFiles(join(folder, "apps", app), files(`${packageName}-${app}`));
    else await writeProjectFiles(folder, files(packageName));
  }
}

async function writeProjectFiles(folder: string, files: TemplateFiles): Promise<void> {
  await Promise.all(
    Object.entries(files).map(async ([path, text]) => {
      const target = join(folder, path);
      // Files are written side by side and may share a folder; `recursive` accepts one that is
      // already there.
      await mkdir(dirname(target), { recursive: true });
      await writeFile(target, text);
    }),
  );
}

/** Script names and commands of the folder's package.json; none when it can't be read. */
async function readPackageScripts(folder: string): Promise<Map<string, string>> {
  try {
    const { scripts } = JSON.parse(await readFile(join(folder, "package.json"), "utf8"));
    // A package.json without scripts gives no entries; a command that is blank or not a string is
    // dropped below, so it is never picked.
    const entries = Object.entries<unknown>(scripts ?? {});
    return new Map(
      entries.filter((entry): entry is [string, string] => typeof entry[1] === "string" && !!entry[1].trim()),
    );
  } catch {
    return new Map();
  }
}

function exists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}
