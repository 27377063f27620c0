import type { IncomingMessage } from "node:http";
import { finished } from "node:stream/promises";
import { isHarnessId } from "../../shared/harness/lookups.ts";
import { asList, asObject, asRecord, asString } from "../../shared/loose.ts";
import type {
  ComposerOptions,
  HarnessId,
  MessageAttachment,
  SkillReference,
  ThreadStatus,
} from "../../shared/records/index.ts";

const BODY_LIMIT_BYTES = 1024 * 1024;
/** A few photos. */
const DISCARD_LIMIT_BYTES = 64 * 1024 * 1024;

/** The JSON object in a request's body; an empty body is an empty object. */
export async function readJsonBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const chunks: Buffer[] = [];
  let size = 0;
  // The connection outlives a refused body: it has to carry the answer.
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    size += chunk.length;
    if (size > BODY_LIMIT_BYTES) throw new Error("Request body is too large.");
    chunks.push(chunk);
  }
  const text = Buffer.concat(chunks).toString().trim();
  if (!text) return {};
  let value: unknown;
  try {
    value = JSON.parse(text);
  } catch {
    throw new Error("Request body must be valid JSON.");
  }
  const body = asObject(value);
  if (!body) throw new Error("JSON body must be an object.");
  return body;
}

/** Reads past what is left of a body. Whoever sends far too much is cut off. */
export async function discardBody(request: IncomingMessage): Promise<void> {
  let left = DISCARD_LIMIT_BYTES;
  request.on("data", (chunk: Buffer) => {
    left -= chunk.length;
    if (left < 0) request.destroy();
  });
  request.resume();
  await finished(request).catch(() => {});
}

export const isSwitchedOn = (value: string | null): boolean => value === "1" || value === "true";

export function asQueryNumber(value: string | null): number | undefined {
  const number = value ? Number(value) : Number.NaN;
  return Number.isFinite(number) ? number : undefined;
}

export function asHarnessId(value: unknown): HarnessId | undefined {
  const text = asString(value);
  return isHarnessId(text) ? text : undefined;
}

const threadStatuses: readonly ThreadStatus[] = ["created", "running", "stopped", "exited", "error"];

export function asThreadStatus(value: unknown): ThreadStatus | undefined {
  const text = asString(value);
  return threadStatuses.find((status) => status === text);
}

/** Options and attachments are handed on as they came: the agent's side checks each member. */
export interface Prompt {
  input: string;
  options?: ComposerOptions;
  attachments?: MessageAttachment[];
  skills?: SkillReference[];
}

/** Undefined when there is nothing to send. */
export function asPrompt(body: Record<string, unknown>): Prompt | undefined {
  const input = typeof body.input === "string" ? body.input : "";
  const attachments = asList(body.attachments).filter(asRecord) as MessageAttachment[];
  if (!input.trim() && attachments.length === 0) return undefined;
  const skills = asList(body.skills).flatMap((entry): SkillReference[] => {
    const { name, path } = asObject(entry) ?? {};
    const skill = { name: asString(name), path: asString(path) };
    return skill.name && skill.path ? [skill as SkillReference] : [];
  });
  return {
    input,
    options: asObject(body.options),
    attachments: attachments.length > 0 ? attachments : undefined,
    skills: skills.length > 0 ? skills : undefined,
  };
}
