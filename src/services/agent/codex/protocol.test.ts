/*
 * Tests the client against a small script that plays the agent and answers each method with
 * prepared lines, so that odd orders, sudden exits and bad answers can be staged. connectTo writes
 * the script to a temporary folder, connects a client to it and returns the client with a reader
 * for what the script has heard. The tests then call the client and check events, results or
 * errors. The table at the end tests readStreamItem alone and needs no process.
 */
import { chmodSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, onTestFinished, test } from "vitest";
import { CodexAppServerClient } from "./client.ts";
import { readStreamItem } from "./items.ts";
import type { CodexRequestOptions, CodexStreamEvent } from "./types.ts";

type Message = Record<string, unknown>;

/**
 * Answers for connecting and for starting a turn; a test's own lines replace them method by
 * method. The failing preset list is harmless, as the client starts its turn without presets.
 */
const basics = {
  initialize: [{ id: "id", result: {} }],
  "collaborationMode/list": [{ id: "id", error: { message: "Not here" } }],
};

/**
 * An agent that says what the real one never would. `lines` holds what it writes in answer to a method: messages, "id"
 * in them being the request's, or "exit".
 */
async function connectTo(lines: Record<string, (Message | "exit")[]>) {
  const folder = mkdtempSync(join(tmpdir(), "vantorel-agent-"));
  const heard = join(folder, "heard");
  const program = join(folder, "agent.mjs");
  // Written with writeSync because process.exit could drop output still queued in a stream; the
  // loop goes on after a partial write and tries again when the pipe is full. A line is noted in
  // heard before it is answered. Only a top-level id of "id" is replaced by the request's own.
  const script = `#!${process.execPath}
import { appendFileSync, writeSync } from "node:fs";
import { createInterface } from "node:readline";
const lines = ${JSON.stringify({ ...basics, ...lines })};
const write = (text) => { for (let rest = Buffer.from(text); rest.length; ) try { rest = rest.subarray(writeSync(1, rest)); } catch {} };
createInterface({ input: process.stdin }).on("line", (line) => {
  appendFileSync(${JSON.stringify(heard)}, line + "\\n");
  const { id, method } = JSON.parse(line);
  for (const message of lines[method] ?? []) {
    if (message === "exit") process.exit(3);
    write(JSON.stringify(message.id === "id" ? { ...message, id } : message) + "\\n");
  }
});
`;
  writeFileSync(program, script);
  chmodSync(program, 0o755);
  const client = new CodexAppServerClient({ executablePath: program, threadId: "thread" });
  // Registered before connecting, so that a failed connect is cleaned up as well. The folder goes
  // last, once the process that writes to it has ended.
  onTestFinished(async () => {
    client.close();
    await client.exited;
    rmSync(folder, { recursive: true });
  });
  // Two calls at once have to share one handshake; a second one would shift the ids and the
  // message count checked below.
  await Promise.all([client.connect(), client.connect()]);
  const messages = () =>
    readFileSync(heard, "utf8")
      .trim()
      .split("\n")
      .map((line) => JSON.parse(line));
  return { client, messages };
}

const options: CodexRequestOptions = {
  model: "gpt-5.4",
  collaborationMode: "coding",
  sandboxMode: "read-only",
  modelReasoningEffort: "low",
  webSearchMode: "disabled",
  networkAccessEnabled: false,
  approvalPolicy: "never",
  workingDirectory: "/",
};
const turnStarted = { id: "id", result: { turn: { id: "turn" } } };
const turnEnded = { method: "turn/completed", params: { turn: { id: "turn" } } };

