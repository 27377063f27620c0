/*
 * Runs one Codex process and turns its stream of messages into promises and events for the caller.
 * Requests go out through Connection; notifications come back to #onNotification, which hands them
 * to the login wait, the turn or the compaction. #busy and #compaction keep turns, reviews and
 * compactions from overlapping, so both have to be cleared on failure as well as on success.
 * connect() must come first, since a request made before the child exists is written nowhere and
 * stays unanswered. Once the connection has ended, later requests are rejected with the reason.
 */
import { asList, asObject, asString } from "../../../shared/loose.ts";
import { LoginWait, readAccountStatus, readModelIds } from "./account.ts";
import { Compaction } from "./compaction.ts";
import { Connection, type Params } from "./connection.ts";
import { personality, SUBTHREAD_PROPOSAL_INSTRUCTIONS, threadParams, turnParams, wireInput } from "./params.ts";
import { ServerRequests } from "./serverRequests.ts";
import { Turn } from "./turn.ts";
import type {
  Answers,
  CodexClient,
  CodexClientSetup,
  CodexInputItem,
  CodexRequestOptions,
  CodexReviewTarget,
  CodexTurnCallback,
  TurnExtras,
} from "./types.ts";

export class CodexAppServerClient implements CodexClient {
  readonly #connection: Connection;
  readonly #login = new LoginWait();
  readonly #requests: ServerRequests;
  /**
   * Kept after it settles, so repeated calls share one handshake and a failed one is not tried
   * again.
   */
  #connecting?: Promise<void>;
  /** Where the agent works. */
  #folder = "";
  /** Settles with the turn or review that runs or is being started. */
  #busy?: Promise<void>;
  /**
   * Set from the answer that names the turn until the turn ends; while a start is pending, #busy
   * is set and this is not.
   */
  #turn?: Turn;
  /** What was said while a turn was being started: the first events may overtake the answer that names their turn. */
  #early?: [method: string, params: Params][];
  #lastTurnId?: string;
  #compaction?: Compaction;
  #presets?: Params[];
  #fallbackModel?: string;

