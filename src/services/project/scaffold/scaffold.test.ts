/*
 * Runs createProjectInDirectory on real temporary folders, with a small shell script found on PATH
 * in place of npm. The helper `create` fills in a default request, gathers the set-up events and
 * returns once one of them has a status other than "running". The tests then compare the events,
 * the files on disk and the calls that the script noted. Marker files put beside the project steer
 * the script, so they must be written before `create` is called. The table at the end covers
 * requests that are refused before a project is recorded.
 */
import { chmodSync, existsSync, readdirSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder, writeFiles } from "../../../../test/support/repositories.ts";
import type { CreateInDirectoryRequest, Project, ProjectSetupEvent } from "../../../shared/records/index.ts";
import { createProjectInDirectory } from "./createProject.ts";

/**
 * Fresh for each test. The npm script runs inside the project folder, so its `../npm-calls`,
 * `../npm-fails` and `../add-script` all lie here.
 */
let parentDir: string;

/** Stands in for npm: notes how it was called, and fails where a file "npm-fails" lies beside the project. */
const NPM = `#!/bin/sh
echo "$@" >> ../npm-calls
[ ! -f ../npm-fails ] || { echo "no network" >&2; exit 7; }
[ ! -f ../add-script ] || echo '{"scripts":{"init":"x","setup":" ","bootstrap":"y"}}' > package.json
`;

beforeEach(() => {
  const tools = temporaryFolder();
  writeFiles(tools, { npm: NPM });
  // Without the execute bit the script could not be started as a program.
  chmodSync(join(tools, "npm"), 0o755);
  // The folder goes in front, so this npm is found before an installed one.
  vi.stubEnv("PATH", tools + delimiter + process.env.PATH);
  parentDir = temporaryFolder();
});

afterEach(() => {
  vi.unstubAllEnvs();
});

/** Creates a project and waits for the end of its set-up. */
async function create(request: Partial<CreateInDirectoryRequest>): Promise<{ project: Project; events: string[] }> {
  const events: ProjectSetupEvent[] = [];
  const ended = Promise.withResolvers<void>();
  const project = await createProjectInDirectory(
    { name: "My App!", parentDir, ...request },
    {
      // `record` is spread last and brings the name and path; the id "p1" must come back in each
      // event.
      createProject: (record) => ({ id: "p1", workspaceId: "", color: "", createdAt: "", updatedAt: "", ...record }),
      onSetupEvent: (event) => {
        events.push(event);
        // Both "completed" and "failed" end the wait, so a test of a failing set-up does not hang.
        if (event.status !== "running") ended.resolve();
      },
    },
  );
  // The answer comes first.
  expect(events).toEqual([]);
  // The set-up starts from a setImmediate callback, after the answer; only its last event tells
  // that the files can be looked at.
  await ended.promise;
  expect(events.every((event) => event.projectId === "p1" && !Number.isNaN(Date.parse(event.ts)))).toBe(true);
  return { project, events: events.map((event) => `${event.phase}: ${event.message}`) };
}

/**
 * One entry per call, holding its arguments, such as "run bootstrap"; no file means that npm was
 * never called.
 */
const npmCalls = () =>
  existsSync(join(parentDir, "npm-calls")) ? readFileSync(join(parentDir, "npm-calls"), "utf8").trim().split("\n") : [];
const packageName = (path: string) => JSON.parse(readFileSync(join(parentDir, path, "package.json"), "utf8")).name;

test("a project without a template is an empty folder", async () => {
  const { project, events } = await create({ name: " Notes " });
  expect(project).toMatchObject({ name: "Notes", path: join(parentDir, "Notes") });
  expect(events).toEqual([
    "creating_folder: Creating folder...",
    "setting_up_files: Setting up files...",
    "ready: Project is ready.",
  ]);
  expect(readdirSync(project.path)).toEqual([]);
  expect(npmCalls()).toEqual([]);
});

test("a template is written and its dependencies are installed", async () => {
  const { project, events } = await create({ templateIds: ["nextjs"] });
  // The first two events are the same for every set-up, so they are skipped here.
  expect(events.slice(2)).toEqual(["installing_dependencies: Installing dependencies...", "ready: Project is ready."]);
  expect(packageName("My App!")).toBe("my-app");
  expect(existsSync(join(project.path, "src/app/page.tsx"))).toBe(true);
  expect(npmCalls()).toEqual(["install"]);
});

test("a monorepo holds one application per template", async () => {
  await create({ monorepo: true, templateIds: ["electron", "nextjs"] });
  expect(["My App!", "My App!/apps/web", "My App!/apps/desktop"].map(packageName)).toEqual([
    "my-app",
    "my-app-web",
    "my-app-desktop",
  ]);
  // Without templates the "apps" folder is still made, and stays empty.
  await create({ name: "Empty", monorepo: true });
  expect(readdirSync(join(parentDir, "Empty/apps"))).toEqual([]);
});

test("the first set-up script of the package runs", async () => {
  // With this marker the script replaces package.json during the install. Its "setup" is blank and
  // is passed over; "bootstrap" then wins over "init", although "init" stands first in the file.
  writeFiles(parentDir, { "add-script": "" });
  const { events } = await create({ monorepo: true });
  expect(events.at(-2)).toBe("running_setup_scripts: Running bootstrap script...");
  expect(npmCalls()).toEqual(["install", "run bootstrap"]);
});

test("a failed installation ends the set-up and leaves the files", async () => {
  writeFiles(parentDir, { "npm-fails": "" });
  const { project, events } = await create({ templateIds: ["electron"] });
  // "Error: " comes from turning the error into text; the rest is runCommand's message, with exit
  // code 7 and the script's error output.
  expect(events.at(-1)).toBe("failed: Setup failed: Error: npm install failed with code 7: no network");
  expect(existsSync(join(project.path, "package.json"))).toBe(true);
});

// Each row spoils one part of a valid request. With "nextjs" and "rails" one known template is
// left, so the limit of one is kept and the check 1 < 2 refuses it. ENOENT and EEXIST come from
// mkdir, which makes no missing parents and takes no existing folder.
test.each<[Partial<CreateInDirectoryRequest>, string]>([
  [{ name: "  " }, "Project name is required."],
  [{ name: "../outside" }, "Project name is required and cannot contain path separators."],
  [{ name: "a\\b" }, "Project name is required and cannot contain path separators."],
  [{ name: ".." }, "Project name is required and cannot contain path separators."],
  [{ templateIds: ["nextjs", "electron"] }, "Only one template is allowed when Monorepo is off."],
  [{ templateIds: ["nextjs", "rails"] }, "Unsupported project template selected."],
  [{ parentDir: " " }, "Set a default project directory in Settings first."],
  [{ parentDir: "projects" }, "Set a default project directory in Settings first."],
  [{ parentDir: "/no/such/folder" }, "ENOENT"],
  [{ name: "taken" }, "EEXIST"],
])("creating %j is refused: %s", async (request, message) => {
  writeFiles(parentDir, { "taken/file": "" });
  const createProject = vi.fn();
  const asked = createProjectInDirectory(
    { name: "x", parentDir, ...request },
    { createProject, onSetupEvent: vi.fn() },
  );
  await expect(asked).rejects.toThrow(message);
  expect(createProject).not.toHaveBeenCalled();
  // "taken" was put there by the test itself, so a refused request has left no folder behind.
  expect(readdirSync(parentDir)).toEqual(["taken"]);
});
