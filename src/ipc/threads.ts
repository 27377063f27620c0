/*
 * Answers requests about threads by joining two sources: the repository, which keeps the records,
 * and the session manager, which knows the agents at work. Single threads and lists pass through
 * withRunState before they go back, so a page sees the record together with its run state.
 * Requests that steer an agent or a sub-thread go straight to the session manager, and its outcome
 * comes back as ok. Lookups that find nothing become errors, which fail the request.
 */
import type { Handlers, Surroundings } from "./surroundings.ts";

/** Conversations, the agents at work in them, and the sub-threads that these propose. */
export function threadHandlers({
  repository,
  sessionManager,
}: Surroundings): Pick<Handlers, "threads" | "orchestration" | "sessions"> {
  return {
    threads: {
      list: (options) => repository.listThreads(options).map((thread) => sessionManager.withRunState(thread)),
      create: (thread) => sessionManager.withRunState(repository.createThread(thread)),
      update: (thread) => sessionManager.withRunState(repository.updateThread(thread)),
      archive: ({ id, archived }) => sessionManager.withRunState(repository.archiveThread(id, archived)),
      delete({ id }) {
        // The session manager lets go of the thread first. The other way round it would still hold
        // a thread whose record is gone.
        sessionManager.disposeThreads([id]);
        repository.deleteThread(id);
        return { ok: true };
      },
      async fork({ id, upToStreamSeq }) {
        const thread = await sessionManager.forkThread(id, upToStreamSeq);
        // forkThread reports an unknown thread by an empty result. It has to be turned into an
        // error before withRunState gets to work with it.
        if (!thread) throw new Error("Thread not found.");
        return sessionManager.withRunState(thread);
      },
      events: (page) => repository.listMessages(page),
    },

    orchestration: {
      listRuns: ({ parentThreadId }) => sessionManager.listOrchestrationRuns(parentThreadId),
      getRun: ({ runId }) => sessionManager.getOrchestrationRun(runId),
      approveProposal: async ({ runId, selectedTaskKeys }) => ({
        ok: await sessionManager.approveOrchestrationProposal(runId, selectedTaskKeys),
      }),
      stopChild: async ({ childThreadId }) => ({ ok: await sessionManager.stopOrchestrationChild(childThreadId) }),
      retryChild: async ({ childRowId }) => ({ ok: await sessionManager.retryOrchestrationChild(childRowId) }),
    },

    sessions: {
      // The thread's record names its project only by id, so the folder to work in takes a second
      // lookup. Both checks come before the session manager is called: when either fails, no agent
      // has been started.
      start({ threadId, options }) {
        const thread = repository.getThread(threadId);
        if (!thread) throw new Error("Thread not found");
        const project = repository.getProject(thread.projectId);
        if (!project) throw new Error("Project not found");
        return sessionManager.start(thread, project.path, options);
      },
      stop: ({ threadId }) => ({ ok: sessionManager.stop(threadId) }),
      // The await stands inside the object because ok has to be the outcome itself; without it the
      // answer would carry a promise. stop and resize do without, as they return their outcome
      // directly.
      sendInput: async ({ threadId, input, options, attachments, skills }) => ({
        ok: await sessionManager.sendInput(threadId, input, options, attachments, skills),
      }),
      steer: async ({ threadId, input, attachments, skills }) => ({
        ok: await sessionManager.steerInput(threadId, input, attachments, skills),
      }),
      submitUserInput: async ({ threadId, requestId, answersByQuestionId }) => ({
        ok: await sessionManager.submitUserInputAnswers(threadId, requestId, answersByQuestionId),
      }),
      compact: async ({ threadId }) => ({ ok: await sessionManager.compactThread(threadId) }),
      reviewThread: async ({ threadId, instructions }) => ({
        ok: await sessionManager.reviewThread(threadId, instructions),
      }),
      reviewCommit: async ({ threadId, sha, title }) => ({
        ok: await sessionManager.reviewCommit(threadId, sha, title),
      }),
      generateThreadMetadata: ({ threadId, input, options }) =>
        sessionManager.generateThreadMetadata(threadId, input, options),
      resize: ({ threadId, cols, rows }) => ({ ok: sessionManager.resize(threadId, cols, rows) }),
    },
  };
}
