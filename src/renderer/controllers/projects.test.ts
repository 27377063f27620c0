/*
 * Runs the project and workspace controllers inside a whole app built by createApp, with a fake
 * bridge standing in for the core, and checks the requests sent, the stores and the log. Each test
 * gets a fresh world with two workspaces and three projects, one of them archived, and begins with
 * a-thread open in project a. Tests replace single answers through bridge.answer to make a request
 * fail, wait or return a chosen record. The confirm and text questions are mocked, so a test
 * decides what the user says. Where the same call is started twice without waiting, the test
 * checks that both share one run.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { ProjectSetupEvent } from "../../shared/records/index.ts";
import { askConfirm, askText } from "../../ui/index.ts";
import type { App, ProjectSettingsDraft } from "../app.ts";
import { createApp } from "../createApp.ts";
import { type FakeBridge, memoryStorage } from "../testing/fakeBridge.ts";
import { createSampleCore } from "../testing/sampleCore.ts";
import {
  ago,
  emptyWorld,
  makeProject,
  makeProjectSettings,
  makeThread,
  makeWorkspace,
  type World,
} from "../testing/sampleWorld.ts";
import { readWindowMode } from "../windowMode.ts";
import { Refusal } from "./refusal.ts";

// The real module is spread in first, so what else the app takes from it keeps working; the two
// questions are replaced because they would wait for a user.
vi.mock(import("../../ui/index.ts"), async (original) => ({
  ...(await original()),
  askConfirm: vi.fn(),
  askText: vi.fn(),
}));

let world: World;
let bridge: FakeBridge;
let app: App;

beforeEach(async () => {
  // The reset drops counted calls and queued one-time answers from the test before, and a plain
  // yes becomes the default.
  vi.mocked(askConfirm).mockReset().mockResolvedValue(true);
  world = {
    ...emptyWorld(),
    workspaces: [makeWorkspace("default", "Default"), makeWorkspace("clients", "Clients")],
    projects: [
      makeProject("a", { workspaceId: "clients" }),
      makeProject("b", { workspaceId: "clients" }),
      makeProject("old", { archivedAt: ago(0) }),
    ],
    threads: [makeThread("a-thread", "a"), makeThread("b-thread", "b")],
  };
  // The spaces are deliberate: the folder has to be trimmed before use, and later requests expect
  // "/code".
  world.settings.defaultProjectDirectory = " /code ";
  bridge = createSampleCore(world);
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage: memoryStorage() });
  // The lists must be in the catalog before a thread is opened and before the tests look projects
  // up by name.
  await app.load.start();
  app.selection.openThread("a", "a-thread");
});

const selection = () => app.stores.selection.get();
const dialog = () => app.stores.dialog.get().open;
const log = () => app.stores.log.get().lines;
const project = (name: string) => app.stores.catalog.get().projects.find((one) => one.name === name);
/**
 * Payloads come in the order they were sent, so comparing the whole list also proves how many
 * requests there were.
 */
const sent = (channel: string) =>
  bridge.requests.filter((request) => request.channel === channel).map(({ payload }) => payload);
/**
 * Returns a function so that the rejected promise is made when the bridge asks for it; one made
 * earlier would count as an unhandled rejection.
 */
const refuse = (text: string) => () => Promise.reject(new Error(text));

/**
 * The slash and the extra spaces are there to be cleaned: this name has to reach the core as "two
 * words".
 */
const newProject = { name: "  two /  words ", monorepo: false, templateIds: [] };

test("a new project is made once, in the selected workspace, and opened without another project's thread", async () => {
  // The second call starts while the first is still running and has to join it, not make a second
  // folder.
  await Promise.all([app.projects.createNew(newProject), app.projects.createNew(newProject)]);
  expect(sent("projects:createInDirectory")).toEqual([
    { name: "two words", parentDir: "/code", monorepo: false, templateIds: [] },
  ]);
  const { id, workspaceId } = project("two words")!;
  expect(workspaceId).toBe("clients");
  expect(selection()).toEqual({ workspaceId: "clients", projectId: id, threadId: null });
  expect(app.stores.projects.of(id).setupEvent).toMatchObject({ phase: "creating_folder", status: "running" });
});

test("a setup that has gone on before the project is known is not set back", async () => {
  const event: ProjectSetupEvent = { projectId: "n", phase: "ready", status: "running", message: "", ts: ago(0) };
  bridge.answer({
    projects: {
      createInDirectory() {
        // The event is pushed before the request answers, so it is in the store by the time
        // createNew wants to put in its own "creating_folder" event.
        bridge.push("projects", "onSetupEvent", event);
        return makeProject("n");
      },
    },
  });
  await app.projects.createNew(newProject);
  expect(app.stores.projects.of("n").setupEvent).toEqual(event);
});

