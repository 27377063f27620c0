/*
 * Exercises workspaces, projects and project settings through the whole repository, on a real
 * database in a temporary folder. Each test gets a fresh store, so it can count on one default
 * workspace and no projects. Many inputs are wrong on purpose and cast past the type checker, to
 * show what gets dropped, what is refused and what keeps its stored value.
 */
import { beforeEach, describe, expect, it, onTestFinished } from "vitest";
import type { ProjectSettingsUpdate } from "../../shared/records/index.ts";
import type { Repository } from "./repository.ts";
import { temporaryRepository } from "./testing.ts";

let repository: Repository;
beforeEach(() => {
  const temporary = temporaryRepository();
  repository = temporary.repository;
  // Registered for the running test, so the folder is removed whether it passes or fails.
  onTestFinished(temporary.remove);
});

const names = (records: { name: string }[]) => records.map(({ name }) => name);

describe("workspaces", () => {
  it("take over the projects named for them", () => {
    const [one, two] = ["one", "two"].map((name) => repository.createProject({ name, path: `/${name}` }));
    // Three of the four must have no effect: the blank and the number are skipped, and the unknown
    // id matches no row. None of them may stop the last one from moving.
    const moveProjectIds = [" ", 7, "unknown", two!.id] as string[];
    const workspace = repository.createWorkspace({ name: " Work ", icon: "grid", color: "#fff", moveProjectIds });
    expect(workspace.name).toBe("Work");
    expect(repository.getProject(two!.id)?.workspaceId).toBe(workspace.id);
    // The first workspace listed is the oldest, the default one, where new projects start.
    expect(repository.getProject(one!.id)?.workspaceId).toBe(repository.listWorkspaces()[0]!.id);
  });

  // Fields are checked in the order name, icon, color, and the first blank one is reported: the
  // first row has three blanks and still names just the name.
  it.each([
    [{ name: " ", icon: "", color: "" }, "Workspace name is required"],
    [{ name: "a", icon: " ", color: "" }, "Workspace icon is required"],
    [{ name: "a", icon: "b", color: "" }, "Workspace color is required"],
  ])("refuse %o", (given, message) => {
    expect(() => repository.createWorkspace(given)).toThrow(message);
    // Just the default workspace is left, so a refused one wrote nothing.
    expect(repository.listWorkspaces()).toHaveLength(1);
  });

  it("keep stored texts for blank ones", () => {
    const { id } = repository.listWorkspaces()[0]!;
    expect(repository.updateWorkspace({ id, name: " ", color: "#fff" })).toMatchObject({
      name: "Default",
      color: "#fff",
    });
    expect(() => repository.updateWorkspace({ id: "unknown" })).toThrow("Workspace not found");
  });

  it("take their projects with them, and never run out", () => {
    const second = repository.createWorkspace({ name: "Second", icon: "grid", color: "#fff" });
    // A new project goes into the oldest workspace, here the default one, and must vanish with it.
    repository.createProject({ name: "gone", path: "/gone" });
    repository.deleteWorkspace(repository.listWorkspaces()[0]!.id);
    expect([names(repository.listWorkspaces()), repository.listProjects()]).toEqual([["Second"], []]);
    // This deletes the last workspace, which makes the store create a new default in its place.
    repository.deleteWorkspace(second.id);
    expect(names(repository.listWorkspaces())).toEqual(["Default"]);
  });
});

describe("projects", () => {
  it("keep workspace and colour when an update leaves them blank", () => {
    const project = repository.createProject({ name: "App", path: "/app", color: " #123456 " });
    const updated = repository.updateProject({ id: project.id, name: "Renamed", workspaceId: "", color: " " });
    // The new time is taken from the result itself, so the comparison doesn't depend on the clock.
    expect(updated).toEqual({ ...project, name: "Renamed", updatedAt: updated.updatedAt });
    expect(() => repository.updateProject({ id: project.id, workspaceId: "unknown" })).toThrow("Workspace not found");
    expect(() => repository.updateProject({ id: "unknown" })).toThrow("Project not found");
  });

  it("own their path, archived or not", () => {
    const project = repository.createProject({ name: "App", path: "/app" });
    expect(repository.archiveProject(project.id, true).archivedAt).toBeDefined();
    expect([repository.listProjects(), names(repository.listProjects({ includeArchived: true }))]).toEqual([
      [],
      ["App"],
    ]);
    // An archived project is still a row, and the UNIQUE constraint on the path counts it. The
    // text matched is part of SQLite's own message.
    expect(() => repository.createProject({ name: "Again", path: "/app" })).toThrow("UNIQUE");
    expect(repository.archiveProject(project.id, false)).not.toHaveProperty("archivedAt");
  });

  it("take everything below them when they go", () => {
    const { id } = repository.createProject({ name: "App", path: "/app" });
    const thread = repository.createThread({ projectId: id, title: "Talk" });
    repository.appendMessage({ threadId: thread.id, role: "user", content: "hello" });
    // Reading creates the settings row; without it there would be nothing for the deletion to take
    // along.
    repository.getProjectSettings(id);
    repository.deleteProject(id);
    // Deleting a second time shows that an id without a project is no error.
    repository.deleteProject(id);
    expect([repository.getThread(thread.id), repository.listProjectSettings()]).toEqual([null, []]);
    expect(repository.listMessages({ threadId: thread.id }).events).toEqual([]);
  });
});

