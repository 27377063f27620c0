/*
 * Runs the web API over HTTP and checks status, JSON and what reaches the layers behind it. Each
 * test gets a service from startService, and askAs sends requests that are let in. The first test
 * joins the service to a session manager with scripted model answers, the second puts in a small
 * object that records prompts, and later ones also use the repository directly to compare or
 * change what is stored.
 */
import { realpathSync } from "node:fs";
import { expect, test } from "vitest";
import { makeRepository } from "../../../test/support/repositories.ts";
import { startSessions } from "../../../test/support/sessions.ts";
import type { HttpApiServiceDeps } from "./httpApiService.ts";
import { startService } from "./testing.ts";

test("a phone starts a thread, prompts the agent, steers and stops it, and reads along", async () => {
  // Holds the second model answer open, so that the thread stays running while the test reads,
  // lists and steers.
  const waits = Promise.withResolvers<void>();
  const { idle, manager, model, project, repository } = await startSessions([
    "Hello phone",
    [{ wait: waits.promise }, "Steered"],
  ]);
  const { askAs } = await startService({ repository, sessionManager: manager });
  const threads = `/api/projects/${project.id}/threads`;
  const created = await askAs("POST", "/api/threads", { projectId: ` ${project.id} `, title: " From the phone " });
  expect(created).toMatchObject({ status: 201, json: { thread: { title: "From the phone", runState: "idle" } } });
  const { id } = created.json.thread;
  const act = (action: string, body?: unknown) => askAs("POST", `/api/threads/${id}/${action}`, body);

  expect(await act("stop")).toMatchObject({ status: 409, json: { ok: false } });
  expect(await act("prompt", { input: " Hi ", options: { collaborationMode: "coding" } })).toMatchObject({
    status: 202,
    json: { ok: true },
  });
  await idle(id);
  const read = (headers?: Record<string, string>, query = "") =>
    askAs("GET", `/api/threads/${id}/messages${query}`, undefined, headers);
  const page = await read();
  const said = (answer: typeof page) =>
    answer.json.events
      .filter((event: { role: string }) => event.role !== "system")
      .map((event: { content: string }) => event.content);
  expect(said(page)).toEqual(["Hi", "Hello phone"]);

  // The header lists several tags, one with the weak prefix W/; one match among them is enough for
  // a 304 with no body.
  const seen = { "If-None-Match": `"other", W/${page.headers.etag}` };
  expect(await read(seen)).toMatchObject({ status: 304, text: "" });
  expect((await act("prompt", { input: "Wait" })).status).toBe(202);
  expect(said(await read(seen))).toEqual(["Hi", "Hello phone", "Wait"]);
  // A 202 can come before the model is asked, so this polls until the second request is there;
  // steering earlier might find nothing running.
  while (model.requests.length < 2) await new Promise((resolve) => setTimeout(resolve, 10));
  expect((await askAs("GET", threads)).json.threads[0]).toMatchObject({ id, runState: "running" });
  expect((await act("steer", { input: "Quick" })).status).toBe(202);
  // A steered text counts as a user prompt, so a count of 1 begins at "Quick" and leaves out
  // "Wait".
  expect(said(await read({}, "?userPromptCount=1"))).toEqual(["Quick"]);
  waits.resolve();

  expect(await act("stop")).toMatchObject({ status: 200, json: { ok: true } });
  expect((await askAs("GET", threads)).json.threads[0]).toMatchObject({ id, runState: "idle", status: "stopped" });
});