// The agent here is a script started by its first line, which Windows can't do.
describe.skipIf(process.platform === "win32")("with an agent that misbehaves", () => {
  test("the last words of an agent that ends are heard; then every request fails with the reason", async () => {
    // Far more than one read of the pipe yields, so the line has to be put together from many
    // chunks.
    const text = "x".repeat(3_000_000);
    const item = { id: "1", type: "agentMessage", text };
    const { client } = await connectTo({
      "turn/start": [turnStarted, { method: "item/completed", params: { item } }, turnEnded, "exit"],
    });
    const events: CodexStreamEvent[] = [];
    await client.runTurn("t", [], options, (event) => events.push(event));
    expect(events).toEqual([
      { type: "item.completed", item: { id: "1", type: "agent_message", text } },
      { type: "turn.completed", status: "completed", usage: null },
    ]);
    // The process can be gone while its output is still being read, hence the poll for ended.
    await client.exited;
    await expect.poll(() => client.ended).toBe(true);
    await expect(client.logoutAccount()).rejects.toThrow("Codex app server exited (code 3).");
  });

  test("a turn fails with its agent", async () => {
    const { client } = await connectTo({ "turn/start": [turnStarted, "exit"] });
    // The start was answered, so no request is waiting any more; the error has to come through the
    // turn itself.
    await expect(client.runTurn("t", [], options, () => {})).rejects.toThrow("Codex app server exited (code 3).");
  });

  test("a program that is not there", async () => {
    // Spawning fails without a process id. exited has to settle even so, or whoever awaits it
    // would hang.
    const client = new CodexAppServerClient({ executablePath: "/no/such/codex", threadId: "thread" });
    await expect(client.connect()).rejects.toThrow(/^Failed to start Codex app server: .*ENOENT/);
    await client.exited;
  });

  test("events that overtake the answer to the start of their turn are not lost", async () => {
    // Both events lie in #early until turnStarted names the turn; then they are replayed in order,
    // and the second ends it.
    const { client } = await connectTo({
      "turn/start": [{ method: "turn/started", params: { turn: { id: "turn" } } }, turnEnded, turnStarted],
    });
    const events: CodexStreamEvent[] = [];
    await client.runTurn("t", [], options, (event) => events.push(event));
    expect(events.map((event) => event.type)).toEqual(["turn.started", "turn.completed"]);
  });

  test("late words about an earlier turn neither reach nor end the next one", async () => {
    // The foreign messages differ in what gives them away: a turnId, the id inside turn, or
    // another threadId. The error with willRetry is passed on as an event but doesn't end the
    // turn.
    const foreign = { turnId: "earlier", itemId: "1", delta: "old" };
    const { client } = await connectTo({
      "turn/start": [
        turnStarted,
        { method: "item/agentMessage/delta", params: foreign },
        { method: "turn/completed", params: { turn: { id: "earlier", status: "failed" } } },
        { method: "turn/completed", params: { threadId: "another", turn: { status: "failed" } } },
        { method: "error", params: { error: { message: "Hiccup" }, willRetry: true } },
        turnEnded,
      ],
    });
    const events: CodexStreamEvent[] = [];
    await client.runTurn("t", [], options, (event) => events.push(event));
    expect(events.map((event) => event.type)).toEqual(["error", "turn.completed"]);
  });

  test("a compaction that is never announced does not hold the next turn up for long", async () => {
    const { client } = await connectTo({
      "thread/compact/start": [{ id: "id", result: {} }],
      "turn/start": [turnStarted, turnEnded],
    });
    // The request is answered but no turn is named, so the compaction ends by itself after two
    // seconds with an empty result. runTurn waits for that before it starts.
    const { finished } = await client.compactThread("t");
    await client.runTurn("t", [], options, () => {});
    expect(await finished).toEqual({});
  });

  test("what the agent asks gets an answer, also when nobody is there to give one", async () => {
    // The first question has options but no text and gets its first label, the bare "?" is left
    // out, and the third has no options and gets "Continue". The numbering counts only what is
    // kept, so "Sure?" is question_2.
    const questions = [{ options: [{ label: "Yes" }, { label: "No" }] }, "?", { question: "Sure?" }];
    const { client, messages } = await connectTo({
      "account/logout": [
        { id: "a", method: "item/tool/requestUserInput", params: { questions } },
        { id: 0, method: "item/tool/call", params: {} },
        { id: "b", method: "foo/bar" },
        { id: "c", method: "item/commandExecution/requestApproval", params: { command: "ls" } },
        { id: "id", result: {} },
      ],
    });
    await client.logoutAccount();
    // Two messages for the handshake, the logout and four answers make seven; the answers may be
    // noted only after logoutAccount has resolved.
    await expect.poll(() => messages().length).toBe(7);
    const toolText = "Dynamic tool calls are not supported in this desktop session.";
    expect(messages().slice(2)).toEqual([
      { id: 2, method: "account/logout" },
      { id: "a", result: { answers: { question_1: { answers: ["Yes"] }, question_2: { answers: ["Continue"] } } } },
      { id: 0, result: { success: false, contentItems: [{ type: "inputText", text: toolText }] } },
      { id: "b", error: { code: -32601, message: "Unsupported server request method: foo/bar" } },
      { id: "c", result: { decision: "decline" } },
    ]);
  });

  test("a sign-in is awaited by its id, one at a time", async () => {
    const completed = (params: Message) => ({ method: "account/login/completed", params });
    // The read and the logout merely carry a login notice ahead of their answers, which fixes when
    // each arrives.
    const { client } = await connectTo({
      "account/login/start": [{ id: "id", result: { authUrl: "https://example.com", loginId: "mine" } }],
      "account/read": [completed({ loginId: "other", success: true }), { id: "id", result: {} }],
      "account/logout": [completed({ loginId: "mine", success: false, error: " Denied " }), { id: "id", result: {} }],
    });
    expect(await client.startChatGptLogin()).toEqual({ authUrl: "https://example.com", loginId: "mine" });
    await expect(client.waitForLoginCompletion("mine", 10)).rejects.toThrow("Timed out waiting for Codex account");
    const waiting = client.waitForLoginCompletion("mine");
    await expect(client.waitForLoginCompletion()).rejects.toThrow("Account login is already in progress.");
    // Brings the notice for "other", which must leave the wait pending; the logout then brings the
    // one for "mine".
    await client.getAccountStatus();
    await client.logoutAccount();
    expect(await waiting).toEqual({ success: false, error: "Denied" });
  });

  // An empty message counts as missing, and without a numeric code the text says unknown.
  test.each([
    [{ message: " Gone " }, "Gone"],
    [{ code: 7, message: "" }, "JSON-RPC request failed (7)"],
    [{}, "JSON-RPC request failed (unknown)"],
  ])("an error answer %j reads %s", async (error, text) => {
    const { client } = await connectTo({ "account/read": [{ id: "id", error }] });
    await expect(client.getAccountStatus()).rejects.toThrow(text);
  });
});

