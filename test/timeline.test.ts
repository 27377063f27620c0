// What only a laid-out page shows: where the view stands while the conversation grows, and what stays on screen.
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from "vitest";
import type { App } from "../src/renderer/app.ts";
import type { FakeBridge } from "../src/renderer/testing/fakeBridge.ts";
import type { SessionEventData } from "../src/shared/records/index.ts";
import { buildSamplePages, type SamplePages } from "./support/samplePage.ts";

/**
 * Both are globals of the page, declared here for their types alone. They exist only inside
 * callbacks given to `page.evaluate`, which run in the browser.
 */
declare const app: App;
declare const bridge: FakeBridge;

let pages: SamplePages;
let page: Page;

beforeAll(async () => {
  pages = await buildSamplePages();
});
// `pages` is still unset when the build or the browser launch failed, hence the question mark.
afterAll(() => pages?.close());

// Each test gets a fresh page over the one shared build, and starts only once the sample
// conversation is on screen.
beforeEach(async () => {
  page = await pages.open("", { width: 1100, height: 800 });
  await page.getByText("Limits now follow the tenant").waitFor();
});
afterEach(() => page.close());

/**
 * Shared by all tests and moved on one second per event, so a later event never carries an earlier
 * timestamp.
 */
let time = Date.now();
const push = (type: string, payload: string, data: SessionEventData) => {
  time += 1000;
  return page.evaluate((event) => bridge.push("sessions", "onEvent", event), {
    ...{ threadId: "limits", type, payload, ts: new Date(time).toISOString() },
    data,
  });
};
/**
 * A draft carries the whole text so far, not just what is new. The fixed `itemId` ties successive
 * drafts and the finished answer together.
 */
const draft = (text: string) => push("progress", "Drafting", { category: "assistant_draft", itemId: "answer", text });
const finish = (text: string) => push("stdout", text, { itemId: "answer", messageId: "stored", streamSeq: 999 });
/**
 * The name doubles as the `itemId`, so commands meant to stand side by side need different names.
 */
const command = (name: string) =>
  push("progress", name, { category: "command", itemId: name, command: name, status: "completed", outputTail: "ok" });

const paragraphs = (count: number) =>
  Array.from({ length: count }, (_, index) => `Paragraph ${index + 1} of the answer.`).join("\n\n");
/**
 * The first callback still runs ahead of its frame's layout. The second comes one frame later,
 * when the earlier changes have been laid out and can be measured.
 */
const frames = () =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));
/**
 * Zero means the very end: a height of 3000, scrolled by 2300 in a box of 700, leaves 0. The tests
 * accept anything below 2, as `scrollTop` can be fractional while the other two are rounded.
 */
const distanceToEnd = async () => {
  await frames();
  return page.locator(".timeline-scroller").evaluate((box) => box.scrollHeight - box.scrollTop - box.clientHeight);
};
/**
 * The wheel acts on whatever lies under the mouse, so the pointer moves there first. Negative
 * pixels go up. `wheel` doesn't wait for the scrolling to end, hence the pause.
 */
const scroll = async (pixels: number) => {
  await page.locator(".timeline-scroller").hover();
  await page.mouse.wheel(0, pixels);
  await page.waitForTimeout(200);
};
/**
 * Measured from the top of the viewport, so two equal values mean that the text has not moved on
 * screen. The last match counts, as the same words can appear more than once.
 */
const topOf = async (text: string) => {
  await frames();
  return Math.round((await page.getByText(text, { exact: true }).last().boundingBox())!.y);
};

