import type { IncomingMessage } from "node:http";
import type { Project, Thread } from "../../shared/records/index.ts";
import type { SessionManager } from "../agent/sessionManager.ts";
import type { GitService } from "../project/git/gitService.ts";
import type { Repository } from "../store/repository.ts";
import type { MessagePages } from "./messagePages.ts";
import { gitRoutes, projectRoutes } from "./projectRoutes.ts";
import { failure, type Reply } from "./replies.ts";
import { threadRoutes } from "./threadRoutes.ts";

/** What the API hands requests on to. Missing operations answer that they are unavailable. */
export interface ApiServices {
  repository: Repository;
  sessionManager: Pick<SessionManager, "sendInput" | "withRunState"> &
    Partial<Pick<SessionManager, "steerInput" | "stop" | "compactThread" | "reviewThread">>;
  gitService?: Pick<GitService, "getState" | "init" | "checkoutBranch">;
}

/** A request that has been let in. */
export interface ApiCall extends ApiServices {
  messagePages: MessagePages;
  request: IncomingMessage;
  query: URLSearchParams;
}

/** Handlers by method and path behind "/api". What ":id" stands for has been looked up when it is no text. */
export type Routes<Subject> = Record<string, (call: ApiCall, subject: Subject) => Reply | Promise<Reply>>;

/** Answers a request that has been let in; `pieces` is its path behind "/api". */
export async function answerApi(call: ApiCall, pieces: string[]): Promise<Reply> {
  const [collection, id, part] = pieces;
  const isGit = collection === "projects" && part === "git" && pieces.length > 3;
  const isThread = collection === "threads" && id !== undefined;
  const path = ["", collection, ...(id === undefined ? [] : [":id"]), ...pieces.slice(2)].join("/");
  const route = `${call.request.method} ${path}`;

  // These two groups look their subject up first, whatever is wanted of it.
  if (isGit) return answerAbout<Project>(call.repository.getProject(id!), "Project", gitRoutes, route, call);
  if (isThread) return answerAbout<Thread>(call.repository.getThread(id), "Thread", threadRoutes, route, call);
  return answerAbout(id ?? "", "", projectRoutes, route, call);
}

async function answerAbout<Subject>(
  subject: Subject | null,
  kind: string,
  routes: Routes<Subject>,
  route: string,
  call: ApiCall,
): Promise<Reply> {
  if (subject === null) return failure(404, `${kind} not found.`);
  return Object.hasOwn(routes, route) ? routes[route]!(call, subject) : failure(404, "Not found.");
}
