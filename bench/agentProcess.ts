// A process of its own for `agent.bench.ts`: the core with its sessions, or a bare reader of the same agent that only
// parses each line. Either sends prompts when told so and says what they cost.
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";
import { PermissionEngine } from "../src/services/agent/permissionEngine.ts";
import { SessionManager } from "../src/services/agent/sessionManager.ts";
import { openRepository } from "../src/services/store/repository.ts";
import { resolveCodexBinaryPath } from "../src/utils/programs.ts";

export interface Order {
  prompt: string;
  /** How many conversations get the prompt at once. */
  threads: number;
}

export interface Cost {
  /** Processor time of this process. */
  cpuMs: number;
  /** Per piece of text, the time since the model wrote it. Only for texts that end with their time. */
  delays: number[];
  memory: number;
}

const clock = () => performance.timeOrigin + performance.now();
const folder = process.argv[3]!;
const delays: number[] = [];

/** Looks at a text only when it is made of times, since looking costs more than handing it on. */
let stamped = false;
function note(text: string): void {
  if (stamped) delays.push(clock() - Number(text.slice(text.lastIndexOf("@") + 1)));
}

function startCore(): (order: Order) => Promise<void> {
  const repository = openRepository(process.argv[4]!, { read: () => "", write() {} });
  const project = repository.createProject({ name: "Project", path: folder });
  const working = new Map<string, () => void>();
  const manager = new SessionManager({
    repository,
    permissionEngine: new PermissionEngine(repository, "prompt_on_risk"),
    emit({ threadId, data }) {
      if (data?.category === "assistant_draft") note(data.text!);
      if (data?.runState === "idle") working.get(threadId)?.();
    },
  });
  process.once("disconnect", () => manager.shutdown().then(() => process.exit()));
  const threads: string[] = [];
  return async ({ prompt, threads: count }) => {
    while (threads.length < count) threads.push(repository.createThread({ projectId: project.id, title: "t" }).id);
    await Promise.all(
      threads.slice(0, count).map(async (threadId) => {
        const { promise, resolve } = Promise.withResolvers<void>();
        working.set(threadId, resolve);
        await manager.sendInput(threadId, prompt, { collaborationMode: "coding" });
        await promise;
      }),
    );
  };
}

function startReader(): (order: Order) => Promise<void> {
  // biome-ignore lint/suspicious/noExplicitAny: whatever the agent writes
  type Message = any;
  const connect = async () => {
    const child = spawn(resolveCodexBinaryPath()!, ["app-server", "--listen", "stdio://"], {
      stdio: ["pipe", "pipe", "ignore"],
    });
    process.once("disconnect", () => child.kill());
    let hear: (message: Message) => void = () => {};
    createInterface({ input: child.stdout }).on("line", (line) => hear(JSON.parse(line)));
    let id = 0;
    const request = (method: string, params: object, isEnd = (message: Message) => message.id === id) =>
      new Promise<Message>((resolve) => {
        hear = (message) => {
          if (message.method === "item/agentMessage/delta") note(message.params.delta);
          if (isEnd(message)) resolve(message);
        };
        child.stdin.write(`${JSON.stringify({ id: ++id, method, params })}\n`);
      });
    await request("initialize", {
      clientInfo: { name: "bench", version: "1" },
      capabilities: { experimentalApi: true },
    });
    child.stdin.write('{"method":"initialized"}\n');
    const started = await request("thread/start", { cwd: folder, sandbox: "read-only", approvalPolicy: "never" });
    const threadId = started.result.thread.id;
    return (prompt: string) =>
      request(
        "turn/start",
        { threadId, input: [{ type: "text", text: prompt }] },
        (message) => message.method === "turn/completed",
      );
  };
  const conversations: ((prompt: string) => Promise<unknown>)[] = [];
  return async ({ prompt, threads }) => {
    while (conversations.length < threads) conversations.push(await connect());
    await Promise.all(conversations.slice(0, threads).map((ask) => ask(prompt)));
  };
}

const work = process.argv[2] === "core" ? startCore() : startReader();
process.on("message", async (order: Order) => {
  delays.length = 0;
  stamped = order.prompt === "stamped";
  const before = process.cpuUsage();
  await work(order);
  const { user, system } = process.cpuUsage(before);
  globalThis.gc?.();
  const { heapUsed, external } = process.memoryUsage();
  const cost: Cost = { cpuMs: (user + system) / 1000, delays, memory: heapUsed + external };
  process.send!(cost);
});