test("the view follows an answer, whose text stays the same element when it is finished", async () => {
  expect(await distanceToEnd()).toBeLessThan(2);
  for (const count of [1, 10, 40]) {
    await draft(paragraphs(count));
    await page.getByText(`Paragraph ${count} of`).waitFor();
    expect(await distanceToEnd()).toBeLessThan(2);
  }
  // A handle keeps this very node, whereas a locator would search again and also accept a
  // replacement. `isConnected` below therefore tells whether the element itself survived.
  const first = await page.getByText("Paragraph 1 of").elementHandle();
  const before = await topOf("Paragraph 40 of the answer.");
  await finish(paragraphs(40));
  // The position is compared only after the draft has left the store, else the check could pass
  // before the finished text took over.
  await expect.poll(() => page.evaluate(() => app.stores.conversation.get().drafts.length)).toBe(0);
  expect(await first!.evaluate((element) => element.isConnected)).toBe(true);
  await push("progress", "Run state", { category: "turn", runState: "idle" });
  await page.getByText("Thinking...").waitFor({ state: "detached" });
  expect(await topOf("Paragraph 40 of the answer.")).toBe(before);
});

test("who has scrolled up is left alone until they ask for the end", async () => {
  await draft(paragraphs(30));
  await page.getByText("Paragraph 30 of").waitFor();
  // Ten pixels are enough to stop the following: the next ten paragraphs must leave the end more
  // than 100 pixels away.
  await scroll(-10);
  await draft(paragraphs(40));
  await page.getByText("Paragraph 40 of").waitFor();
  expect(await distanceToEnd()).toBeGreaterThan(100);
  await scroll(-300);
  // Paragraph 12 is the fixed point: a longer draft, the finished answer and a command all arrive
  // below it, and none may shift it.
  const before = await topOf("Paragraph 12 of the answer.");
  await draft(paragraphs(80));
  await page.getByText("Paragraph 80 of").waitFor();
  await finish(paragraphs(80));
  await command("npm test");
  await page.getByText("npm test", { exact: true }).last().waitFor();
  expect(await topOf("Paragraph 12 of the answer.")).toBe(before);
  await page.getByRole("button", { name: "Jump to the end" }).click();
  expect(await distanceToEnd()).toBeLessThan(2);
  await draft(paragraphs(20));
  // The finished answer already holds a paragraph 20, so the new draft's is the second match, and
  // waiting without `last` would fail on two.
  await page.getByText("Paragraph 20 of").last().waitFor();
  expect(await distanceToEnd()).toBeLessThan(2);
  expect(await page.getByRole("button", { name: "Jump to the end" }).count()).toBe(0);
});

test("a person's own prompt shows, wherever they were reading", async () => {
  // The key is pressed in the prompt box, yet it is the conversation that has to scroll.
  await page.getByRole("textbox", { name: "Prompt" }).press("PageUp");
  expect(await distanceToEnd()).toBeGreaterThan(300);
  await page.getByRole("textbox", { name: "Prompt" }).fill("And the headers?");
  await page.getByRole("button", { name: "Steer active run" }).click();
  await page.getByLabel("Conversation").getByText("And the headers?").waitFor();
  expect(await distanceToEnd()).toBeLessThan(2);
});

test("what comes between a scroll and its event is followed all the same", async () => {
  await draft(paragraphs(10));
  await page.getByText("Paragraph 10 of").waitFor();
  // The store changes first, and the scroll event follows in a microtask, before the browser draws
  // another frame. The end may then be far off although nobody scrolled, and the view must not
  // take that for a person moving up.
  await page.evaluate((text) => {
    const box = document.querySelector(".timeline-scroller")!;
    const { conversation } = app.stores;
    conversation.set(({ drafts }) => ({ drafts: drafts.map((one) => ({ ...one, content: text })) }));
    return Promise.resolve().then(() => box.dispatchEvent(new Event("scroll")));
  }, paragraphs(60));
  await page.getByText("Paragraph 60 of").waitFor();
  expect(await distanceToEnd()).toBeLessThan(2);
});

/**
 * The diff adds 30 lines, numbered 0 to 29, which matches its `+1,30` header. The kind "add" is
 * what shows as "Created" in the title.
 */
