export const errorMessage = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** The text of a failure as users see it: the message, and what the system knows about the place. */
export function describeRuntimeError(error: unknown): string {
  if (!(error instanceof Error)) return errorMessage(error);
  const details = error as Error & Record<string, unknown>;
  const places = ["code", "path", "syscall", "cwd"]
    .filter((name) => details[name] !== undefined && details[name] !== null && details[name] !== "")
    .map((name) => `${name}=${details[name]}`);
  return places.length > 0 ? `${error.message} (${places.join(", ")})` : error.message;
}

/** Whether the conversation has outgrown the model, so that compacting it helps. */
export function isContextOverflowError(error: unknown): boolean {
  const message = errorMessage(error).toLowerCase();
  return ["context window", "context length", "too long"].some((mark) => message.includes(mark));
}

/** Whether the agent has no record of the conversation any more, so that only a fresh one helps. */
export function isLostHistoryError(error: unknown): boolean {
  const message = errorMessage(error).toLowerCase();
  return ["no rollout found for thread id", "failed to load rollout", "session file"].some((mark) =>
    message.includes(mark),
  );
}
