/*
 * Checks how raw items of the agent's stream become the lines, categories and details that a
 * conversation shows, and how tool calls are sorted and searched for questions. The mapping keeps
 * no state of its own: what was last shown as a draft lives in a map that the caller passes in.
 * Most cases use a fresh map and a completed event, while the draft test shares one map over
 * several calls to see repeats dropped.
 */
import { expect, test } from "vitest";
import type { CodexStreamItem } from "./codex/types.ts";
import { mapStreamEvent } from "./streamMapping.ts";
import { classifyToolIntent, isUserInputRequestTool, readToolQuestions } from "./toolCalls.ts";

const map = (item: CodexStreamItem, type: "item.started" | "item.updated" | "item.completed" = "item.completed") =>
  mapStreamEvent({ type, item }, new Map());
const command = (command: string, status = "completed", aggregated_output = "") =>
  ({ type: "command_execution", id: "1", command, status, aggregated_output }) as const;
/**
 * A count of 0 gives a change without files, which is worded differently from one that lists some.
 */
const change = (status: string, count: number) => {
  const changes = Array.from({ length: count }, (_, i) => ({ path: `${i}`, kind: "update" }));
  return { type: "file_change", id: "1", status, changes } as const;
};
const tool = (tool: string, status: string, input: unknown = {}) =>
  ({ type: "mcp_tool_call", id: "1", server: "s", tool, arguments: input, result: null, error: null, status }) as const;

// The wording follows the item's own status, not the type of the event: rows in progress are sent
// as completed events too. A failed patch that lists files still reads "Updated 2 files", whereas
// a declined one, or a failed one without files, reads "File patch failed".
test.each<[CodexStreamItem, string, string]>([
  [command("bash -lc 'cat README.md'", "in_progress"), "Running command: cat README.md", "file_read"],
  [command("npm test", "failed"), "Command failed: npm test", "command"],
  [command("rm -rf /", "declined"), "Command failed: rm -rf /", "command"],
  [command(""), "Command completed: (command)", "command"],
  [change("completed", 1), "Updated 1 file", "file_change"],
  [change("failed", 2), "Updated 2 files", "file_change"],
  [change("failed", 0), "File patch failed", "file_change"],
  [change("declined", 2), "File patch failed", "file_change"],
  [change("in_progress", 0), "Applying file changes", "file_change"],
  [tool("thread_create", "completed"), "Tool completed: thread_create", "file_read"],
  [tool("", "in_progress"), "Tool call", "tool_call"],
  [tool("ui.request_user_input", "completed"), "User input received", "user_input_request"],
  [
    tool("request_user_input", "in_progress", { questions: [{ question: "?" }] }),
    "Waiting for your input (1 question)",
    "user_input_request",
  ],
  [{ type: "image_view", id: "1", path: "/a/b.png" }, "Viewed image: b.png", "file_read"],
  [{ type: "image_view", id: "1", path: "" }, "Viewed image: image", "file_read"],
  [{ type: "reasoning", id: "1", text: "" }, "Thinking...", "reasoning"],
  [
    {
      type: "todo_list",
      id: "1",
      items: [
        { text: "a", completed: true },
        { text: "b", completed: false },
      ],
    },
    "Plan updated (1/2)",
    "plan",
  ],
  [{ type: "contextCompaction", id: "1" }, "Context compaction finished", "context_compaction"],
  [{ type: "collabAgentToolCall", id: "1" }, "Item update: collabAgentToolCall", "item"],
])("%o reads %s", (item, payload, category) => {
  expect(map(item)).toMatchObject({ payload, data: { category, itemId: "1", eventType: "item.completed" } });
});

test("the end of a command's output is shown, without blank lines", () => {
  // Nine lines have text: "one", " two" and 0 to 6. The tail keeps the last eight, so "one" falls
  // off; the carriage return goes, the indent stays.
  const lines = ["one", "", " two\r", "   ", ...Array.from({ length: 7 }, (_, i) => `${i}`)];
  const data = map(command("ls", "completed", `${lines.join("\n")}\n\n`))?.data;
  expect(data?.outputTail).toBe(" two\n0\n1\n2\n3\n4\n5\n6");
  expect(data?.outputPreview).toBe("6");
  // A single long line is cut by length instead, from 2000 characters to 1400.
  expect(map(command("ls", "completed", "x".repeat(2000)))?.data.outputTail).toHaveLength(1400);
});

const message = (text: string) => ({ type: "agent_message", id: "m", text }) as const;

test("each new draft is shown once, and only the finished text is cleaned and kept", () => {
  const drafts = new Map<string, string>();
  const draft = (text: string) => mapStreamEvent({ type: "item.updated", item: message(text) }, drafts)?.data.text;
  // A blank draft and a repeat of the last one both give nothing, so four updates show two drafts.
  expect([" ", "Hi", "Hi", "Hi there"].map(draft)).toEqual([undefined, "Hi", undefined, "Hi there"]);
  // Real colour codes start with an escape character and are removed; "[10px]" has none and stays.
  const text = "\u001b[31mw-[10px]\u001b[0m\n\n|---|\n";
  expect(mapStreamEvent({ type: "item.completed", item: message(text) }, drafts)).toMatchObject({
    kind: "answer",
    text: "w-[10px]\n\n|---|",
  });
  // Finishing a message forgets its draft, which keeps the map from growing over a long session.
  expect(drafts.size).toBe(0);
  expect(map(message(" \n"))).toBeUndefined();
});

test("tools are judged by their names, reading first", () => {
  expect(["apply_patch", "ReadFile", "deploy"].map(classifyToolIntent)).toEqual(["write", "read", "other"]);
  // A server prefix and the case are ignored, but the rest of the name must match in full.
  expect(["x.Request_User_Input", "request_user_input_now"].map(isUserInputRequestTool)).toEqual([true, false]);
});

test("questions are found in whichever member a tool server puts them, also as JSON text", () => {
  // The entry without text and the empty option are dropped. The made-up id and header still count
  // the original position, hence "9_question_2" for the only question left.
  const questions = [{ header: "no text" }, { question: "Which?", options: [{ label: "A" }, {}] }];
  const expected = [{ id: "9_question_2", header: "Question 2", question: "Which?", options: [{ label: "A" }] }];
  // The last item has arguments that are not JSON, which must not stop the search from reaching
  // its questions member.
  for (const item of [
    { arguments: { questions } },
    { params: JSON.stringify({ questions }) },
    { arguments: "none", questions },
  ]) {
    expect(readToolQuestions({ id: "9", ...item })).toEqual(expected);
  }
});
