/*
 * Checks how loosely shaped input becomes records: activity events read back from log entries,
 * attachments with their data URLs, and questions with their answers. The three groups share no
 * state and build their own fixtures from plain values. Malformed input is expected to come back
 * as undefined, an empty list or a default, so a reader that starts to throw fails here.
 */
import { describe, expect, test } from "vitest";
import {
  ACTIVITY_EVENT_PREFIX,
  formatStoredActivity,
  parseStoredActivityEvent,
  readStoredActivity,
  shouldPersistActivityEvent,
} from "./activity.ts";
import { normalizeImageAttachments, normalizeMessageAttachments, parseDataUrlPayload } from "./attachments.ts";
import {
  CUSTOM_ANSWER_OPTION,
  collectAnswers,
  fallbackAnswers,
  hasUnansweredQuestion,
  parseUserInputQuestions,
  seedAnswers,
  upsertQuestions,
} from "./questions.ts";

describe("stored activity", () => {
  // The entry's ts differs from the "now" of the events, so a test can tell which of the two a
  // reader took.
  const entry = (content: string, role = "system") => ({ threadId: "t", role, content, ts: "then" }) as never;

  test("an event survives its way through the log", () => {
    const event = {
      threadId: "t",
      type: "progress",
      payload: "Running",
      ts: "now",
      data: { category: "command" },
    } as const;
    const content = formatStoredActivity(event);
    expect(parseStoredActivityEvent(entry(content))).toEqual(event);
    // Without a thread or data, the text stores data as null; reading it back takes the thread id
    // from the entry and drops the null.
    const bare = formatStoredActivity({ type: "exit", payload: "", ts: "now" });
    expect(bare).toBe(`${ACTIVITY_EVENT_PREFIX}{"type":"exit","payload":"","ts":"now","data":null}`);
    expect(parseStoredActivityEvent(entry(bare))).toEqual({ threadId: "t", type: "exit", payload: "", ts: "now" });
  });

  // The first two aren't JSON, the next two parse to null and a list, and the last has a number as
  // its payload.
  test.each(["", "{", "null", "[]", '{"type":"progress","payload":1}'])("%j is no activity", (json) => {
    expect(readStoredActivity(entry(ACTIVITY_EVENT_PREFIX + json))).toBeUndefined();
  });

  test("the web client needs no type, the desktop does; a message is never activity", () => {
    const content = `${ACTIVITY_EVENT_PREFIX}{"payload":"x","ts":null}`;
    expect(readStoredActivity(entry(content))).toMatchObject({ payload: "x", ts: "then" });
    expect(parseStoredActivityEvent(entry(content))).toBeUndefined();
    expect(readStoredActivity(entry(content, "user"))).toBeUndefined();
  });

  // For progress the category decides, and a missing one still counts as stored; stdout stays out
  // even with a category.
  test.each([
    ["progress", undefined, true],
    ["progress", { category: "turn" }, false],
    ["progress", { category: "reasoning" }, true],
    ["stdout", { category: "command" }, false],
    ["exit", undefined, true],
    ["other", undefined, false],
  ])("%s %j stored: %s", (type, data, stored) => expect(shouldPersistActivityEvent(type, data)).toBe(stored));
});

describe("attachments", () => {
  const image = { name: " a.png ", mimeType: "image/png", dataUrl: "data:image/png;base64,QQ==", size: -5 };

  test("the log keeps what is sound", () => {
    const charset = { ...image, dataUrl: "data:text/plain;charset=utf-8,a" };
    const untyped = { name: "n", mimeType: "text/plain", dataUrl: "data:;base64,QQ==", size: "3" };
    expect(normalizeMessageAttachments([image, charset, null, untyped])).toEqual([
      { ...image, name: "a.png", size: 0 },
      { ...untyped, size: 0 },
    ]);
    // When nothing is left the result is undefined, whereas the image reader gives an empty list.
    expect(normalizeMessageAttachments([charset])).toBeUndefined();
  });

  test("images take their name from their place in the list", () => {
    const unnamed = { ...image, name: "" };
    // The first two entries are dropped, yet the third is named image-3: the number counts places
    // in the input, not in the result.
    expect(normalizeImageAttachments([{}, { ...image, mimeType: "IMAGE/PNG" }, unnamed])).toMatchObject([
      { name: "image-3.png" },
    ]);
    expect(normalizeImageAttachments({ 0: image })).toEqual([]);
  });

  // In the first row letter case and the line break don't matter, and QQ== decodes to byte 65, an
  // "A". The second shows text/plain as the default type and %C3%A9 read as UTF-8. The other four
  // are refused.
  test.each([
    ["data:IMAGE/PNG;Base64,Q\nQ==", "image/png", "A"],
    ["data:,a%C3%A9", "text/plain", "aé"],
    ["data:text/plain;charset=utf-8,a", undefined, ""],
    ["data:text/plain,%E0%A4%A", undefined, ""],
    ["data:text/plain;base64,", undefined, ""],
    ["data:text/plain;base64,*", undefined, ""],
  ])("%j", (url, mimeType, text) => {
    const payload = parseDataUrlPayload(url);
    expect(payload?.mimeType).toBe(mimeType);
    // Decoding undefined gives an empty text, hence the "" in the refused rows.
    expect(new TextDecoder().decode(payload?.bytes)).toBe(text);
  });
});

describe("questions", () => {
  const raw = [
    { id: "x" },
    5,
    { question: " Why? ", options: [{ label: "A", description: " " }, { description: "b" }] },
  ];

  test("readers differ in what they do about gaps", () => {
    // Gaps count here: the third raw entry becomes question_3 although the two before it are left
    // out.
    expect(parseUserInputQuestions(raw, { idPrefix: "item_" })).toEqual([
      { id: "item_question_3", header: "Question 3", question: "Why?", options: [{ label: "A" }] },
    ]);
    // With fillMissing the 5 is removed before numbering, so the same entry becomes question_2.
    expect(parseUserInputQuestions(raw, { fillMissing: true })).toEqual([
      { id: "x", header: "Question 1", question: "Please choose an option.", options: [] },
      {
        id: "question_2",
        header: "Question 2",
        question: "Why?",
        options: [{ label: "A" }, { label: "Continue", description: "b" }],
      },
    ]);
    expect(parseUserInputQuestions("no")).toEqual([]);
  });

  test("answers start with the first option and are complete once every text is there", () => {
    const questions = parseUserInputQuestions([{ question: "a", options: [{ label: "Yes" }] }, { question: "b" }]);
    const answers = seedAnswers(questions, { gone: { selectedOption: "x", customValue: "" } });
    expect(Object.keys(answers)).toEqual(["question_1", "question_2"]);
    expect(seedAnswers(questions, answers)).toBe(answers);
    // The second question has no options, so it was seeded with the custom choice and an empty
    // text, which counts as unanswered.
    expect(hasUnansweredQuestion(questions, answers)).toBe(true);
    const full = { ...answers, question_2: { selectedOption: CUSTOM_ANSWER_OPTION, customValue: " text " } };
    expect(hasUnansweredQuestion(questions, full)).toBe(false);
    expect(collectAnswers(questions, full)).toEqual({ question_1: ["Yes"], question_2: ["text"] });
    expect(fallbackAnswers(questions).question_2).toEqual({ answers: ["Continue"] });
    const again = { ...questions[0]!, question: "c" };
    expect(upsertQuestions(questions, [again]).map((question) => question.question)).toEqual(["c", "b"]);
  });
});
