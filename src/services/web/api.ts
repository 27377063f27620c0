import type { IncomingMessage } from "node:http";
import type { SessionManager } from "../agent/sessionManager.ts";
import type { GitService } from "../project/git/gitService.ts";
import type { Repository } from "../store/repository.ts";
import type { PolledReads } from "./polledReads.ts";
import { gitRoutes, projectRoutes } from "./projectRoutes.ts";
import { failure, type Reply } from "./replies.ts";
import { threadRoutes } from "./threadRoutes.ts";

/** What the API hands requests on to. Missing operations answer that they are unavailable. */
export interface ApiServices {
  repository: Repository;
  sessionManager: Pick<SessionManager, "sendInput" | "withRunState"> &
    Partial<Pick<SessionManager, "steerInput" | "stop" | "compactThread" | "reviewThread">>;
  gitService?: Pick<GitService, "getState" | "init" | "checkoutBranch">;
  /** A thread was made, changed or archived from here. */
  onThreadsChanged?(): void;
}

/** A request that has been let in. */
export interface ApiCall extends ApiServices {
  polledReads: PolledReads;
  request: IncomingMessage;
  query: URLSearchParams;
}

/** Handlers by method and path behind "/api", each given what ":id" stands for: the id, or the record that it names. */
export type Routes<Subject> = Record<string, (call: ApiCall, subject: Subject) => Reply | Promise<Reply>>;

/** Answers a request that has been let in; `pieces` is its path behind "/api". */
export async function answerApi(call: ApiCall, pieces: string[]): Promise<Reply> {
  const { repository, request } = call;
  const [collection, id = "", part] = pieces;
  const path = pieces.map((piece, at) => (at === 1 ? "/:id" : `/${piece}`)).join("");
  const route = `${request.method} ${path}`;
  const answerFrom = <Subject>(routes: Routes<Subject>, subject: Subject) =>
    Object.hasOwn(routes, route) ? routes[route]!(call, subject) : failure(404, "Not found.");

  // What these two groups are about is looked up first, whatever is wanted of it.
  if (collection === "projects" && part === "git" && pieces.length > 3) {
    const project = repository.getProject(id);
    return project ? answerFrom(gitRoutes, project) : failure(404, "Project not found.");
  }
  if (collection === "threads" && id) {
    const thread = repository.getThread(id);
    return thread ? answerFrom(threadRoutes, thread) : failure(404, "Thread not found.");
  }
  return answerFrom(projectRoutes, id);
}