test("what fails once a project exists is told by itself: trying again would fail or clone it twice", async () => {
  // Only the move to the selected workspace fails. The clone itself has succeeded, so the call
  // resolves, the failure goes to the log, and the project is opened in "default", where it was
  // made.
  bridge.answer({ projects: { update: refuse("Workspace not found") } });
  await app.projects.cloneFromUrl(" git@example.com:ada/weather.git ");
  expect(sent("projects:cloneFromGitUrl")).toEqual([{ url: "git@example.com:ada/weather.git" }]);
  expect(log()).toEqual(["Move workspace failed: Error: Workspace not found"]);
  expect(selection()).toMatchObject({ workspaceId: "default", projectId: project("weather")!.id });
});

test("a folder that is a project already is opened, and restored from the archive", async () => {
  const { path } = project("old")!;
  // The picker returns the path of the archived project, and the import returns a copy of its
  // record, the third in the world. Both ways of adding therefore end at the same project.
  bridge.answer({ projects: { pickPath: () => path, importFromPath: () => structuredClone(world.projects[2]!) } });
  for (const add of [() => app.projects.openFromFolder(), () => app.projects.importFromPath(path)]) {
    // The first round takes the project out of the archive, so it is archived again before each
    // way is tried.
    await app.projects.setArchived(project("old")!, true);
    await add();
    expect(project("old")).toMatchObject({ archivedAt: undefined, workspaceId: "clients" });
    expect(selection().projectId).toBe("old");
  }
  // openFromFolder found the path in the catalog and had no need to create a project.
  expect(sent("projects:create")).toEqual([]);
});

test("the folder for new projects is asked for once, and nothing is made without it", async () => {
  // A blank folder counts as none after trimming. The settings are loaded again because the app
  // read them before this change.
  world.settings.defaultProjectDirectory = " ";
  await app.load.settings();
  bridge.answer({ projects: { pickPath: () => null } });
  await app.projects.startNew();
  expect(dialog()).toBeNull();
  await expect(app.projects.createNew(newProject)).rejects.toThrow(Refusal);
  expect(sent("projects:createInDirectory")).toEqual([]);

  bridge.answer({ projects: { pickPath: () => "/work" } });
  // Choosing "/work" here saves it, so startNew goes straight to its dialog, which replaces the
  // import dialog.
  await app.projects.startImport();
  await app.projects.startNew();
  expect(dialog()).toEqual({ kind: "newProject" });
  // The three questions come from the first startNew, the refused createNew and startImport; the
  // second startNew finds the folder known.
  expect(askConfirm).toHaveBeenCalledTimes(3);
  expect(sent("settings:set")).toEqual([{ defaultProjectDirectory: "/work" }]);
  await app.projects.createNew(newProject);
  expect(sent("projects:createInDirectory")).toMatchObject([{ parentDir: "/work" }]);
});

/**
 * A valid draft that still needs tidying: a name with spaces, a link row left empty, an address
 * without a scheme and an "export" line.
 */
const draft = (change: Partial<ProjectSettingsDraft> = {}): ProjectSettingsDraft => ({
  name: " renamed ",
  color: "#dc2626",
  workspaceId: "default",
  envText: "A=1\nexport B = x",
  webLinks: [
    { id: "", name: "", url: " " },
    { id: "docs", name: " Docs ", url: "docs.example.com" },
  ],
  ...change,
});

test("project settings are checked whole before anything is saved", async () => {
  // Each case holds the change to the draft, the part of the dialog to blame and the message.
  // Empty link rows are skipped but still counted, so the half-filled second row is reported as
  // web link 2.
  const cases: [Partial<ProjectSettingsDraft>, string, string][] = [
    [{ name: " " }, "general", "project name is required."],
    [{ envText: "# fine\n1A=1" }, "env", 'Error: Line 2: invalid key "1A"'],
    [
      {
        webLinks: [
          { id: "", name: "", url: "" },
          { id: "", name: "Docs", url: "" },
        ],
      },
      "links",
      "web link 2 needs both name and URL.",
    ],
    [{ webLinks: [{ id: "", name: "Docs", url: "not an address" }] }, "links", 'web link "Docs" has an invalid URL.'],
  ];
  for (const [change, place, message] of cases) {
    // The rejection is turned into a value so that its place and message can be compared; a save
    // that went through would give undefined and fail the next check.
    const error = await app.projects.saveSettings("a", draft(change)).catch((reason) => reason);
    expect(error).toBeInstanceOf(Refusal);
    expect([error.place, error.message]).toEqual([place, `Project settings save failed: ${message}`]);
  }
  expect(sent("projects:update")).toEqual([]);
});

test("saved project settings are sent once, and the selected workspace follows the project", async () => {
  // The two drafts are separate objects with equal content, and the calls still become one.
  await Promise.all([app.projects.saveSettings("a", draft()), app.projects.saveSettings("a", draft())]);
  expect(sent("projects:update")).toEqual([{ id: "a", name: "renamed", color: "#dc2626", workspaceId: "default" }]);
  // The empty link row is gone and the address has become a full URL. The space after the equals
  // sign stays part of the value of B.
  expect(sent("projectSettings:set")).toEqual([
    {
      projectId: "a",
      envVars: { A: "1", B: " x" },
      webLinks: [{ id: "docs", name: "Docs", url: "https://docs.example.com/" }],
    },
  ]);
  // Project a was in "clients" and the draft moves it to "default"; the selection goes along and
  // keeps its thread.
  expect(selection()).toEqual({ workspaceId: "default", projectId: "a", threadId: "a-thread" });
  expect(app.stores.projects.of("a").settings?.envVars).toEqual({ A: "1", B: " x" });
});

