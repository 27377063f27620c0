import { checkoutBranch, createBranch } from "./branches.ts";
import { cloneRepository } from "./clone.ts";
import { buildAutoCommitMessage, commit, type SuggestCommitMessage } from "./commit.ts";
import { getIncomingCommits, getOutgoingCommits, getSharedHistory } from "./commits.ts";
import { type ResolveMergeConflicts, resolveConflictsAi } from "./conflicts.ts";
import { getDiff } from "./diff.ts";
import { discoverRepositories } from "./discover.ts";
import { init } from "./init.ts";
import { fetch, pull, push, sync } from "./remotes.ts";
import { discard, stage, unstage } from "./stage.ts";
import { getSnapshot, getState, isInsideRepo } from "./state.ts";

/** What the agent does for git. A missing one switches its feature off. */
export interface GitAgentTasks {
  suggestCommitMessage?: SuggestCommitMessage;
  resolveMergeConflicts?: ResolveMergeConflicts;
}

/**
 * Everything the application does with git, each operation in a file of its own. The first argument is the project's
 * folder. Git's failures come back in the results. Nothing is cached: every call asks git.
 */
export class GitService {
  readonly #agent: GitAgentTasks;

  constructor(agent: GitAgentTasks = {}) {
    this.#agent = agent;
  }

  isInsideRepo = isInsideRepo;
  getState = getState;
  getSnapshot = getSnapshot;
  getDiff = getDiff;
  getOutgoingCommits = getOutgoingCommits;
  getIncomingCommits = getIncomingCommits;
  getSharedHistory = getSharedHistory;

  fetch = fetch;
  pull = pull;
  push = push;
  sync = sync;

  stage = stage;
  unstage = unstage;
  discard = discard;
  commit = (cwd: string, message?: string) => commit(cwd, message, this.#agent.suggestCommitMessage);
  buildAutoCommitMessage = (cwd: string) => buildAutoCommitMessage(cwd, this.#agent.suggestCommitMessage);
  resolveConflictsAi = (cwd: string) => resolveConflictsAi(cwd, this.#agent.resolveMergeConflicts);

  checkoutBranch = checkoutBranch;
  createBranch = createBranch;

  init = init;
  discoverRepositories = discoverRepositories;
  cloneRepository = cloneRepository;
}
