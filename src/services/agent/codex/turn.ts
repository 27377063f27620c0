import { asList, asObject, asString } from "../../../shared/loose.ts";
import type { Params } from "./connection.ts";
import { readStreamItem } from "./items.ts";
import type { CodexStreamItem, CodexTurnCallback } from "./types.ts";

const unexplained = "Codex turn failed.";

/** A turn or review from the answer to its start until it ends. */
export class Turn {
  readonly threadId: string;
  readonly emit: CodexTurnCallback;
  readonly #ended = Promise.withResolvers<void>();
  readonly #drafts = new Map<string, string>();
  readonly #open = new Map<string, Params>();
  readonly #completed = new Set<string>();
  /** Plans whose answer is still being written: they stand behind it, though they are complete before it. */
  #heldPlans: CodexStreamItem[] = [];
  #id: string;
  #announced = false;

  constructor(threadId: string, id: string, onEvent: CodexTurnCallback) {
    this.threadId = threadId;
    this.#id = id;
    this.emit = onEvent;
  }

  get id(): string {
    return this.#id;
  }

  /** Rejects when the turn failed or the agent is gone. */
  get ended(): Promise<void> {
    return this.#ended.promise;
  }

  /** Commands and file changes under way, as reported: an approval request names nothing but their id. */
  openItem(id: unknown): Params | undefined {
    return this.#open.get(String(id));
  }

  fail(error: Error): void {
    this.#releasePlans();
    this.#ended.reject(error);
  }

  /** Reports what the notification says. When the turn ends with it, the answer reports and settles that end. */
  handle(method: string, params: Params): (() => void) | undefined {
    const turnId = turnIdOf(params);
    if (method === "turn/started" && turnId && !this.#announced) {
      this.#id = turnId;
      this.#announced = true;
    }
    // Late words of an earlier turn.
    if (turnId && turnId !== this.#id) return undefined;

    switch (method) {
      case "thread/started":
        this.emit({ type: "thread.started", thread_id: asString(asObject(params.thread)?.id) ?? this.threadId });
        return undefined;
      case "turn/started":
        this.emit({ type: "turn.started", turn_id: this.#id });
        return undefined;
      case "item/started":
        this.#startItem(asObject(params.item) ?? {});
        return undefined;
      case "item/completed":
        this.#completeItem(asObject(params.item) ?? {});
        return undefined;
      case "item/agentMessage/delta":
        this.#extend("agent_message", asString(params.itemId), params.delta);
        return undefined;
      case "item/plan/delta":
        this.#extend("plan", asString(params.itemId), params.delta);
        return undefined;
      case "item/reasoning/textDelta":
      case "item/reasoning/summaryTextDelta":
      case "item/reasoningSummary/textDelta":
      case "reasoning/textDelta":
      case "reasoningSummary/textDelta":
        this.#extend("reasoning", asString(params.itemId) ?? `reasoning-${Date.now()}`, params.delta);
        return undefined;
      case "item/reasoning/summaryPartAdded":
        this.#separateParts(asString(params.itemId));
        return undefined;
      case "item/reasoningSummary/partAdded":
      case "reasoningSummary/partAdded": {
        const id = asString(params.itemId) ?? `reasoning-summary-${Date.now()}`;
        this.#extend("reasoning", id, asObject(params.part)?.text);
        return undefined;
      }
      case "turn/plan/updated":
        this.emit({ type: "item.updated", item: readPlanUpdate(params) });
        return undefined;
      case "error": {
        const message = asString(asObject(params.error)?.message) ?? unexplained;
        if (params.willRetry !== true) return () => this.#failWith(message);
        this.emit({ type: "error", message });
        return undefined;
      }
      case "turn/completed": {
        const turn = asObject(params.turn);
        const status = asString(turn?.status) ?? "completed";
        if (status === "failed") return () => this.#failWith(asString(asObject(turn?.error)?.message) ?? unexplained);
        return () => {
          this.#releasePlans();
          this.emit({ type: "turn.completed", status, usage: null });
          this.#ended.resolve();
        };
      }
      default:
        return undefined;
    }
  }

  #failWith(message: string): void {
    this.#releasePlans();
    this.emit({ type: "turn.failed", error: { message } });
    this.#ended.reject(new Error(message));
  }

  #startItem(wire: Params): void {
    const item = readStreamItem(wire);
    if (!item || wire.type === "plan") return;
    if (item.type === "command_execution" || item.type === "file_change") this.#open.set(item.id, wire);
    this.emit({ type: "item.started", item });
  }

  #completeItem(wire: Params): void {
    const item = readStreamItem(wire);
    // A refused file change is reported as ended twice.
    if (!item || this.#completed.has(item.id)) return;
    this.#completed.add(item.id);
    this.#open.delete(item.id);
    this.#drafts.delete(item.id);
    if (wire.type !== "plan") this.emit({ type: "item.completed", item });
    else if (asString(wire.text)) this.#heldPlans.push(proposedPlan(item.id, String(wire.text)));
    if (this.#drafts.size === 0) this.#releasePlans();
  }

  #releasePlans(): void {
    const plans = this.#heldPlans;
    this.#heldPlans = [];
    for (const item of plans) this.emit({ type: "item.completed", item });
  }

  #extend(type: "agent_message" | "reasoning" | "plan", id: string | undefined, delta: unknown): void {
    const added = typeof delta === "string" ? delta : "";
    if (!id || (!added && type !== "reasoning")) return;
    const text = (this.#drafts.get(id) ?? "") + added;
    this.#drafts.set(id, text);
    this.emit({ type: "item.updated", item: type === "plan" ? proposedPlan(id, text) : { type, id, text } });
  }

  /** A summary comes in parts, of which only the beginnings are marked. */
  #separateParts(id: string | undefined): void {
    const text = id && this.#drafts.get(id);
    if (text) this.#drafts.set(id, `${text}\n`);
  }
}

/**
 * In plan mode the agent takes the plan out of its answer and reports it apart. We hand it on as the answer that it was,
 * between its tags, by which readers know a plan.
 */
function proposedPlan(planId: string, text: string): CodexStreamItem {
  return {
    type: "agent_message",
    id: `${planId}-message`,
    text: `<proposed_plan>\n${text.trim()}\n</proposed_plan>`,
  };
}

function readPlanUpdate(params: Params): CodexStreamItem {
  const steps = asList(params.plan)
    .map(asObject)
    .filter((step) => step !== undefined);
  return {
    type: "todo_list",
    id: `plan-${Date.now()}`,
    items: steps.map((step) => ({ text: asString(step.step) ?? "task", completed: step.status === "completed" })),
  };
}

/** Some notifications carry the whole turn, some only its id, minimal servers neither. */
export function turnIdOf(params: Params): string | undefined {
  return asString(params.turnId) ?? asString(asObject(params.turn)?.id);
}
