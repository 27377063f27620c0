/*
 * Runs CodexAppServerClient against the real codex program, with a scripted server in place of the
 * model. `startCodex` gives a test its own home, project folder and model server, and registers
 * the teardown. Outside Windows a shell script copies both directions of the pipe into `records`,
 * and the last test holds those copies against JSON schemas that the program itself generates.
 * That test therefore needs the ones before it: run alone, it finds no approvals or questions in
 * the recordings and fails.
 */
import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { Ajv, type ValidateFunction } from "ajv";
import { afterAll, describe, expect, onTestFinished, test } from "vitest";
import { createCodexHome } from "../../../../test/support/codexHome.ts";
import { type ModelScript, startModelServer } from "../../../../test/support/modelServer.ts";
import type { PermissionMode } from "../../../shared/records/index.ts";
import { resolveCodexBinaryPath } from "../../../utils/programs.ts";
import { PermissionEngine } from "../permissionEngine.ts";
import { CodexAppServerClient } from "./client.ts";
import { SUBTHREAD_PROPOSAL_INSTRUCTIONS } from "./params.ts";
import type { ApprovalRequest, CodexRequestOptions, CodexStreamEvent, CodexStreamItem } from "./types.ts";

/**
 * Without a resolved path the bare name is left to the lookup in PATH.
 */
const codex = resolveCodexBinaryPath() ?? "codex";
/**
 * This home outlives the single tests. It collects the recordings and lends its environment to the
 * schema generator; the clients run in homes of their own.
 */
const records = createCodexHome("http://localhost");
afterAll(records.remove);
let clients = 0;

/** The real program with a model of our own, in a project folder of its own. Everything said is kept in `records`. */
async function startCodex(script: ModelScript, mode: PermissionMode = "prompt_on_risk") {
  // `clients` numbers the calls of this function, not the processes. A second `connect()` runs the
  // same script again, and tee without `-a` starts both files over, so `.in` and `.out` still
  // belong to the same process.
  const model = await startModelServer(script);
  const home = createCodexHome(model.address);
  const folder = join(home.path, "project");
  mkdirSync(folder);
  const record = join(records.path, `${++clients}`);
  const program = join(home.path, "codex.sh");
  writeFileSync(program, `#!/bin/sh\ntee "${record}.in" | "${codex}" "$@" | tee "${record}.out"\n`);
  chmodSync(program, 0o755);
  // Approvals are decided by the real engine, so the mode given to a test shows in what the
  // program may do; only the saving of decisions is stubbed.
  const engine = new PermissionEngine({ savePermissionDecision: () => {} }, mode);
  const setup = {
    executablePath: process.platform === "win32" ? codex : program,
    env: { ...(process.env as Record<string, string>), ...home.env },
    threadId: "thread",
    decideApproval: (request: ApprovalRequest) => engine.allows(request, "workspace-write"),
  };
  const options: CodexRequestOptions = {
    model: "gpt-5.4",
    collaborationMode: "coding",
    sandboxMode: "workspace-write",
    modelReasoningEffort: "medium",
    webSearchMode: "disabled",
    networkAccessEnabled: false,
    approvalPolicy: "on-request",
    workingDirectory: folder,
  };
  const made: CodexAppServerClient[] = [];
  const connect = async () => {
    const client = new CodexAppServerClient(setup);
    made.push(client);
    await client.connect();
    return client;
  };
  // Registered before the first connect, and `made` is filled before connecting, so a client that
  // fails to connect is cleaned up too. The processes must have exited before the model server
  // stops and the home is removed, since they still use both.
  onTestFinished(async () => {
    for (const client of made) client.close();
    await Promise.all(made.map((client) => client.exited));
    await model.close();
    home.remove();
  });
  const client = await connect();
  const threadId = await client.startOrResumeThread(undefined, options);
  // `changes` overrides the thread's options for one turn, such as switching to plan mode.
  const prompt = (text: string, onEvent: (event: CodexStreamEvent) => void = () => {}, changes = {}) =>
    client.runTurn(threadId, [{ type: "text", text }], { ...options, ...changes }, onEvent);
  return { client, model, folder, options, threadId, prompt, connect };
}

