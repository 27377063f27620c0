/*
 * Exercises the request handlers through the api that startCore gives, as pages would call them.
 * Most tests work on real temporary folders, repositories and processes, and look at the
 * repository, the host or the page's pushes to see what a request has left behind. The first test
 * differs: it only compares the handler table with the channels in IPC_CHANNELS.
 */
import { readFileSync } from "node:fs";
import { join, relative } from "node:path";
import { expect, test, vi } from "vitest";
import { makeRepository, temporaryFolder, writeFiles } from "../../test/support/repositories.ts";
import { startCore } from "../main/testing.ts";
import { IPC_CHANNELS } from "../shared/bridge.ts";
import type { ProjectTerminalEvent } from "../shared/records/index.ts";
import { createRequestHandlers } from "./handlers.ts";
import type { Surroundings } from "./surroundings.ts";

test("every request that pages can make has one handler of its own", () => {
  // Operations without a channel, such as the subscriptions that name an event, add nothing to the
  // list.
  const channels = Object.values(IPC_CHANNELS).flatMap((operations) =>
    Object.values(operations).flatMap((operation) => ("channel" in operation ? operation.channel : [])),
  );
  // An empty core is enough because making the handlers only picks its members; a handler group
  // that used one while being made would throw here. Comparing sorted lists finds a missing
  // handler, a surplus one, and a channel name given to two operations, which would be listed
  // twice but be a key only once.
  expect(Object.keys(createRequestHandlers({} as Surroundings)).sort()).toEqual(channels.sort());
});

test("a folder is registered once, however it is written and however requests overlap", async () => {
  const { api } = startCore();
  const folder = makeRepository({ "a.txt": "a" });
  // The same folder as it is, with a closing slash, with blanks and a "./" around it, and relative
  // to the working directory.
  const spellings = [folder, `${folder}/`, ` ${folder}/./ `, relative(process.cwd(), folder)];
  // Started together, so several requests may find the folder unregistered before the first has
  // registered it. The blank name must count as no name.
  const projects = await Promise.all(spellings.map((path) => api.projects.importFromPath({ path, name: " " })));
  expect(new Set(projects.map(({ id }) => id)).size).toBe(1);
  expect(projects[0]).toMatchObject({ path: folder, name: folder.split("/").at(-1) });

  await api.projects.archive({ id: projects[0]!.id, archived: true });
  // Importing an archived folder answers with the known project and leaves it archived.
  expect((await api.projects.importFromPath({ path: folder })).archivedAt).toBeTruthy();
  const plain = temporaryFolder();
  await expect(api.projects.importFromPath({ path: plain })).rejects.toThrow("not a git repository");
  await expect(api.projects.importFromPath({ path: " " })).rejects.toThrow("Project path is required.");
});

test("repositories are cloned into the default folder, which is made when it is missing", async () => {
  const { api } = startCore();
  const url = makeRepository({ "a.txt": "a" });
  // Without a default folder cloning is an error, while listing just finds nothing.
  await expect(api.projects.cloneFromGitUrl({ url })).rejects.toThrow("Set a default project directory");
  expect(await api.projects.listGitRepositories()).toEqual([]);
  // Two levels are missing, "new" and "projects", so making only the last one would fail.
  const defaultProjectDirectory = join(temporaryFolder(), "new", "projects");
  await api.settings.set({ defaultProjectDirectory });
  const project = await api.projects.cloneFromGitUrl({ url, name: "Copy" });
  expect(project).toMatchObject({ name: "Copy", path: join(defaultProjectDirectory, "Copy") });
  expect(readFileSync(join(project.path, "a.txt"), "utf8")).toBe("a");
  // The handler's fallback text doesn't hold these words, so the reason for the failure has to
  // reach the page.
  await expect(api.projects.cloneFromGitUrl({ url: `${url}-missing` })).rejects.toThrow("does not exist");
  expect(await api.projects.listGitRepositories()).toMatchObject([{ name: "Copy", remoteUrl: url }]);
});

