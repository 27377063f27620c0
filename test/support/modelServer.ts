import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";

/** One thing that the model does within an answer; an answer is one step or several in a row. */
export type ModelStep =
  /** A message. A list is streamed piece by piece, with `pace` milliseconds between two pieces. */
  | string
  | { say: string | string[]; pace?: number }
  | { think: string | string[] }
  /** A tool call, such as `{ call: "exec_command", arguments: { cmd: "ls" } }`. The agent runs it and asks again. */
  | { call: string; arguments: Record<string, unknown> }
  /** A file change in the agent's format, from "*** Begin Patch" over "*** Add File: name" to "*** End Patch". */
  | { patch: string }
  /** Holds the answer back until the promise settles. */
  | { wait: Promise<unknown> }
  /** With a `status` the request itself fails, else the answer breaks off with this error. */
  | { fail: string; status?: number; code?: string };

export type ModelReply = ModelStep | ModelStep[];

export interface ModelRequest {
  /** The provider thread that asks. */
  threadId: string;
  /** The text of the latest user message. */
  prompt: string;
  /** What the tools answered since then. */
  toolOutputs: string[];
  /** The names of the tools that the agent offers. */
  tools: string[];
  /** The request as it came: `instructions`, `input`, `text` and so on. */
  // biome-ignore lint/suspicious/noExplicitAny: tests look into it freely
  body: any;
}

/** A list answers one request after the other; a function looks at each request. */
export type ModelScript = ModelReply[] | ((request: ModelRequest) => ModelReply | Promise<ModelReply>);

export interface ModelServer {
  /** The base address for `config.toml`. */
  address: string;
  /** Every request so far, oldest first. */
  requests: ModelRequest[];
  /** Replaces the script, so that tests can share a server. */
  script(next: ModelScript): void;
  close(): Promise<void>;
}

/** A language model for the real codex program, on a free loopback port. */
export async function startModelServer(script: ModelScript = []): Promise<ModelServer> {
  const requests: ModelRequest[] = [];
  let answer = answering(script);
  const server = createServer(async (incoming, response) => {
    if (incoming.method !== "POST" || !incoming.url?.endsWith("/responses")) return void response.writeHead(404).end();
    try {
      const request = readRequest(JSON.parse(await readBody(incoming)));
      requests.push(request);
      const reply = await answer(request);
      await stream(response, Array.isArray(reply) ? reply : [reply]);
    } catch (error) {
      if (!response.headersSent) response.writeHead(500, { "content-type": "application/json" });
      response.end(JSON.stringify({ error: { message: String(error) } }));
    }
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return {
    address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    script: (next) => {
      answer = answering(next);
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

function answering(script: ModelScript) {
  if (typeof script === "function") return script;
  const left = [...script];
  return (request: ModelRequest): ModelReply =>
    left.shift() ?? { fail: `The test has no reply left for: ${request.prompt}`, status: 400 };
}

async function readBody(incoming: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = [];
  for await (const chunk of incoming) chunks.push(chunk);
  return Buffer.concat(chunks).toString();
}

function readRequest(body: ModelRequest["body"]): ModelRequest {
  const input: ModelRequest["body"][] = body.input ?? [];
  const textOf = (content: unknown) =>
    Array.isArray(content) ? content.map((part) => part.text ?? "").join("\n") : String(content ?? "");
  const last = input.findLastIndex((item) => item.type === "message" && item.role === "user");
  return {
    threadId: body.prompt_cache_key ?? "",
    prompt: textOf(input[last]?.content),
    toolOutputs: input
      .slice(last + 1)
      .filter((item) => String(item.type).endsWith("_call_output"))
      .map((item) => textOf(item.output)),
    tools: (body.tools ?? []).map((tool: { name?: string; type: string }) => tool.name ?? tool.type),
    body,
  };
}

let lastId = 0;

async function stream(response: ServerResponse, steps: ModelStep[]): Promise<void> {
  const gone = new Promise<void>((resolve) => response.on("close", resolve));
  const send = (event: { type: string; [member: string]: unknown }) => {
    if (!response.headersSent) response.writeHead(200, { "content-type": "text/event-stream" });
    response.write(`event: ${event.type}\ndata: ${JSON.stringify(event)}\n\n`);
  };
  const id = `response-${++lastId}`;
  const start = () => {
    if (!response.headersSent) send({ type: "response.created", response: { id } });
  };
  const done = (item: Record<string, unknown>) => send({ type: "response.output_item.done", item });

  for (const step of steps) {
    if (response.destroyed) return;
    const itemId = `item-${++lastId}`;
    if (typeof step === "string" || "say" in step) {
      const { say, pace = 0 } = typeof step === "string" ? { say: step } : step;
      const message = { type: "message", role: "assistant", id: itemId };
      start();
      send({ type: "response.output_item.added", item: { ...message, content: [] } });
      for (const delta of [say].flat()) {
        send({ type: "response.output_text.delta", item_id: itemId, delta });
        if (pace > 0) await Promise.race([sleep(pace), gone]);
        if (response.destroyed) return;
      }
      done({ ...message, content: [{ type: "output_text", text: [say].flat().join("") }] });
    } else if ("think" in step) {
      start();
      send({ type: "response.output_item.added", item: { type: "reasoning", id: itemId, summary: [] } });
      send({ type: "response.reasoning_summary_part.added", item_id: itemId, summary_index: 0 });
      for (const delta of [step.think].flat())
        send({ type: "response.reasoning_summary_text.delta", item_id: itemId, summary_index: 0, delta });
      const summary = [{ type: "summary_text", text: [step.think].flat().join("") }];
      done({ type: "reasoning", id: itemId, summary });
    } else if ("call" in step) {
      start();
      done({ type: "function_call", call_id: itemId, name: step.call, arguments: JSON.stringify(step.arguments) });
    } else if ("patch" in step) {
      start();
      done({ type: "custom_tool_call", call_id: itemId, name: "apply_patch", input: step.patch });
    } else if ("wait" in step) {
      await Promise.race([step.wait, gone]);
    } else {
      const error = { code: step.code ?? "invalid_request", message: step.fail };
      if (step.status && !response.headersSent) {
        response.writeHead(step.status, { "content-type": "application/json" }).end(JSON.stringify({ error }));
        return;
      }
      start();
      send({ type: "response.failed", response: { id, error } });
      response.end();
      return;
    }
  }
  start();
  const usage = { input_tokens: 100, output_tokens: 10, total_tokens: 110 };
  send({ type: "response.completed", response: { id, usage } });
  response.end();
}