/**
 * Finished items of one type, in the order they arrived. The cast is needed because comparing with
 * a generic `type` does not narrow the union.
 */
const completed = <Type extends CodexStreamItem["type"]>(events: CodexStreamEvent[], type: Type) =>
  events.flatMap((event) =>
    event.type === "item.completed" && event.item.type === type
      ? [event.item as Extract<CodexStreamItem, { type: Type }>]
      : [],
  );

describe("with the real program", () => {
  test("an answer streams in, each update with the whole text so far", async () => {
    // A script has one entry for each request to the model; a nested array lists the parts of a
    // single answer.
    const { prompt } = await startCodex([[{ think: ["Let me ", "see"] }, { say: ["Hel", "lo ", " **you**"] }]]);
    const events: CodexStreamEvent[] = [];
    await prompt("Hi", (event) => events.push(event));
    const texts = (type: string) =>
      events.flatMap((event) =>
        event.type === "item.updated" && event.item.type === type && "text" in event.item ? [event.item.text] : [],
      );
    expect(texts("reasoning")).toEqual(["Let me ", "Let me see"]);
    // The pieces are joined untouched: "lo " followed by " **you**" keeps both spaces.
    expect(texts("agent_message")).toEqual(["Hel", "Hello ", "Hello  **you**"]);
    expect(completed(events, "agent_message").map((item) => item.text)).toEqual(["Hello  **you**"]);
    // Now and then the agent reports its input first.
    expect(events).toContainEqual({ type: "turn.started", turn_id: expect.any(String) });
    expect(events.at(-1)).toEqual({ type: "turn.completed", status: "completed", usage: null });
  });

  test("commands run in the project; a risky one that wants out of the sandbox is refused", async () => {
    const escalated = { sandbox_permissions: "require_escalated", justification: "May I?" };
    // The first command stays in the sandbox, the other two ask to leave it. Of those only the `rm
    // -rf` counts as risky under prompt_on_risk, so the plain `cat` goes through.
    const { prompt, folder } = await startCodex([
      { call: "exec_command", arguments: { cmd: "echo made > made.txt && cat made.txt && exit 3" } },
      { call: "exec_command", arguments: { cmd: "rm -rf made.txt", ...escalated } },
      { call: "exec_command", arguments: { cmd: "cat made.txt", ...escalated } },
      "Done",
    ]);
    const events: CodexStreamEvent[] = [];
    await prompt("Go", (event) => events.push(event));
    const commands = completed(events, "command_execution");
    // A nonzero exit counts as failed even though the command did its work. A declined command
    // never ran and so has no exit code.
    expect(commands.map(({ status, exit_code }) => [status, exit_code])).toEqual([
      ["failed", 3],
      ["declined", undefined],
      ["completed", 0],
    ]);
    expect(commands[0]?.aggregated_output).toContain("made");
    // The file is still there, which shows that the refused `rm` had no effect.
    expect(readFileSync(join(folder, "made.txt"), "utf8")).toBe("made\n");
  });

  test.each<[PermissionMode, string]>([
    ["prompt_on_risk", "declined"],
    ["auto_allow", "completed"],
  ])("files change inside the project; outside of it with %s: %s", async (mode, status) => {
    // Names are relative to the project folder, so `../outside.txt` lands in the home directory
    // above it, which teardown removes as well.
    const add = (name: string) => ({ patch: `*** Begin Patch\n*** Add File: ${name}\n+text\n*** End Patch` });
    const { prompt, folder } = await startCodex([add("inside.txt"), add("../outside.txt"), "Done"], mode);
    const events: CodexStreamEvent[] = [];
    await prompt("Go", (event) => events.push(event));
    // `more` catches any file change beyond the two expected ones, such as a second report of the
    // same patch.
    const [inside, outside, ...more] = completed(events, "file_change");
    const changes = [{ path: join(folder, "inside.txt"), kind: "add" }];
    expect(inside).toMatchObject({ status: "completed", changes });
    expect(outside?.status).toBe(status);
    expect(more).toEqual([]);
    expect(existsSync(join(folder, "inside.txt"))).toBe(true);
    expect(existsSync(join(folder, "../outside.txt"))).toBe(mode === "auto_allow");
  });

  test("plan mode has its own instructions, asks questions and hands out a plan", async () => {
    const options = [
      { label: "Red", description: "r" },
      { label: "Blue", description: "b" },
    ];
    // The plan is cut in the middle of its heading, so the client has to put it together across
    // pieces.
    const { prompt, client, model } = await startCodex([
      {
        call: "request_user_input",
        arguments: { questions: [{ id: "colour", header: "Colour", question: "Which?", options }] },
      },
      { say: ["Here:\n<proposed_plan>\n# Paint", " it\n- blue\n", "</proposed_plan>"] },
    ]);
    const events: CodexStreamEvent[] = [];
    // The answer must be given from inside the event handler: the turn waits for it, and `prompt`
    // resolves only when the turn is over.
    const onEvent = (event: CodexStreamEvent) => {
      events.push(event);
      if (event.type !== "user_input.requested") return;
      expect(event.questions).toEqual([{ id: "colour", header: "Colour", question: "Which?", options }]);
      client.submitUserInputAnswers(event.request_id, { colour: { answers: ["Blue"] } });
    };
    await prompt("Plan it", onEvent, { collaborationMode: "plan" });
    // The second request to the model carries the chosen answer back as the output of its tool
    // call.
    expect(model.requests[1]?.toolOutputs).toEqual(['{"answers":{"colour":{"answers":["Blue"]}}}']);
    const sent = JSON.stringify(model.requests[0]?.body.input);
    expect(sent).toContain("<proposed_plan>");
    // `sent` is JSON, where line breaks are escaped. The instructions are escaped the same way,
    // and `slice(1, -1)` takes off the quotes that stringify puts around them.
    expect(sent).toContain(JSON.stringify(`\n\n${SUBTHREAD_PROPOSAL_INSTRUCTIONS}`).slice(1, -1));
    // One answer of the model comes out as two messages, the text before the plan and the plan
    // with its tags.
    expect(completed(events, "agent_message").map((item) => item.text.trim())).toEqual([
      "Here:",
      "<proposed_plan>\n# Paint it\n- blue\n</proposed_plan>",
    ]);
    expect(completed(events, "todo_list")).toEqual([]);
  });

  test("a question is withdrawn when its turn is interrupted", async () => {
    const question = { id: "a", header: "A", question: "A?", options: [{ label: "Yes", description: "y" }] };
    const { prompt, client } = await startCodex([
      { call: "request_user_input", arguments: { questions: [question] } },
      "Next",
    ]);
    const events: CodexStreamEvent[] = [];
    const onEvent = (event: CodexStreamEvent) => {
      events.push(event);
      if (event.type === "user_input.requested") client.interruptTurn();
    };
    await prompt("Ask", onEvent, { collaborationMode: "plan" });
    const requestId = events.find((event) => event.type === "user_input.requested")?.request_id ?? "";
    // The question is withdrawn before the turn ends. An interrupted turn resolves with its own
    // status instead of rejecting, or the `prompt` above would have thrown.
    expect(events.slice(-2)).toEqual([
      { type: "user_input.withdrawn", request_id: requestId },
      { type: "turn.completed", status: "interrupted", usage: null },
    ]);
    // An answer that comes too late is refused, and the client can still run another turn.
    await expect(client.submitUserInputAnswers(requestId, {})).rejects.toThrow("Pending user-input request not found.");
    await prompt("Go on");
  });

  test("input can be added to the turn that runs", async () => {
    // Keeps the model's first answer open after "First", so the turn is certain to be running when
    // input is added. It is released only once steering has succeeded; released earlier, the turn
    // could end first.
    const held = Promise.withResolvers<void>();
    const { prompt, client, model } = await startCodex([["First", { wait: held.promise }], "Second"]);
    await expect(client.steerTurn([{ type: "text", text: "x" }])).rejects.toThrow("Cannot steer: no active turn.");
    await prompt("Go", async (event) => {
      if (event.type !== "item.completed" || event.item.type !== "agent_message" || event.item.text !== "First") return;
      await expect(prompt("Another")).rejects.toThrow("another turn is still in progress");
      await client.steerTurn([{ type: "text", text: "And this" }]);
      held.resolve();
    });
    // The added text reaches the model as the next request of the same turn, while the refused
    // "Another" never gets there.
    expect(model.requests.map((request) => request.prompt)).toEqual(["Go", "And this"]);
  });

  test("interrupting a turn and closing the client both end the command that runs", async () => {
    // Odd durations tell these sleeps apart from others on the machine, because `ps` lists the
    // processes of the whole system.
    const run = (seconds: string) => ({
      call: "exec_command",
      arguments: { cmd: `sleep ${seconds}; echo late`, yield_time_ms: 30_000 },
    });
    const { prompt, client } = await startCodex([run("61.234"), run("62.345")]);
    const running = (seconds: string) => {
      const processes = execFileSync("ps", ["-eo", "args"], { encoding: "utf8" }).split("\n");
      // Compares whole lines: the shell around the command also has `sleep 61.234` in its
      // arguments, but followed by `; echo late`.
      return processes.includes(`sleep ${seconds}`);
    };
    // The item may be reported before the process exists, so this polls until `ps` shows it.
    // Stopping sooner would not prove that a running command is ended.
    const whenRunning = (seconds: string, then: () => void) => (event: CodexStreamEvent) => {
      if (event.type !== "item.started" || event.item.type !== "command_execution") return;
      const timer = setInterval(() => {
        if (!running(seconds)) return;
        clearInterval(timer);
        then();
      }, 50);
    };
    await prompt(
      "Go",
      whenRunning("61.234", () => void client.interruptTurn()),
    );
    // The process may outlive the end of the turn by a moment, hence the polling.
    await expect.poll(() => running("61.234")).toBe(false);
    // Closing the client rejects the turn under way, unlike an interruption, which lets it
    // resolve.
    await expect(
      prompt(
        "Go",
        whenRunning("62.345", () => client.close()),
      ),
    ).rejects.toThrow("was closed");
    await client.exited;
    await expect.poll(() => running("62.345")).toBe(false);
  });

  test("a conversation that outgrew the model is compacted; turns and compactions wait for each other", async () => {
    const held = Promise.withResolvers<void>();
    // In order of the requests: the first prompt, the failure, the compaction, the retry, the slow
    // turn and the second compaction.
    const { prompt, client, threadId, model } = await startCodex([
      "First",
      { fail: "Too long", code: "context_length_exceeded" },
      [{ wait: held.promise }, "A summary"],
      "Retried",
      ["Slow", { wait: new Promise((resolve) => setTimeout(resolve, 200)) }, "and steady"],
      "Another summary",
    ]);
    await prompt("Remember 4711");
    await expect(prompt("Again")).rejects.toThrow("context window");
    // Resolves while the compaction still runs. `finished` comes wrapped in an object because
    // `await` would otherwise wait for it too, and here the model's summary is held back until
    // further down.
    const { finished } = await client.compactThread(threadId);
    const order: string[] = [];
    const compacted = finished.then((end) => order.push(`compacted ${JSON.stringify(end)}`));
    const retried = prompt("Again").then(() => order.push("retried"));
    // The prompt is sent while the summary is still held; the delay gives it time to overtake the
    // compaction if nothing made it wait.
    setTimeout(held.resolve, 100);
    await Promise.all([compacted, retried]);
    expect(order).toEqual(["compacted {}", "retried"]);
    // Request 3 is the retried prompt, which now carries the summary.
    expect(JSON.stringify(model.requests[3]?.body.input)).toContain("A summary");

    const events: CodexStreamEvent[] = [];
    // Now the other way round: a compaction is asked for after a turn was started. The turn must
    // still complete with both of its messages, "Slow" and "and steady".
    const slow = prompt("Slowly", (event) => events.push(event));
    const second = await client.compactThread(threadId);
    await slow;
    expect(events.at(-1)).toMatchObject({ type: "turn.completed", status: "completed" });
    expect(completed(events, "agent_message")).toHaveLength(2);
    expect(await second.finished).toEqual({});
  });

  test("a review reports like a turn", async () => {
    const { client, threadId } = await startCodex(["Looks fine to me."]);
    const events: CodexStreamEvent[] = [];
    const target = { type: "custom", instructions: "Look at it" } as const;
    // The checks below rely on `startReview` resolving only after the review's events have come
    // in.
    const { reviewThreadId } = await client.startReview(threadId, target, undefined, (event) => events.push(event));
    expect(reviewThreadId).toBe(threadId);
    expect(completed(events, "agent_message").at(-1)?.text).toContain("Looks fine to me.");
    expect(completed(events, "enteredReviewMode")).toHaveLength(1);
  });

  test("a thread is resumed by another process, and forked without its last turn", async () => {
    const { client, connect, threadId, options, prompt, model } = await startCodex(["One", "Two", "Three", "Four"]);
    await prompt("First prompt");
    await prompt("Second prompt");
    client.close();
    // The first process has to be gone, so that what the second one knows of the thread comes from
    // the home they share.
    await client.exited;
    const next = await connect();
    const forked = await next.forkThread(threadId, options);
    await next.rollbackThread(forked, 0.5);
    await next.runTurn(forked, [{ type: "text", text: "On the fork" }], options, () => {});
    expect(await next.startOrResumeThread(threadId, options)).toBe(threadId);
    await next.runTurn(threadId, [{ type: "text", text: "Resumed" }], options, () => {});
    // Which of the two early prompts the model was shown in a given request. Requests 0 and 1 are
    // those prompts themselves, 2 comes from the fork and 3 from the resumed thread.
    const remembers = (index: number) => {
      const input = JSON.stringify(model.requests[index]?.body.input);
      return ["First prompt", "Second prompt"].filter((text) => input.includes(text));
    };
    expect(remembers(2)).toEqual(["First prompt"]);
    // The original thread keeps both prompts, so the rollback touched the fork alone.
    expect(remembers(3)).toEqual(["First prompt", "Second prompt"]);
    // An unknown id is an error; no new thread is started in its place.
    await expect(next.startOrResumeThread("01a2cf1a-0000-7000-8000-000000000000", options)).rejects.toThrow(
      "no rollout found for thread id",
    );
  });

  test.each([
    ["disabled", undefined],
    ["cached", false],
    ["live", true],
  ] as const)("web search is %s when the options say so", async (webSearchMode, external) => {
    const { client, options, model } = await startCodex(["Hi"]);
    const searching = { ...options, webSearchMode };
    const threadId = await client.startOrResumeThread(undefined, searching);
    await client.runTurn(threadId, [{ type: "text", text: "Go" }], searching, () => {});
    const tool = model.requests[0]?.body.tools.find((entry: { type: string }) => entry.type === "web_search");
    // For "disabled" the optional chaining yields undefined when the request offers no web_search
    // tool at all. "cached" offers the tool with external access off, "live" with it on.
    expect(tool?.external_web_access).toBe(external);
  });

  test("a failed turn rejects with the agent's message, and the next one runs", async () => {
    const { prompt } = await startCodex([{ fail: "Missing bearer", status: 401 }, "Fine"]);
    const events: CodexStreamEvent[] = [];
    // A failure is told twice, as the rejection of the turn and as a last `turn.failed` event.
    await expect(prompt("Go", (event) => events.push(event))).rejects.toThrow("401 Unauthorized: Missing bearer");
    expect(events.at(-1)).toMatchObject({ type: "turn.failed", error: { message: expect.stringContaining("401") } });
    await prompt("Go");
  });

  test("skills, models and the account are read without an account", async () => {
    const { client, folder } = await startCodex([]);
    const skill = join(folder, ".agents/skills/greeting/SKILL.md");
    mkdirSync(join(skill, ".."), { recursive: true });
    writeFileSync(skill, "---\nname: greeting\ndescription: Says hello\n---\nSay hello.\n");
    expect(JSON.stringify(await client.listSkills(folder))).toContain("Says hello");
    // Passes if the program accepts the call, as does the logout below; both also leave a message
    // for the protocol test.
    await client.setSkillEnabled(skill, false);
    expect(await client.listAvailableModels()).toContain("gpt-5.2-codex");
    // Authenticated without an account, because this setup requires no OpenAI sign-in.
    expect(await client.getAccountStatus()).toEqual({ authenticated: true, requiresOpenaiAuth: false });
    await client.logoutAccount();
  });
});