test("what runs in a project ends before the project or the action goes", async () => {
  const { api, page, repository } = startCore();
  const workspace = await api.workspaces.create({ name: "W", icon: "grid", color: "#ffffff" });
  // Three ways to end a running action: its project goes, the workspace around the project goes,
  // or only the action is taken out of the settings.
  const ways = [
    api.projects.delete,
    () => api.workspaces.delete(workspace),
    ({ id }: { id: string }) => api.projectSettings.set({ projectId: id, devCommands: [] }),
  ];
  for (const remove of ways) {
    // Each way gets a project and a process of its own, since the one before has ended them.
    const { id } = repository.createProject({ name: "P", path: temporaryFolder() });
    // Deleting the workspace reaches only projects that belong to it, so the project has to be
    // moved in first.
    if (remove === ways[1]) await api.projects.update({ id, workspaceId: workspace.id });
    const devCommands = [{ id: "sleep", name: "Sleep", command: "sleep 60" }];
    await api.projectSettings.set({ projectId: id, devCommands });
    const { pid } = await api.projectTerminal.start({ projectId: id });
    await remove({ id });
    // Signal 0 sends nothing and only asks whether the process exists; it throws once the process
    // is gone. That may take a moment after the request is answered, hence the waiting.
    await vi.waitFor(() => expect(() => process.kill(pid!, 0)).toThrow());
  }
  // Of a project that is gone nothing more is heard.
  const events = page.pushes.map(({ payload }) => payload as ProjectTerminalEvent);
  // The third way keeps its project, so an exit event for that one is allowed. Only exits of
  // projects that the repository no longer knows count.
  expect(events.filter(({ type, projectId }) => type === "exit" && !repository.getProject(projectId))).toEqual([]);
});

test("threads come with what their agents do", async () => {
  const { api, repository } = startCore();
  const project = repository.createProject({ name: "P", path: temporaryFolder() });
  const thread = await api.threads.create({ projectId: project.id, title: "T" });
  // The list is read before the fork and so adds one thread, which makes five answers in all.
  const answers = [
    thread,
    ...(await api.threads.list()),
    await api.threads.update({ id: thread.id, title: "New" }),
    await api.threads.archive({ id: thread.id, archived: true }),
    await api.threads.fork({ id: thread.id }),
  ];
  expect(answers.map(({ runState }) => runState)).toEqual(Array(5).fill("idle"));
  const unknown = { id: "x", threadId: "x" };
  await expect(api.threads.fork(unknown)).rejects.toThrow("Thread not found.");
  await expect(api.threads.delete(unknown)).rejects.toThrow("Thread not found");
  await expect(api.sessions.start(unknown)).rejects.toThrow("Thread not found");
  // Stopping what doesn't run is no error, unlike the three requests above.
  expect(await api.sessions.stop(unknown)).toEqual({ ok: false });
  await api.threads.delete(thread);
  // Archived threads are included because this one was archived above and could be absent from a
  // plain list without having been deleted.
  expect(repository.listThreads({ includeArchived: true })).toEqual([]);
});

test("files are named by either field, and a blank one is not passed over", async () => {
  const { api, repository } = startCore();
  const folder = temporaryFolder();
  writeFiles(folder, { "a.txt": "a" });
  const projectId = repository.createProject({ name: "P", path: folder }).id;
  expect(await api.projects.readFile({ projectId, path: "a.txt" })).toMatchObject({ content: "a" });
  // An empty relativePath is still a given value, so the good path beside it must not be used. A
  // single blank gets past wantedPath, which refuses only empty values, and has to be refused when
  // the file is read.
  for (const file of [{ relativePath: "", path: "a.txt" }, { relativePath: " ", path: "a.txt" }, {}]) {
    await expect(api.projects.readFile({ projectId, ...file })).rejects.toThrow("File path is required.");
  }
  // Both the project and the path are wrong here; the path is checked first, so its message wins.
  await expect(api.projects.readFile({ projectId: "x" })).rejects.toThrow("File path is required.");
  await expect(api.git.getState({ projectId: "x" })).rejects.toThrow("Project not found");
  await api.projects.writeFile({ projectId, relativePath: "b/c.txt", content: "c" });
  // Even empty content must not replace the file just written when createOnly is set.
  const again = { projectId, path: "b/c.txt", content: "", createOnly: true };
  await expect(api.projects.writeFile(again)).rejects.toThrow("already exists");
});

