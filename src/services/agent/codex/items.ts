/*
 * Translates the pieces of work that the agent reports into CodexStreamItem values, renaming types
 * and fields and filling in a default where a value is missing or has the wrong type.
 * readStreamItem switches on the wire type, and small readers below it cope with malformed lists,
 * texts and statuses. changedFiles reads the same change list as the file change item but gives
 * only paths.
 */
import { asList, asObject, asString } from "../../../shared/loose.ts";
import type { Params } from "./connection.ts";
import type { CodexStreamItem } from "./types.ts";

/** A piece of work as the agent reports it, in our words; nothing when it has no type. */
export function readStreamItem(item: Params): CodexStreamItem | undefined {
  const type = asString(item.type);
  if (!type) return undefined;
  const id = asString(item.id) ?? `item-${Date.now()}`;
  switch (type) {
    case "agentMessage":
      return { type: "agent_message", id, text: asString(item.text) ?? "" };
    case "reasoning":
      return { type: "reasoning", id, text: joinTexts([...asList(item.summary), ...asList(item.content)]) };
    case "commandExecution":
      // exit_code is tested by type, not truth, so that 0 is passed on.
      return {
        type: "command_execution",
        id,
        command: asString(item.command) ?? "",
        aggregated_output: asString(item.aggregatedOutput) ?? "",
        ...(typeof item.exitCode === "number" && { exit_code: item.exitCode }),
        status: readStatus(item.status) ?? "in_progress",
      };
    case "fileChange":
      // kind comes as an object with a type or as a plain string: { type: "Add" } gives "add",
      // "delete" stays, and a missing one gives "update".
      return {
        type: "file_change",
        id,
        status: readStatus(item.status) ?? "completed",
        changes: changesOf(item).map((change) => ({
          path: asString(change.path) ?? "unknown",
          kind: (asString(asObject(change.kind)?.type) ?? asString(change.kind) ?? "update").toLowerCase(),
        })),
      };
    case "mcpToolCall":
      return {
        type: "mcp_tool_call",
        id,
        server: asString(item.server) ?? "",
        tool: asString(item.tool) ?? "",
        arguments: item.arguments,
        result: item.result,
        error: item.error,
        status: readStatus(item.status) ?? "in_progress",
      };
    case "webSearch":
      return { type: "web_search", id, query: asString(item.query) ?? "web search" };
    case "imageView":
      return { type: "image_view", id, path: asString(item.path) ?? "" };
    case "plan":
      return {
        type: "todo_list",
        id,
        items: (asString(item.text) ?? "")
          .split(/\r\n|\n|\r/)
          .map((line) => line.trim())
          .filter(Boolean)
          .map((text) => ({ text, completed: false })),
      };
    default:
      // A type not listed above passes with its id alone; its other fields are dropped.
      return { type, id } as CodexStreamItem;
  }
}

/** Every file that a file change touches, where it was and where it goes. */
export function changedFiles(item: Params): string[] {
  return changesOf(item)
    .flatMap((change) => [asString(change.path), asString(asObject(change.kind)?.move_path)])
    .filter((path) => path !== undefined);
}

function changesOf(item: Params): Params[] {
  return asList(item.changes)
    .map(asObject)
    .filter((change) => change !== undefined);
}

/**
 * Blanks and values that are no strings drop out: "s1", " ", "c1" and 2 become two lines, s1 and
 * c1.
 */
function joinTexts(texts: unknown[]): string {
  return texts.map(asString).filter(Boolean).join("\n");
}

/** "inProgress" and "in-progress" become "in_progress". */
function readStatus(status: unknown): string | undefined {
  // Lower case comes last, since the split needs the capitals. A status that is no string stays
  // undefined, and each caller picks its own default.
  return asString(status)
    ?.replace(/([a-z0-9])([A-Z])/g, "$1_$2")
    .replaceAll("-", "_")
    .toLowerCase();
}