test("what can't be used of a prompt is left out, the rest arrives as it was sent", async () => {
  const sent: unknown[][] = [];
  // The operations left out here are optional in ApiServices, and their routes have to answer 501.
  // sendInput returns true for the first two prompts and false for the third, which the route
  // turns into 409.
  const sessionManager: HttpApiServiceDeps["sessionManager"] = {
    withRunState: (thread) => thread,
    async sendInput(_threadId, ...prompt) {
      sent.push(prompt);
      return sent.length < 3;
    },
  };
  const { askAs, thread } = await startService({ sessionManager, gitService: undefined });
  const image = { id: "1", name: "a.png", dataUrl: "data:image/png;base64,AA==", size: 1 };
  const skill = { name: " s ", path: "/s", enabled: true };
  // The expected prompt lists the arguments after the thread id: input, options, attachments,
  // skills. In the second case the number 5 becomes "", the array doesn't pass as options, and of
  // three attachments just the image remains. In the third the one usable skill is cut down to its
  // trimmed name and its path.
  const cases: [body: object, status: number, prompt?: unknown[]][] = [
    [{ input: " Hi\n", options: { model: 5 } }, 202, [" Hi\n", { model: 5 }, undefined, undefined]],
    [{ input: 5, attachments: [null, "x", image], options: [] }, 202, ["", undefined, [image], undefined]],
    [
      { input: "Hi", skills: [skill, { name: "s", path: " " }, 1] },
      409,
      ["Hi", undefined, undefined, [{ name: "s", path: "/s" }]],
    ],
    [{ input: " \n", attachments: [] }, 400],
    [{ input: 5 }, 400],
    [{}, 400],
  ];
  for (const [body, status, prompt] of cases) {
    // Cases without an expected prompt empty the record first, so at(-1) is undefined unless the
    // refused body was passed on after all. The others keep it, because sendInput counts by its
    // length.
    sent.splice(0, prompt ? 0 : sent.length);
    expect(await askAs("POST", `/api/threads/${thread.id}/prompt`, body)).toMatchObject({ status });
    expect(sent.at(-1)).toEqual(prompt);
  }

  // A million brackets stay below the size limit of 2 ** 20 bytes, so they do reach the parser,
  // and its failure must still end in an answer.
  for (const [body, error] of [
    ["{'input': 1}", "Request body must be valid JSON."],
    ["[1]", "JSON body must be an object."],
    ["[".repeat(1e6), "Request body must be valid JSON."],
  ]) {
    const answer = await askAs("POST", `/api/threads/${thread.id}/prompt`, body);
    expect(answer).toMatchObject({ status: 500, json: { error } });
  }
  for (const action of ["steer", "stop", "compact", "review"]) {
    const answer = await askAs("POST", `/api/threads/${thread.id}/${action}`, "no JSON");
    expect(answer).toMatchObject({
      status: 501,
      json: { error: expect.stringMatching(new RegExp(`^${action} is un`, "i")) },
    });
  }
  const { projectId } = thread;
  expect(await askAs("POST", `/api/projects/${projectId}/git/checkout`, "no JSON")).toMatchObject({ status: 501 });
});

test("threads are renamed, coloured, pinned and archived; nonsense changes nothing", async () => {
  const { askAs, project, repository, thread } = await startService();
  const patch = (body: object) => askAs("PATCH", `/api/threads/${thread.id}`, body);
  const archive = (archived: unknown) => askAs("POST", `/api/threads/${thread.id}/archive`, { archived });
  const changes = { title: "New", color: "#fff", harnessId: "Codex", provider: "gemini", pinned: true };
  expect((await patch(changes)).json.thread).toMatchObject({ title: "New", color: "#fff", harnessId: "gemini" });
  // Each value has the wrong type or spelling and must be ignored; the text "false" in particular
  // must not unpin the thread.
  await patch({ title: 5, pinned: "false", status: "Running", harnessId: "other" });
  const { title, pinnedAt, status, harnessId } = repository.getThread(thread.id)!;
  expect({ title, status, harnessId }).toEqual({ title: "New", status: "created", harnessId: "gemini" });
  expect(pinnedAt).toBeDefined();

  expect(await archive("true")).toMatchObject({ status: 400, json: { error: "archived must be a boolean." } });
  const pinned = { error: "Pinned threads must be unpinned before archiving" };
  expect(await archive(true)).toMatchObject({ status: 500, json: pinned });
  await patch({ pinned: false });
  expect((await archive(true)).json.thread.archivedAt).toBeDefined();

  const list = async (query: string) =>
    (await askAs("GET", `/api/projects/${project.id}/threads${query}`)).json.threads;
  expect(await list("?includeArchived=TRUE")).toEqual([]);
  expect(await list("?includeArchived=true")).toHaveLength(1);

  // The thread is archived by now, so renaming it can change the second tag only if "1" includes
  // archived threads.
  const lists = ["/api/projects", `/api/projects/${project.id}/threads?includeArchived=1`];
  const tags = await Promise.all(lists.map(async (path) => (await askAs("GET", path)).headers.etag!));
  const statuses = () =>
    Promise.all(
      lists.map(async (path, at) => (await askAs("GET", path, undefined, { "If-None-Match": tags[at]! })).status),
    );
  expect(await statuses()).toEqual([304, 304]);
  // These changes bypass the API, so the tags must follow the stored data rather than the requests
  // that went through.
  repository.updateProject({ id: project.id, name: "Renamed" });
  repository.updateThread({ id: thread.id, title: "Renamed" });
  expect(await statuses()).toEqual([200, 200]);
});

