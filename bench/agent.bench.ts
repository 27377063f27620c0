/*
 * Compares the core with a bare reader of the same agent, each in a child process of its own,
 * while a local model server gives scripted replies. An order goes out only after the cost of the
 * one before has come back, and its prompt names the reply it wants. Delay, processor time and
 * memory per thread go to `report` in that order, and later steps count on the threads that
 * earlier ones opened. The children end before the server and the folders they use are taken away.
 */
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createCodexHome } from "../test/support/codexHome.ts";
import { type ModelReply, startModelServer } from "../test/support/modelServer.ts";
import type { Cost, Order } from "./agentProcess.ts";
import type { Report } from "./run.ts";

/**
 * Counts from the epoch, since the agent process subtracts times taken in this one;
 * `performance.now()` alone starts near zero in each process.
 */
const clock = () => performance.timeOrigin + performance.now();
/**
 * No values give NaN, which fails each comparison, so a run without delays is reported as not ok.
 */
const median = (values: number[]) => values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

/** Becomes the time when it is written to the agent. */
const stamp = { toJSON: () => `@${clock()}` } as unknown as string;

const replies: Record<string, () => ModelReply> = {
  short: () => "Fine",
  long: () => ({ say: Array.from({ length: 5000 }, (_, i) => `four more words ${i} `) }),
  stamped: () => ({ say: Array.from({ length: 300 }, () => stamp), pace: 4 }),
};

export default async function measure(report: Report): Promise<void> {
  const model = await startModelServer(({ prompt }) => replies[prompt]!());
  const home = createCodexHome(model.address);
  const folder = mkdtempSync(join(tmpdir(), "vantorel-bench-"));
  const start = (kind: "core" | "reader") => {
    const child = fork(join(import.meta.dirname, "agentProcess.ts"), [kind, folder, join(folder, "data")], {
      env: { ...process.env, ...home.env },
      execArgv: ["--expose-gc"],
      stdio: "inherit",
    });
    const send = async (order: Order): Promise<Cost> => {
      child.send(order);
      // Takes the next message whatever it answers, so a second order must wait for the first
      // one's cost.
      return (await once(child, "message"))[0];
    };
    const end = () => {
      child.disconnect();
      return once(child, "exit");
    };
    return { send, end };
  };
  const core = start("core");
  const reader = start("reader");
  try {
    // Not counted: it opens the three threads and connections that later orders reuse.
    for (const side of [core, reader]) await side.send({ prompt: "stamped", threads: 3 });
    const delay = median((await core.send({ prompt: "stamped", threads: 3 })).delays);
    const bare = median((await reader.send({ prompt: "stamped", threads: 3 })).delays);
    report({
      name: "from a piece of text leaving the model to its event, 3 threads streaming",
      value: delay,
      unit: "ms",
      comparedWith: "to a bare reader of codex",
      baseline: bare,
      limit: "2 ms more",
      ok: delay - bare < 2,
    });

    const costs = { core: [] as number[], reader: [] as number[] };
    for (let i = 0; i < 5; i++) {
      costs.core.push((await core.send({ prompt: "long", threads: 1 })).cpuMs);
      costs.reader.push((await reader.send({ prompt: "long", threads: 1 })).cpuMs);
    }
    const cost = median(costs.core);
    const parsing = median(costs.reader);
    report({
      name: "processor time of the core for an answer of 20,000 words in 5,000 pieces",
      value: cost,
      unit: "ms",
      comparedWith: "for parsing the same lines",
      baseline: parsing,
      limit: "2 times",
      ok: cost <= 2 * parsing,
    });

    // Three threads are live already, so the second order adds ten and what they share drops out:
    // 30 MB more gives 3 MB each.
    const before = await core.send({ prompt: "short", threads: 3 });
    const after = await core.send({ prompt: "short", threads: 13 });
    const memory = (after.memory - before.memory) / 10 / 2 ** 20;
    report({ name: "memory of the core for a live thread", value: memory, unit: "MB", limit: "5 MB", ok: memory < 5 });
  } finally {
    await Promise.all([core.end(), reader.end()]);
    await model.close();
    home.remove();
    rmSync(folder, { recursive: true, force: true });
  }
}