test.skipIf(process.platform === "win32")("everything we say keeps to the protocol of the program", () => {
  const schemas = join(records.path, "schemas");
  execFileSync(codex, ["app-server", "generate-json-schema", "--experimental", "--out", schemas], {
    env: { ...process.env, ...records.env },
  });
  // Generated schemas may hold keywords and formats that Ajv does not know; by default it would
  // refuse to compile them.
  const ajv = new Ajv({ strict: false, validateFormats: false });
  const compiled = new Map<string, ValidateFunction>();
  // Gives an empty list for a valid value, so results can be spread into `wrong`. Compiled checks
  // are kept by file name, since many messages share a schema.
  const complaints = (file: string, value: unknown) => {
    const check = compiled.get(file) ?? ajv.compile(strict(JSON.parse(readFileSync(join(schemas, file), "utf8"))));
    compiled.set(file, check);
    return check(value) ? [] : [`${file}: ${ajv.errorsText(check.errors)} in ${JSON.stringify(value)}`];
  };
  const lines = (file: string) =>
    readFileSync(join(records.path, file), "utf8")
      .split("\n")
      .filter(Boolean)
      .map((line) => JSON.parse(line));
  // Schemas for our replies to requests of the program. A reply names no method, so its schema is
  // found through the request it answers; a new kind of reply needs its entry here.
  const answers: Record<string, string> = {
    "item/commandExecution/requestApproval": "CommandExecutionRequestApprovalResponse.json",
    "item/fileChange/requestApproval": "FileChangeRequestApprovalResponse.json",
    "item/tool/requestUserInput": "ToolRequestUserInputResponse.json",
  };
  const said = new Set<string>();
  const wrong: string[] = [];
  for (const file of readdirSync(records.path).filter((name) => name.endsWith(".in"))) {
    // Only messages with a method count. The program's replies to our own requests also carry ids,
    // which could be mistaken for those of its questions.
    const asked = new Map(
      lines(file.replace(".in", ".out"))
        .filter((m) => m.method)
        .map((m) => [m.id, m.method]),
    );
    for (const message of lines(file)) {
      // If the program sends id 0 with `item/tool/requestUserInput`, our line with id 0 and no
      // method is checked as an answer to that. A method without an id is a notification, one with
      // an id a request.
      const method = message.method ?? asked.get(message.id);
      said.add(method);
      if (!message.method) wrong.push(...complaints(answers[method] ?? "", message.result));
      else if (message.id === undefined) wrong.push(...complaints("ClientNotification.json", message));
      else wrong.push(...complaints("ClientRequest.json", message));
    }
  }
  expect(wrong).toEqual([]);
  // Keeps the test from passing on recordings that lack an approval or a question; the tests above
  // have to provoke all three kinds.
  for (const method of Object.keys(answers)) expect(said).toContain(method);
});

/** The schema allows members that it does not name; a misspelt one would be ignored without a word. */
function strict(schema: unknown): object {
  // Works from the inside out on copies and closes objects that list `properties` but are silent
  // on others. With `{ properties: { cwd: {} } }` a member `cwdd` becomes an error, while a schema
  // that sets `additionalProperties` itself keeps its setting.
  const visit = (node: unknown): unknown => {
    if (Array.isArray(node)) return node.map(visit);
    if (typeof node !== "object" || node === null) return node;
    const copy = Object.fromEntries(Object.entries(node).map(([name, value]) => [name, visit(value)]));
    return "properties" in copy && !("additionalProperties" in copy) ? { ...copy, additionalProperties: false } : copy;
  };
  return visit(schema) as object;
}