test("git shows its state, refuses in its own words and begins a repository", async () => {
  const { askAs, project, repository } = await startService();
  const folder = realpathSync(makeRepository({ "a.txt": "one\n" }));
  const { id } = repository.createProject({ name: "Git", path: folder });
  const checkout = (branch: string) => askAs("POST", `/api/projects/${id}/git/checkout`, { branch });
  expect((await askAs("GET", `/api/projects/${id}/git/state`)).json.state).toMatchObject({
    branch: "main",
    clean: true,
  });
  expect(await checkout(" main ")).toMatchObject({ status: 200, json: { ok: true } });
  // A branch name that looks like a git option has to be refused, not obeyed as one.
  expect(await checkout("--orphan")).toMatchObject({ status: 409, json: { ok: false } });
  expect(await checkout(" ")).toMatchObject({ status: 400, json: { error: "branch is required." } });
  expect(await askAs("POST", `/api/projects/${project.id}/git/init`)).toMatchObject({
    status: 200,
    json: { ok: true },
  });
});

test("says what is missing: the project, the thread or the route", async () => {
  const { askAs, project, thread } = await startService();
  const projectMissing = "Project not found.";
  const threadMissing = "Thread not found.";
  const routeMissing = "Not found.";
  // For threads, and for git paths of more than three pieces, answerApi looks up the record before
  // the route. So DELETE on projects/none/git/state misses the project, the same on a real project
  // misses the route, and projects/none/git, with three pieces, misses the route at once. "no
  // JSON" for an unknown thread still gives 404, as the lookup comes before the body.
  const cases: [method: string, path: string, error: string, body?: unknown][] = [
    ["GET", "projects/none", projectMissing],
    ["GET", "projects/none/threads", projectMissing],
    ["DELETE", "projects/none/git/state", projectMissing],
    ["DELETE", `projects/${project.id}/git/state`, routeMissing],
    ["GET", "projects/none/git", routeMissing],
    ["DELETE", `projects/${project.id}`, routeMissing],
    ["POST", "threads", projectMissing, { projectId: "none", title: "x" }],
    ["GET", "threads", routeMissing],
    ["POST", "threads/none/prompt", threadMissing, "no JSON"],
    ["DELETE", "threads/none", threadMissing],
    ["DELETE", `threads/${thread.id}`, routeMissing],
    ["GET", `threads/${thread.id}/messages/1`, routeMissing],
    ["GET", "threads/:id", threadMissing],
    ["GET", "pairing/exchange", routeMissing],
    ["GET", "constructor", routeMissing],
    ["GET", "", routeMissing],
  ];
  for (const [method, path, error, body] of cases) {
    const { status, json } = await askAs(method, `/api/${path}`, body);
    expect({ method, path, status, json }).toEqual({ method, path, status: 404, json: { error } });
  }
  // HEAD isn't served as GET: no route has that method, hence the 404, and an answer to HEAD
  // carries no body.
  expect(await askAs("HEAD", "/api/projects")).toMatchObject({ status: 404, text: "" });
  expect(await askAs("POST", "/api/threads", { projectId: project.id, title: " " })).toMatchObject({ status: 400 });
});
