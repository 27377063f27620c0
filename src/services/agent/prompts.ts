// What a user says to a thread's agent: prompts, input for the turn in flight, answers to its questions.
import { existsSync } from "node:fs";
import { harnessHasCapability } from "../../shared/harness/lookups.ts";
import { overlayOptions } from "../../shared/harness/options.ts";
import type { ComposerOptions, MessageAttachment, SkillReference, Thread } from "../../shared/records/index.ts";
import { cleanConversationText } from "../../shared/terminalText.ts";
import {
  attachmentsFolder,
  readPromptAttachments,
  toMessageAttachments,
  writePromptAttachments,
} from "./attachments.ts";
import { buildCodexInput } from "./codexInput.ts";
import { reportRunFailure, runCodexPrompt } from "./codexRuns.ts";
import type { AgentCore } from "./core.ts";
import { FULL_ACCESS, hasFullAccess, usesPlaywrightInteractiveSkill } from "./playwrightSkill.ts";
import type { RunningSession } from "./runtimes.ts";

export interface Prompt {
  threadId: string;
  input: string;
  attachments?: MessageAttachment[];
  skills?: SkillReference[];
}

/** Where the thread's agent works, or will. */
export function threadFolder(core: AgentCore, thread: Thread): string | undefined {
  const running = core.runtimes.get(thread.id)?.cwd;
  if (running) return running;
  const folders = [
    core.repository.getSession(thread.id)?.cwd,
    core.repository.getProject(thread.projectId)?.path,
  ].filter((folder) => folder !== undefined);
  return folders.find((folder) => existsSync(folder)) ?? folders.at(-1);
}

/** The stored defaults with the given options over them; without options, those that the thread's agent has now. */
export function wantedOptions(core: AgentCore, threadId: string, given?: ComposerOptions): ComposerOptions {
  const runtime = given ? undefined : core.runtimes.registered(threadId);
  if (runtime?.kind === "codex_app_server") return runtime.nextOptions ?? runtime.threadOptions;
  return overlayOptions(core.repository.getSettings().codexDefaults, given);
}

/**
 * Stores the prompt and hands it to the agent, which is started when there is none. True once the prompt is on its way;
 * false when there is nothing to send it to, or the thread was stopped meanwhile. What goes wrong later is reported in
 * the conversation.
 */
export async function sendInput(core: AgentCore, prompt: Prompt, given?: ComposerOptions): Promise<boolean> {
  const { threadId, input, skills = [] } = prompt;
  const thread = core.repository.getThread(threadId);
  const cwd = thread && threadFolder(core, thread);
  if (!thread || !cwd) return false;
  const drops = core.queue.drops(threadId);

  const fullAccess = usesPlaywrightInteractiveSkill(skills);
  if (fullAccess && !hasFullAccess(given)) announceFullAccess(core, threadId);
  const findOptions = () => {
    const own = wantedOptions(core, threadId, given);
    return { own, forRun: fullAccess ? { ...own, ...FULL_ACCESS } : own };
  };
  // Behind a run the agent is there already, and what it runs with may still change until the prompt's turn comes.
  const known = core.queue.busy(threadId) ? undefined : findOptions();
  if (known) await core.runtimes.ensure(thread, cwd, known.forRun);

  const { items, attachments } = await prepareInput(core, thread, prompt);
  if (core.queue.drops(threadId) !== drops) return false;
  const entry = core.events.storePrompt({ threadId, content: cleanConversationText(input).trim(), attachments });
  core.queue.add(threadId, async (signal) => {
    try {
      const { own, forRun } = known ?? findOptions();
      const runtime = await ensureForRun(core, threadId, cwd, forRun);
      if (runtime.kind === "pty") return runtime.prompt(input);
      // Full access was for this prompt alone.
      if (fullAccess) runtime.nextOptions = own;
      await runCodexPrompt(core, runtime, items, (turnId) => core.repository.setMessageTurn(entry.id, turnId));
    } catch (error) {
      if (!signal.aborted) reportRunFailure(core, threadId, "prompt", error);
    }
  });
  return true;
}

/** The thread may have got another harness while the run waited. */
export async function ensureForRun(
  core: AgentCore,
  threadId: string,
  cwd: string,
  options: ComposerOptions,
): Promise<RunningSession> {
  const thread = core.repository.getThread(threadId);
  if (!thread) throw new Error("Thread not found");
  return core.runtimes.ensure(thread, cwd, options, "run");
}

/** Adds to the turn in flight. False when the thread can't be steered; rejects when there is no such turn. */
export async function steerInput(core: AgentCore, prompt: Prompt): Promise<boolean> {
  const { threadId, input } = prompt;
  const thread = core.repository.getThread(threadId);
  const runtime = core.runtimes.getCodex(threadId);
  if (!thread || !runtime || !harnessHasCapability(thread.harnessId, "steer")) return false;
  const { items, attachments } = await prepareInput(core, thread, prompt);
  const turnId = runtime.turn?.id;
  await runtime.appServer.steerTurn(items);
  const entry = core.events.storePrompt({ threadId, content: cleanConversationText(input).trim(), attachments });
  if (turnId) core.repository.setMessageTurn(entry.id, turnId);
  core.events.progress(threadId, "Steering active turn...", { provider: "codex", phase: "running", category: "turn" });
  return true;
}

export async function submitUserInputAnswers(
  core: AgentCore,
  threadId: string,
  requestId: string,
  answersByQuestionId: Record<string, string | string[]>,
): Promise<boolean> {
  const runtime = core.runtimes.getCodex(threadId);
  if (!runtime) return false;
  const answers = Object.entries(answersByQuestionId).map(([id, answer]) => [id, { answers: [answer].flat() }]);
  await runtime.appServer.submitUserInputAnswers(requestId, Object.fromEntries(answers));
  core.states.answered(threadId, requestId);
  // The question may be open in other windows too.
  core.events.progress(threadId, "User input received", {
    provider: "codex",
    category: "user_input_request",
    phase: "completed",
    requestId,
    text: Object.values(answersByQuestionId).flat().join(" · "),
  });
  return true;
}

async function prepareInput(core: AgentCore, thread: Thread, { input, attachments, skills }: Prompt) {
  const { lastDetectedPreviewUrl: previewUrl } = core.repository.getProjectSettings(thread.projectId);
  const read = readPromptAttachments(attachments);
  const project = read.length > 0 ? core.repository.getProject(thread.projectId) : null;
  const stored = project ? await writePromptAttachments(await attachmentsFolder(project.path, thread.id), read) : [];
  const items = buildCodexInput({ prompt: cleanConversationText(input), attachments: stored, skills, previewUrl });
  return { items, attachments: toMessageAttachments(read) };
}

function announceFullAccess(core: AgentCore, threadId: string): void {
  core.events.progress(
    threadId,
    "Playwright interactive skill detected. Enabling danger-full-access sandbox and network access.",
    { provider: "codex", category: "skill_runtime_override", skill: "playwright-interactive" },
  );
}