// A row holds the item as sent and as expected. The spaces around "ls" are trimmed, the 3 among
// the changes is dropped while the empty object gets defaults, and an unknown type keeps only type
// and id.
test.each<[Message, Message | undefined]>([
  [{ type: "commandExecution", id: "1", command: " ls ", status: "inProgress" }, { type: "command_execution", id: "1", command: "ls", aggregated_output: "", status: "in_progress" }], // biome-ignore format: a table
  [{ type: "reasoning", id: "1", summary: ["s1", " "], content: ["c1", 2] }, { type: "reasoning", id: "1", text: "s1\nc1" }], // biome-ignore format: a table
  [{ type: "fileChange", id: "1", changes: [{ path: "a", kind: { type: "Add" } }, {}, 3, { path: "b", kind: "delete" }] }, { type: "file_change", id: "1", status: "completed", changes: [{ path: "a", kind: "add" }, { path: "unknown", kind: "update" }, { path: "b", kind: "delete" }] }], // biome-ignore format: a table
  [{ type: "plan", id: "1", text: "a\n\n b " }, { type: "todo_list", id: "1", items: [{ text: "a", completed: false }, { text: "b", completed: false }] }], // biome-ignore format: a table
  [
    { type: "contextCompaction", id: "1", more: 1 },
    { type: "contextCompaction", id: "1" },
  ],
  [{ id: "1" }, undefined],
])("the item %j is read as %j", (wire, item) => {
  expect(readStreamItem(wire)).toEqual(item);
});