const edit = (path: string) => {
  const lines = Array.from({ length: 30 }, (_, index) => `+line ${index} of ${path}`).join("\n");
  const files = [{ path, kind: "add", diff: `@@ -0,0 +1,30 @@\n${lines}` }];
  return push("progress", "Updated", { category: "file_change", itemId: path, status: "completed", files });
};
const openDiffs = () => page.locator(".work-line.is-open .work-title").allTextContents();

test("the newest diff stands open, and none folds while somebody reads further up", async () => {
  await edit("a.ts");
  await expect.poll(openDiffs).toEqual(["Created a.ts"]);
  await edit("b.ts");
  await expect.poll(openDiffs).toEqual(["Created b.ts"]);
  // From here the reader is away from the end, so the third edit must neither fold `b.ts` nor open
  // itself.
  await scroll(-200);
  await edit("c.ts");
  await page.getByText("Created c.ts").waitFor();
  expect(await openDiffs()).toEqual(["Created b.ts"]);
});

test("long work folds into a line and what came of it", async () => {
  for (let index = 0; index < 16; index++) await command(`make part-${index}`);
  await edit("a.ts");
  // A locator looks nothing up until it is used, so it can be made before the heading exists. The
  // numbers are the 16 commands of the loop and the one edit.
  const heading = page.getByRole("button", { name: "Activity 16 commands · 1 edit" });
  await page.getByText("make part-15", { exact: true }).waitFor();
  await heading.click();
  await page.getByText("make part-15", { exact: true }).waitFor({ state: "hidden" });
  // The title may also be within the folded part, so only a visible one counts.
  await page.getByText("Created a.ts").filter({ visible: true }).waitFor();
});

test("what somebody opens at the end stays under the pointer while the agent goes on", async () => {
  await edit("src/new.ts");
  await page.getByRole("button", { name: "Expand trace output" }).click();
  const before = await topOf("Created src/new.ts");
  for (const name of ["make a", "make b", "make c"]) await command(name);
  await page.getByText("make c", { exact: true }).waitFor();
  expect(await topOf("Created src/new.ts")).toBe(before);
  await page.getByText("+line 29 of src/new.ts").waitFor();
});

test("older prompts come by themselves where the newest leave room", async () => {
  // Nobody scrolls in this test: the tall window alone has to make the page fetch older prompts.
  await page.setViewportSize({ width: 1100, height: 2600 });
  await page.evaluate(() => app.conversation.activate("limits"));
  await page.getByText("Look at limit case 6 ").waitFor();
});

test.each([
  ["a little at a time", () => scroll(-250)],
  ["at once", () => page.locator(".timeline-scroller").evaluate((box) => box.scrollTo(0, 0))],
])("older prompts appear above what is read: scrolling up %s", async (_, up) => {
  // The core takes its time until `answerNow` is called.
  await page.evaluate(async () => {
    // The older events are fetched before `bridge.answer` swaps in the held-back reply; afterwards
    // the same call would wait for `answerNow` too.
    const threadId = "limits";
    const beforeStreamSeq = app.stores.threads.of(threadId).olderCursor;
    const older = await bridge.api.threads.events({ threadId, beforeStreamSeq, userPromptCount: 3 });
    const events = () => new Promise<typeof older>((done) => Object.assign(window, { answerNow: () => done(older) }));
    bridge.answer({ threads: { events } });
  });
  // `answerNow` appears on the window only when the page asks for older events, so the scrolling
  // repeats until then. The position is taken while that request is still open, and compared once
  // the older prompts are in.
  while (!(await page.evaluate(() => "answerNow" in window))) await up();
  const before = await topOf("Yes. limiter.test.ts covers case 12 in line 144.");
  await page.evaluate(() => (window as unknown as { answerNow(): void }).answerNow());
  await page.getByText("Look at limit case 9 ").waitFor();
  expect(await topOf("Yes. limiter.test.ts covers case 12 in line 144.")).toBe(before);
});
