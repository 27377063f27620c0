/*
 * Maps method and path to handlers for projects, their thread lists and their Git work; each
 * returns a `Reply` and leaves the writing to `send`. Handlers in `projectRoutes` get the id as
 * text and look the project up themselves, while those in `gitRoutes` get the project record and
 * use its path. Lists go through `polled`, so an unchanged one costs a browser a 304.
 */
import { asString } from "../../shared/loose.ts";
import type { GitCommandResult, Project } from "../../shared/records/index.ts";
import type { ApiCall, Routes } from "./api.ts";
import { failure, json, polled, unavailable } from "./replies.ts";
import { asHarnessId, isSwitchedOn, readJsonBody } from "./requests.ts";

/**
 * One object answers every such request, so nobody who gets it may alter it.
 */
const noProject = failure(404, "Project not found.");
const includeArchived = ({ query }: ApiCall) => isSwitchedOn(query.get("includeArchived"));

export const projectRoutes: Routes<string> = {
  "GET /projects": (call) =>
    polled(call.request, () => {
      const projects = call.repository.listProjects({ includeArchived: includeArchived(call) });
      return JSON.stringify({ projects });
    }),

  "GET /projects/:id"({ repository }, id) {
    const project = repository.getProject(id);
    return project ? json(200, { project }) : noProject;
  },

  "GET /projects/:id/threads"(call, projectId) {
    const { polledReads, repository, request, sessionManager } = call;
    const threads = polledReads.threads(projectId, includeArchived(call));
    // An empty list is ambiguous, so only then is the project looked up: an unknown id gives 404,
    // a project without threads gives 200 and `[]`.
    if (threads.length === 0 && !repository.getProject(projectId)) return noProject;
    // Run states are joined to the kept list on each request. No version is passed, so the tag is
    // the hash of the finished text and follows them too.
    return polled(request, () =>
      JSON.stringify({ threads: threads.map((thread) => sessionManager.withRunState(thread)) }),
    );
  },

  async "POST /threads"({ onThreadsChanged, repository, request, sessionManager }) {
    const body = await readJsonBody(request);
    const projectId = asString(body.projectId);
    const title = asString(body.title);
    if (!projectId || !title) return failure(400, "projectId and title are required.");
    if (!repository.getProject(projectId)) return noProject;
    const harnessId = asHarnessId(body.harnessId) ?? asHarnessId(body.provider);
    const thread = repository.createThread({ projectId, title, harnessId });
    onThreadsChanged?.();
    return json(201, { thread: sessionManager.withRunState(thread) });
  },
};

const gitUnavailable = unavailable("Git API");
/**
 * A Git command that fails gives 409, with the whole result as the body.
 */
const gitResult = (result: GitCommandResult) => json(result.ok ? 200 : 409, result);

export const gitRoutes: Routes<Project> = {
  "GET /projects/:id/git/state": async ({ gitService }, { path }) =>
    gitService ? json(200, { state: await gitService.getState(path) }) : gitUnavailable,

  "POST /projects/:id/git/init": async ({ gitService }, { path }) =>
    gitService ? gitResult(await gitService.init(path)) : gitUnavailable,

  async "POST /projects/:id/git/checkout"({ gitService, request }, { path }) {
    // Checked before the body is read: without the service even a malformed body gets 501.
    if (!gitService) return gitUnavailable;
    const branch = asString((await readJsonBody(request)).branch);
    return branch ? gitResult(await gitService.checkoutBranch(path, branch)) : failure(400, "branch is required.");
  },
};