test("every window hears of saved settings, and the list of paired browsers is not the page's to write", async () => {
  const { api, host, page, repository } = startCore();
  const other = host.createWindow({ title: "", width: 1, height: 1, background: "#000000", bridge: true });
  const browser = { tokenHash: "h", tokenHint: "h", createdAt: "", lastSeenAt: "", expiresAt: "2999-01-01" };
  // Read before the browser is paired, so this draft knows nothing of it. Saving it later must not
  // wipe the pairing.
  const draft = await api.settings.get();
  // Goes straight to the repository and past the handlers, so no window is told of it.
  repository.setSettings({ httpApi: { sessionTokens: [browser] } });
  const saved = await api.settings.set({ ...draft, permissionMode: "auto_allow" });
  expect(saved.httpApi.sessionTokens).toEqual([browser]);
  expect(await api.permissions.getMode()).toBe("auto_allow");
  // The mode can be set by either request, and each way must show in what the other one reads.
  await api.permissions.setMode({ mode: "always_ask" });
  expect((await api.settings.get()).permissionMode).toBe("always_ask");
  for (const window of [page, other]) {
    const heard = window.pushes.map(({ channel, payload }) => [channel, (payload as typeof saved).permissionMode]);
    // Exactly two pushes, in the order of the two requests; the direct write to the repository
    // must not appear.
    expect(heard).toEqual([
      ["settings:changed", "auto_allow"],
      ["settings:changed", "always_ask"],
    ]);
  }
});

test("skill documents are those of projects that are not archived", async () => {
  const { api, repository } = startCore();
  const folder = temporaryFolder();
  const { id } = repository.createProject({ name: "P", path: folder });
  const path = join(folder, "skills", "a", "SKILL.md");
  // The folders "skills" and "a" don't exist yet, so writing has to make them.
  await api.skills.writeDocument({ path, content: "# A" });
  expect(await api.skills.readDocument({ path })).toEqual({ content: "# A" });
  await api.projects.archive({ id, archived: true });
  // The file is still on disk; it is refused because an archived project's folder no longer counts
  // as a root.
  await expect(api.skills.readDocument({ path })).rejects.toThrow("outside allowed roots");
});

test("the desktop does what pages can't", async () => {
  const { api, host, page, repository } = startCore();
  const folder = temporaryFolder();
  const { id: projectId } = repository.createProject({ name: "P", path: folder });
  host.folderToPick = folder;
  expect(await api.projects.pickPath()).toBe(folder);
  await api.projects.openFiles({ projectId });
  expect(host.openedFolders).toEqual([folder]);
  // A file address is refused with an answer, not an error, and the list below shows that it never
  // reached the host.
  expect(await api.preview.openExternal({ url: "file:///etc/passwd" })).toEqual({ ok: false });
  expect(await api.preview.openExternal({ url: "https://example.com/" })).toEqual({ ok: true });
  expect(host.openedUrls).toEqual(["https://example.com/"]);

  expect(await api.windowControls.toggleMaximize()).toEqual({ ok: true, maximized: true });
  expect(await api.windowControls.toggleMaximize()).toEqual({ ok: true, maximized: false });
  await api.windowControls.minimize();
  expect(page.state).toBe("minimized");
  expect(await api.windowControls.close()).toEqual({ ok: true });
  // With the window closed the question is still answered, with ok false, and doesn't reject.
  expect(await api.windowControls.isMaximized()).toEqual({ ok: false, maximized: false });
});