test("of two settings dialogs asked for, the later one opens, however late the first is ready", async () => {
  const first = Promise.withResolvers<void>();
  bridge.answer({
    projectSettings: {
      async get({ projectId }) {
        // Only the settings of "old" are held back, so the dialog asked for second is ready first.
        if (projectId === "old") await first.promise;
        return makeProjectSettings(projectId);
      },
    },
  });
  const openings = [app.projects.openSettings("old"), app.projects.openSettings("b")];
  await openings[1];
  // The first opening goes on now, finds that a later one has begun, and must leave the dialog of
  // b alone.
  first.resolve();
  await Promise.all(openings);
  expect(dialog()).toEqual({ kind: "projectSettings", projectId: "b" });
});

test("removing a project asks once, can fail, and closes no dialog but its own", async () => {
  // The no is used up by the first removal; the later ones get the default yes.
  vi.mocked(askConfirm).mockResolvedValueOnce(false);
  expect(await app.projects.remove("a")).toBe(false);
  expect(sent("projects:delete")).toEqual([]);

  await app.projects.openSettings("a");
  bridge.answer({ projects: { delete: refuse("disk full") } });
  await expect(app.projects.remove("a")).rejects.toThrow("disk full");
  // The mark has to be cleared after a failure too, or the project would go on looking as if it
  // were being removed.
  expect(app.stores.projects.of("a").removing).toBe(false);
  expect(dialog()).toMatchObject({ projectId: "a" });

  bridge.answer({ projects: { delete: () => ({ ok: true }) } });
  // Clearing forgets the calls so far but keeps the yes as the answer.
  vi.mocked(askConfirm).mockClear();
  await Promise.all([app.projects.remove("b"), app.projects.remove("b")]);
  expect(askConfirm).toHaveBeenCalledOnce();
  expect(dialog()).toMatchObject({ projectId: "a" });
  await app.projects.remove("a");
  expect(dialog()).toBeNull();
  expect(log()).toEqual(["Project removed: b", "Project removed: a"]);
});

test("archiving the open project opens another; archiving any other leaves the selection alone", async () => {
  await app.projects.setArchived(project("b")!, true);
  expect(selection()).toMatchObject({ projectId: "a", threadId: "a-thread" });
  // Project b comes back first so that "clients" still has a project to open when a is archived.
  await app.projects.setArchived(project("b")!, false);
  await app.projects.setArchived(project("a")!, true);
  expect(selection()).toEqual({ workspaceId: "clients", projectId: "b", threadId: "b-thread" });
});

test("a workspace is created once, even when what comes after that fails", async () => {
  // The blank colour is replaced by the default "#64748b" and the name is trimmed, as the request
  // below shows.
  const request = { name: " Labs ", color: " ", moveProjectIds: ["b"] };
  await expect(app.workspaces.create({ ...request, name: " " })).rejects.toThrow("Workspace name is required.");
  await Promise.all([app.workspaces.create(request), app.workspaces.create(request)]);
  expect(sent("workspaces:create")).toEqual([{ name: "Labs", icon: "grid", color: "#64748b", moveProjectIds: ["b"] }]);
  // The switch may still be going on after create has resolved, so the selection is waited for.
  await vi.waitFor(() => expect(selection()).toMatchObject({ projectId: "b", threadId: "b-thread" }));
  expect(selection().workspaceId).toBe(project("b")!.workspaceId);

  // With the list failing, create must still resolve, since the workspace exists; the failed
  // switch is told in the log alone.
  bridge.answer({ workspaces: { list: refuse("busy") } });
  await app.workspaces.create({ ...request, name: "More" });
  await vi.waitFor(() => expect(log()).toEqual(["Workspace switch failed: Error: busy"]));
});

test("workspaces are renamed, coloured and deleted only where that changes something", async () => {
  // The answers are a cancelled question, the present name with spaces, and a new name. Only the
  // last one leads to a request.
  vi.mocked(askText)
    .mockResolvedValueOnce(null)
    .mockResolvedValueOnce(" Clients ")
    .mockResolvedValueOnce(" Customers ");
  for (let times = 0; times < 3; times++) await app.workspaces.rename("clients");
  // The blank and "#64748B" send nothing; "#2563eb" is the one real change.
  for (const color of [" ", "#64748B", "#2563eb"]) await app.workspaces.setColor("clients", color);
  expect(sent("workspaces:update")).toEqual([
    { id: "clients", name: "Customers" },
    { id: "clients", color: "#2563eb" },
  ]);
  await app.workspaces.remove("clients");
  // With "clients" gone this is the last workspace, so the removal is refused with a log line and
  // no request.
  await app.workspaces.remove("default");
  expect(sent("workspaces:delete")).toEqual([{ id: "clients" }]);
  expect(log()).toEqual(["Cannot delete the last workspace."]);
});