  constructor(setup: CodexClientSetup) {
    this.#connection = new Connection({
      executablePath: setup.executablePath,
      env: setup.env,
      onNotification: (method, params) => this.#onNotification(method, params),
      onRequest: (id, method, params) => this.#requests.handle(id, method, params, this.#turn, this.#folder),
      onEnd: (error) => this.#onEnd(error),
    });
    this.#requests = new ServerRequests(setup, this.#connection);
  }

  /**
   * Can lag behind exited: the output of a process that is gone is still read for up to 250 ms.
   * After close() it is true at once.
   */
  get ended(): boolean {
    return this.#connection.end !== undefined;
  }

  get exited(): Promise<void> {
    return this.#connection.exited;
  }

  connect(): Promise<void> {
    this.#connecting ??= this.#connect();
    return this.#connecting;
  }

  async #connect(): Promise<void> {
    // Without this check a client closed before its first connect would start a process that
    // close() had no chance to stop.
    if (this.#connection.end) throw this.#connection.end;
    this.#connection.start();
    await this.#connection.request("initialize", {
      clientInfo: { name: "tamsel", version: "0.1.4" },
      capabilities: { experimentalApi: true },
    });
    this.#connection.notify("initialized");
  }

  close(): void {
    this.#connection.close();
  }

  // Threads

  startOrResumeThread(existingId: string | undefined, options: CodexRequestOptions): Promise<string> {
    const params = threadParams(options);
    this.#folder = options.workingDirectory;
    return existingId
      ? this.#requestThread("thread/resume", { ...params, threadId: existingId, personality: personality(options) })
      : this.#requestThread("thread/start", { ...params, personality: personality(options), ephemeral: false });
  }

  forkThread(threadId: string, options: CodexRequestOptions): Promise<string> {
    return this.#requestThread("thread/fork", { threadId, ...threadParams(options) });
  }

  #requestThread(method: string, params: Params): Promise<string> {
    return this.#connection.request(method, params, (result) => {
      const id = asString(asObject(result.thread)?.id);
      if (!id) throw new Error(`Codex app server did not return a thread id for ${method}.`);
      return id;
    });
  }

  rollbackThread(threadId: string, turns: number): Promise<void> {
    // At least one whole turn is rolled back: 2.7 becomes 2, and 0 or -3 becomes 1.
    return this.#connection.request("thread/rollback", { threadId, numTurns: Math.max(1, Math.floor(turns)) });
  }

  /**
   * Resolves once the agent has taken the request; the returned finished settles when the
   * compaction is over. The wait is a loop because another caller may have begun a turn or
   * compaction by the time this one wakes. Nothing is awaited between the loop and setting
   * #compaction, so two callers can't both get through.
   */
  async compactThread(threadId: string) {
    // The agent would break off the turn that runs.
    while (this.#busy || this.#compaction) await (this.#busy ?? this.#compaction?.finished);
    const compaction = new Compaction(threadId, this.#lastTurnId);
    this.#compaction = compaction;
    // Attached before anyone else can wait on finished, so #compaction is already cleared when
    // they go on. The id is kept so that the next compaction can tell late events of this one from
    // its own.
    const finished = compaction.finished.then((end) => {
      this.#lastTurnId = compaction.turnId ?? this.#lastTurnId;
      this.#compaction = undefined;
      return end;
    });
    try {
      await this.#connection.request("thread/compact/start", { threadId });
    } catch (error) {
      // Ends the compaction too, or #compaction would stay set and later turns would wait for it
      // forever.
      compaction.end({ error: String(error) });
      throw error;
    }
    compaction.requested();
    return { finished };
  }

  // Turns

  runTurn(
    threadId: string,
    input: CodexInputItem[],
    options: CodexRequestOptions,
    onEvent: CodexTurnCallback,
    extras: TurnExtras = {},
  ): Promise<void> {
    return this.#exclusively("Cannot run a new turn while another turn is still in progress.", async () => {
      this.#folder = options.workingDirectory;
      const collaborationMode = await this.#collaborationMode(options, extras.developerInstructions);
      const params = {
        ...turnParams(threadId, input, options),
        ...(collaborationMode && { collaborationMode }),
        ...(extras.outputSchema !== undefined && { outputSchema: extras.outputSchema }),
      };
      this.#early = [];
      // #follow returns the promise of the turn's end and the request adopts it, so runTurn
      // settles when the turn is over, not when its start is answered.
      await this.#connection.request("turn/start", params, (result) => {
        return this.#follow("turn/start", result, threadId, onEvent);
      });
    });
  }

  startReview(
    threadId: string,
    target: CodexReviewTarget,
    delivery: "inline" | "detached" = "inline",
    onEvent: CodexTurnCallback = () => {},
  ): Promise<{ reviewThreadId: string }> {
    return this.#exclusively("Cannot start review while another turn is in progress.", () => {
      this.#early = [];
      return this.#connection.request("review/start", { threadId, target, delivery }, async (result) => {
        const reviewThreadId = asString(result.reviewThreadId) ?? threadId;
        await this.#follow("review/start", result, reviewThreadId, onEvent);
        return { reviewThreadId };
      });
    });
  }

  /** One turn at a time, and none while the agent compacts: starting it would break the compaction off. */
  async #exclusively<T>(refusal: string, run: () => Promise<T>): Promise<T> {
    if (this.#busy) throw new Error(refusal);
    const { promise, resolve } = Promise.withResolvers<void>();
    // Set before the first await, so a second call is refused even while this one still waits for
    // a compaction.
    this.#busy = promise;
    try {
      await this.#compaction?.finished;
      return await run();
    } finally {
      // Matters when the start failed: a buffer left in place would go on swallowing
      // notifications.
      this.#early = undefined;
      this.#busy = undefined;
      resolve();
    }
  }

  /** Called while the answer to the start is handled, so that no event of the turn is missed. */
  #follow(method: string, result: Params, threadId: string, onEvent: CodexTurnCallback): Promise<void> {
    const id = asString(asObject(result.turn)?.id);
    if (!id) throw new Error(`Codex app server did not return a turn id for ${method}.`);
    const turn = new Turn(threadId, id, onEvent);
    const early = this.#early ?? [];
    // Has to go before the replay: with it set, #onNotification would push each event onto the
    // very array being walked, without end.
    this.#early = undefined;
    this.#turn = turn;
    for (const [method, params] of early) this.#onNotification(method, params);
    return turn.ended;
  }

  async steerTurn(input: CodexInputItem[]): Promise<void> {
    // Also thrown while a turn is still being started, since #turn is set only with the answer.
    if (!this.#turn) throw new Error("Cannot steer: no active turn.");
    const { threadId, id } = this.#turn;
    await this.#connection.request("turn/steer", { threadId, expectedTurnId: id, input: wireInput(input) });
  }

  async interruptTurn(): Promise<void> {
    if (!this.#turn) throw new Error("Cannot interrupt: no active turn.");
    const { threadId, id } = this.#turn;
    await this.#connection.request("turn/interrupt", { threadId, turnId: id });
  }

  async submitUserInputAnswers(requestId: string, answers: Answers): Promise<void> {
    this.#requests.submitAnswers(requestId, answers);
  }

  /**
   * The agent's own instructions for the mode are lost as soon as we give any, and without them plan mode does not
   * plan: ours follow them.
   */
  async #collaborationMode(options: CodexRequestOptions, instructions?: string): Promise<Params | undefined> {
    const mode = options.collaborationMode === "plan" ? "plan" : "default";
    const preset = (await this.#loadPresets()).find((entry) => asString(entry.mode) === mode);
    // The caller's model comes first, then the preset's, then the first one the agent lists. With
    // none of them the turn starts without a collaboration mode.
    const model = options.model ?? asString(preset?.model) ?? (await this.#findModel());
    if (!model) return undefined;
    // Read by typeof because asString trims, and this text is to pass as it stands; a blank one is
    // filtered out below. "Plan." gives "Plan.", an empty line and the proposal instructions.
    // Instructions from the caller replace both.
    const ownText = typeof preset?.developer_instructions === "string" ? preset.developer_instructions : "";
    return {
      mode,
      settings: {
        model,
        reasoning_effort: options.modelReasoningEffort ?? asString(preset?.reasoning_effort) ?? null,
        developer_instructions:
          instructions ?? [ownText, SUBTHREAD_PROPOSAL_INSTRUCTIONS].filter((text) => text.trim()).join("\n\n"),
      },
    };
  }

  async #loadPresets(): Promise<Params[]> {
    try {
      this.#presets ??= await this.#connection.request("collaborationMode/list", {}, (result) =>
        asList(result.data)
          .map(asObject)
          .filter((preset) => preset !== undefined),
      );
    } catch {
      // The turn goes on without; the next one asks again.
    }
    return this.#presets ?? [];
  }

  async #findModel(): Promise<string | undefined> {
    // A failed or empty listing gives undefined, which ??= doesn't keep, so the next call asks
    // again.
    this.#fallbackModel ??= (await this.listAvailableModels().catch(() => []))[0];
    return this.#fallbackModel;
  }

  // Skills and account

  listSkills(folder: string): Promise<unknown> {
    return this.#connection.request("skills/list", { cwds: [folder], forceReload: true }, (result) => result);
  }

  setSkillEnabled(path: string, enabled: boolean): Promise<void> {
    return this.#connection.request("skills/config/write", { path, enabled });
  }

  getAccountStatus(refreshToken = false) {
    return this.#connection.request("account/read", { refreshToken }, readAccountStatus);
  }

  startChatGptLogin() {
    return this.#connection.request("account/login/start", { type: "chatgpt" }, (result) => {
      const authUrl = asString(result.authUrl);
      if (!authUrl) throw new Error("Codex app server did not return an auth URL for account/login/start.");
      const loginId = asString(result.loginId);
      return { authUrl, ...(loginId && { loginId }) };
    });
  }

  waitForLoginCompletion(loginId?: string, timeoutMs = 180_000) {
    // #onEnd runs once, so a wait begun after it would hear nothing of the end.
    if (this.#connection.end) return Promise.reject(this.#connection.end);
    return this.#login.start(loginId, timeoutMs);
  }

  logoutAccount(): Promise<void> {
    return this.#connection.request("account/logout");
  }

  listAvailableModels(): Promise<string[]> {
    return this.#connection.request("model/list", { includeHidden: false }, readModelIds);
  }

  // What the agent says and asks

  #onNotification(method: string, params: Params): void {
    // Handled before the buffer, as a login belongs to no turn and must get through while one is
    // being started.
    if (method === "account/login/completed" || method === "loginChatGptComplete") {
      this.#login.complete(params);
      return;
    }
    if (this.#early) {
      this.#early.push([method, params]);
      return;
    }
    const threadId = asString(params.threadId);
    const turn = this.#turn;
    if (!turn) {
      if (this.#compaction && (threadId ?? this.#compaction.threadId) === this.#compaction.threadId) {
        this.#compaction.handle(method, params);
      }
      return;
    }
    if (threadId && threadId !== turn.threadId) return;
    const finish = turn.handle(method, params);
    if (!finish) return;
    this.#requests.withdrawQuestions(turn);
    this.#lastTurnId = turn.id;
    // Cleared before finish runs, so whatever finish sets off finds no active turn.
    this.#turn = undefined;
    finish();
  }

  /**
   * Requests still waiting were rejected before this is called. A running turn is not among them,
   * because its start was already answered, so it has to be failed here. A compaction gets its
   * error as a result, not as a rejection.
   */
  #onEnd(error: Error): void {
    this.#login.fail(error);
    this.#compaction?.end({ error: error.message });
    const turn = this.#turn;
    this.#turn = undefined;
    if (turn) this.#requests.withdrawQuestions(turn);
    turn?.fail(error);
  }
}