describe("project settings", () => {
  const action = (id: string, more: object = {}) => ({ id, name: id, command: `run ${id}`, ...more });
  // Uses the same project for every save within a test, so a later save builds on what an earlier
  // one stored.
  const save = (update: object) => {
    const project = repository.listProjects()[0] ?? repository.createProject({ name: "App", path: "/app" });
    return repository.setProjectSettings({ projectId: project.id, ...update } as ProjectSettingsUpdate);
  };

  it("start with one action and a copy of the application's environment", () => {
    // Has to come before the first read of the project's settings, since that read takes the copy.
    repository.setSettings({ envVars: { SHARED: "1" } });
    const { id } = repository.createProject({ name: "App", path: "/app" });
    const first = repository.getProjectSettings(id);
    expect(first).toMatchObject({
      envVars: { SHARED: "1" },
      defaultDevCommandId: "default",
      autoStartDevTerminal: true,
    });
    expect(first.devCommands).toEqual([
      { id: "default", name: "Dev Server", command: "npm run dev", autoStart: true, stayRunning: false },
    ]);
    repository.setSettings({ envVars: {} });
    // Equal in full, times included: the project keeps its own copy, and a second read writes
    // nothing.
    expect(repository.getProjectSettings(id)).toEqual(first);
    expect(() => repository.getProjectSettings("unknown")).toThrow("Project not found");
  });

  // In the first row action b stands second, so it doesn't start by itself although it is the only
  // one left. In the second, "yes" isn't true and the blank hotkey is dropped. In the last, a
  // plain string is no list.
  it.each([
    ["skips invalid actions", [{ id: "x" }, action("b")], [{ ...action("b"), autoStart: false, stayRunning: false }]],
    [
      "cleans actions",
      [action("a", { name: " A ", hotkey: " ", stayRunning: "yes", other: 1 })],
      [{ ...action("a"), name: "A", autoStart: true, stayRunning: false }],
    ],
    ["keeps an empty list", [], []],
    ["gives the default for no list", "all", [expect.objectContaining({ id: "default" })]],
  ])("%s", (_, devCommands, kept) => {
    expect(save({ devCommands }).devCommands).toEqual(kept);
  });

  it("keep ten actions, and menus that name existing ones", () => {
    const devCommands = Array.from({ length: 12 }, (_, index) => action(`a${index}`));
    // Of the actions a0 to a11 the first ten stay, so a11 is gone from the menu as well; " a3" is
    // trimmed and counts as a repeat of a3.
    const overflowActionCommandIds = ["a3", " a3", "a11", "a4"];
    const full = save({ devCommands, overflowActionCommandIds, defaultDevCommandId: "a5" });
    expect(full.devCommands).toHaveLength(10);
    expect(full).toMatchObject({ overflowActionCommandIds: ["a3", "a4"], defaultDevCommandId: "a5" });
    // Both the menu and the default a5 refer to the old list: a3 drops out, and the default falls
    // to the first action left.
    const fewer = save({ devCommands: [action("a4"), action("a6")] });
    expect(fewer).toMatchObject({ overflowActionCommandIds: ["a4"], defaultDevCommandId: "a4" });
    expect(save({ devCommands: [] })).not.toHaveProperty("defaultDevCommandId");
  });

  it("keep what is valid of links and variables, and replace the lists as a whole", () => {
    const link = (url: string) => ({ id: url, name: url, url });
    // Twelve links go in. Two are no web addresses, ten are valid and eight fit: the first valid
    // one and seven of the nine equal ones, as links aren't checked for repeats.
    const webLinks = ["ftp://host/", "nonsense", " HTTPS://Example.COM ", ...Array(9).fill("http://a/b")].map(link);
    const saved = save({ webLinks, envVars: { " A ": " 1 ", " ": "x", B: 2 } });
    expect(saved.webLinks.map(({ url }) => url)).toEqual(["https://example.com/", ...Array(7).fill("http://a/b")]);
    expect(saved.envVars).toEqual({ A: " 1 " });
    // Variables are replaced rather than merged, so A is gone, while the links, not given here,
    // stay.
    expect(save({ envVars: { C: "3" } })).toMatchObject({ envVars: { C: "3" }, webLinks: saved.webLinks });
  });

  it("remember the last preview address and a valid policy", () => {
    // An unknown policy doesn't make the save fail; it just never shows up in what is read.
    const { projectId } = save({ subthreadPolicyOverride: "sometimes" });
    expect(repository.setLastDetectedPreviewUrl(projectId, " http://localhost:1 ")).not.toHaveProperty(
      "subthreadPolicyOverride",
    );
    expect(save({ subthreadPolicyOverride: "ask" })).toMatchObject({
      subthreadPolicyOverride: "ask",
      lastDetectedPreviewUrl: "http://localhost:1",
    });
  });
});
