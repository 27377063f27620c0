/*
 * Collects a conversation's plans from two sources: the to-do lists in its activity and the plan
 * blocks in the assistant's answers. Both are brought into one shape with a short summary and
 * sorted together. Answers are split into segments through a cache that other callers of
 * `segmentsOf` share.
 */
import type { MessageEvent } from "../../shared/records/index.ts";
import { SUBTHREAD_FEEDBACK_TAG } from "../../shared/subthreads.ts";
import { type ActivityEntry, formatTodoLines } from "../../shared/timeline/entries.ts";
import {
  type AssistantContentSegment,
  splitAssistantContent,
  summarizePlanText,
} from "../../shared/timeline/segments.ts";
import type { Plan } from "../app.ts";
import type { Conversation } from "../state/stores.ts";

/**
 * Keyed by the message object, so a changed message must be a new object; one altered in place
 * would keep its old segments.
 */
const known = new WeakMap<MessageEvent, AssistantContentSegment[]>();

/** What an agent tells its sub-threads is for them alone; the conversation says that it was sent. */
const feedback = new RegExp(`<${SUBTHREAD_FEEDBACK_TAG}>[^]*?</${SUBTHREAD_FEEDBACK_TAG}>`, "gi");

/** The parts of an answer, worked out once. */
export function segmentsOf(message: MessageEvent): AssistantContentSegment[] {
  let segments = known.get(message);
  if (!segments) {
    segments = splitAssistantContent(message.content.replace(feedback, ""), message.id);
    known.set(message, segments);
  }
  // Callers get the cached array itself and must not change it.
  return segments;
}

/**
 * The to-do card builds its id here too, so that it matches the one in `listPlans`.
 */
export const todoPlanId = (entry: ActivityEntry): string => `todo:${entry.id}`;

function toPlan(plan: Omit<Plan, "summary">): Plan {
  return { ...plan, summary: summarizePlanText(plan.markdown).replaceAll("`", "") };
}

/** Every plan of a conversation, newest first. */
export function listPlans({ threadId, messages, activity }: Conversation): Plan[] {
  if (!threadId) return [];
  const todos = activity
    .filter((entry) => entry.category === "plan")
    .map((entry) =>
      toPlan({ id: todoPlanId(entry), threadId, source: "todo", ts: entry.ts, markdown: formatTodoLines(entry.todos) }),
    );
  const proposed = messages
    .filter((message) => message.role === "assistant")
    .flatMap((message) =>
      segmentsOf(message).flatMap((segment) =>
        segment.kind === "plan"
          ? toPlan({ id: segment.planId, threadId, source: "proposed", ts: message.ts, markdown: segment.content })
          : [],
      ),
    );
  // The sort is stable: at equal times to-do lists stay ahead of proposed plans.
  return [...todos, ...proposed].sort((a, b) => Date.parse(b.ts) - Date.parse(a.ts));
}
