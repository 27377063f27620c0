// The composer in a real browser, over the sample core: keys, pickers, input methods, images and what fits where.
import type { Page } from "playwright-core";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from "vitest";
import type { App } from "../src/renderer/app.ts";
import type { FakeBridge } from "../src/renderer/testing/fakeBridge.ts";
import { buildSamplePages, type SamplePages } from "./support/samplePage.ts";

declare global {
  interface Window {
    app: App;
    bridge: FakeBridge;
  }
}

let pages: SamplePages;
let page: Page;

beforeAll(async () => {
  pages = await buildSamplePages();
});
// When building the pages fails, `pages` is still unset, and closing it unguarded would add a
// second error to the real one.
afterAll(() => pages?.close());

// A fresh page for each test keeps the recorded requests, drafts and options of one test out of
// the next.
beforeEach(async () => {
  page = await pages.open();
  await openThread("upload");
});
afterEach(() => page.close());

const text = () => page.getByRole("textbox", { name: "Prompt" });
const written = () => text().inputValue();
const options = () => page.getByRole("option");
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/**
 * Keys go to whatever has the focus, not to a given element. A test must therefore know where the
 * focus is before it types.
 */
const type = (letters: string) => page.keyboard.type(letters);

/**
 * Opens a thread and returns only once its conversation is ready and a text area has the focus;
 * keys pressed earlier could get lost or land elsewhere. The id is handed over as an argument
 * because these callbacks run in the browser, where the variables of the test don't exist.
 */
async function openThread(threadId: string) {
  await page.waitForFunction(() => window.app.stores.catalog.get().loaded);
  await page.evaluate((id) => window.app.selection.openThread("atlas-api", id), threadId);
  await page.waitForFunction((id) => {
    const { threadId, phase } = window.app.stores.conversation.get();
    return threadId === id && phase === "ready" && document.activeElement?.tagName === "TEXTAREA";
  }, threadId);
}

/**
 * Reads what the page asked of its bridge, in the order of the requests. It doesn't wait, so a
 * test whose prompt goes out with a delay has to poll it.
 */
const sent = () =>
  page.evaluate(() =>
    window.bridge.requests
      .filter(({ channel }) => channel === "sessions:sendInput")
      .map(({ payload }) => payload as { input: string; skills: { name: string }[] }),
  );

/**
 * Answers with `src/part-0.ts` up to `src/part-<count - 1>.ts`. All have the same time of change,
 * so it can't put one before another.
 */
function giveFiles(count: number) {
  return page.evaluate((count) => {
    const files = Array.from({ length: count }, (_, index) => ({ path: `src/part-${index}.ts`, updatedAtMs: 0 }));
    window.bridge.answer({ projects: { listFiles: () => files } });
  }, count);
}

describe("keys", () => {
  test("Enter sends once, Shift+Enter begins a line, a blank prompt stays", async () => {
    await press("Enter");
    await type("One");
    await press("Shift+Enter");
    await type("Two");
    await page.keyboard.down("Enter");
    // A second press without a release in between is what a held key sends: the browser marks it
    // as a repeat. It must not send again, and the Enter on the empty prompt at the start must
    // have sent nothing either, so one request is expected in all.
    await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    await expect.poll(written).toBe("");
    expect((await sent()).map(({ input }) => input)).toEqual(["One\nTwo"]);
  });

  test("undo brings back what was sent too early or replaced", async () => {
    await type("Half a $review ");
    await press("Enter");
    await expect.poll(written).toBe("");
    await press("ControlOrMeta+z");
    expect(await written()).toBe("Half a $review ");
    // The application replaces the text here, not the keyboard. One undo must still lead back to
    // the text before it, with the mention marked again.
    await page.evaluate(() => window.app.composer.setText("A starter", { focus: true }));
    expect(await written()).toBe("A starter");
    await press("ControlOrMeta+z");
    expect(await written()).toBe("Half a $review ");
    expect(await page.locator(".prompt-text mark").count()).toBe(1);
  });

  test("Enter belongs to an input method while it is at work", async () => {
    await type("$review ");
    const session = await page.context().newCDPSession(page);
    await session.send("Input.imeSetComposition", { text: "にほんご", selectionStart: 4, selectionEnd: 4 });
    // 229 is the key code browsers report for a key that an input method is handling. This Enter
    // confirms the composition and must not send.
    await session.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter", windowsVirtualKeyCode: 229 });
    expect(await sent()).toEqual([]);
    // Commits the composed text and ends the composition, so the next Enter is an ordinary one.
    // The skill then travels in `skills` and no longer stands in the input.
    await session.send("Input.insertText", { text: "日本語" });
    await press("Enter");
    expect((await sent())[0]).toMatchObject({ input: "日本語", skills: [{ name: "review" }] });
  });

  test("a letter changes nothing but the text", async () => {
    // The first letter comes before the observer starts, so whatever changes when an empty prompt
    // gets its first text isn't counted.
    await type("a");
    await page.evaluate(() => {
      const changes: string[] = [];
      const observer = new MutationObserver((records) => {
        // The value of a text area is a property and leaves no record here. Whatever is recorded
        // is therefore additional work in the page caused by typing.
        for (const { target, type } of records) changes.push(`${type} ${(target as Element).className}`);
      });
      observer.observe(document.querySelector("main")!, {
        subtree: true,
        childList: true,
        attributes: true,
        characterData: true,
      });
      Object.assign(window, { changes });
    });
    await type(" quiet sentence, typed in one go");
    expect(await page.evaluate(() => (window as unknown as { changes: string[] }).changes)).toEqual([]);
  });

  test("the end of a long text stays in view", async () => {
    for (let line = 0; line < 12; line++) {
      await type(`Line ${line}`);
      await press("Shift+Enter");
    }
    // `bottom` is what remains hidden below the visible part: with a scroll height of 300, a box
    // of 140 and a scroll position of 150 it would be 10, which still passes. The fixed height
    // shows that the box has stopped growing and scrolls instead.
    const { bottom, height } = await page.locator(".prompt-scroll").evaluate((box) => ({
      bottom: box.scrollHeight - box.clientHeight - box.scrollTop,
      height: box.clientHeight,
    }));
    expect(bottom).toBeLessThan(16);
    expect(height).toBe(140);
  });
});

describe("mentions", () => {
  test("a file among 5,000 is picked by keys, becomes a chip, and can be undone", async () => {
    await giveFiles(5000);
    await type("Fix @part-42");
    // The name and the folder are separate elements, and their texts are joined without a space.
    await expect.poll(() => options().first().textContent()).toBe("part-42.tssrc");
    // 111 names begin with `part-42`: the file itself, 420 to 429 and 4200 to 4299. The list may
    // hold only a part of them as elements.
    expect(await options().count()).toBeLessThan(40);
    // Up from the first entry wraps round to the last, 4299. Of the two steps down that follow,
    // one wraps back to 42 and the other reaches 420, which Tab then picks.
    await press("ArrowUp");
    await expect.poll(() => page.locator("[role=option][aria-selected=true]").textContent()).toBe("part-4299.tssrc");
    await press("ArrowDown", "ArrowDown", "Tab");
    expect(await written()).toBe("Fix @src/part-420.ts ");
    expect(await page.locator(".prompt-text mark").allTextContents()).toEqual(["@src/part-420.ts"]);
    expect(await options().count()).toBe(0);
    await press("ControlOrMeta+z");
    expect(await written()).toBe("Fix @part-42");
    // Editing the restored mention opens the picker again. The first Enter picks the file, the
    // second sends; the space added behind the mention is gone from what is sent.
    await press("End", "Backspace", "2", "Enter", "Enter");
    expect((await sent())[0]!.input).toBe("Fix @src/part-42.ts\n\nReferenced files:\n- src/part-42.ts");
  });

  test("Escape closes the picker until another mention begins; Enter then sends", async () => {
    await type("Run $r");
    await expect.poll(() => options().count()).toBe(2);
    await press("Escape");
    // Still the same mention, so the picker stays closed. The second `$r` further on is a new one
    // and opens it again.
    await type("e");
    expect(await options().count()).toBe(0);
    await type(" and $r");
    await expect.poll(() => options().count()).toBe(2);
    await press("Escape", "Enter");
    expect((await sent()).map(({ input }) => input)).toEqual(["Run $re and $r"]);
  });

  // Each prompt ends in something that looks like the start of a command, file or skill. A single
  // Enter has to send it and must not be used up by a picker.
  test.each(["Look into /tmp", "Ask @nobody", "Do a $review"])("Enter sends %j at once", async (prompt) => {
    await type(prompt);
    await press("Enter");
    await expect.poll(async () => (await sent()).length).toBe(1);
  });

  test("files in pasted text are mentioned too, and the picker says when none fits", async () => {
    await giveFiles(50);
    // Inserts the text in one go without key events, so the mention can't depend on having been
    // typed or picked.
    await page.keyboard.insertText("See @src/part-7.ts and ");
    await expect.poll(() => page.locator(".prompt-text mark").allTextContents()).toEqual(["@src/part-7.ts"]);
    await type("@nowhere");
    await page.getByText("No matching files in this project.").waitFor();
    await press("Enter");
    expect((await sent())[0]!.input).toBe("See @src/part-7.ts and @nowhere\n\nReferenced files:\n- src/part-7.ts");
  });

  test("a mention in the middle of a word keeps what follows it", async () => {
    await type("$rexyz");
    // Three steps left put the caret behind `$re`, and Backspace leaves `$r` before `xyz`. Typing
    // the `e` again opens the picker with text right behind the caret.
    await press("ArrowLeft", "ArrowLeft", "ArrowLeft", "Backspace");
    await type("e");
    await options().filter({ hasText: "review" }).click();
    expect(await written()).toBe("$review xyz");
    // The bar shows where the caret was left: behind the added space, before the text that was
    // kept.
    await type("|");
    expect(await written()).toBe("$review |xyz");
  });
});

describe("drafts", () => {
  // Builds the paste event by hand, with all given files in one event, so the system's clipboard
  // isn't needed.
  const paste = (...names: string[]) =>
    text().evaluate((box, names) => {
      const clipboardData = new DataTransfer();
      for (const name of names) clipboardData.items.add(new File(["x"], name, { type: "image/png" }));
      box.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
    }, names);
  const images = () => page.locator(".attachment-name").allTextContents();

  test("text and images belong to their thread and come back with it", async () => {
    await type("For upload");
    await paste("a.png", "b.png", "c.png");
    // Three images are there already and four are the limit, so `d.png` still fits and `e.png`
    // doesn't. That is the "first 1" in the log line below.
    await paste("d.png", "e.png");
    // Nothing waits for the images before the switch. Those still being read must end up in
    // `upload` and not in the thread shown by then.
    await openThread("release");
    expect([await written(), await images()]).toEqual(["", []]);
    await type("For release");
    await openThread("upload");
    await expect.poll(images).toEqual(["a.png", "b.png", "c.png", "d.png"]);
    expect(await written()).toBe("For upload");
    expect(await page.evaluate(() => window.app.stores.log.get().lines)).toEqual([
      "Only the first 1 images were added.",
    ]);
    await page.getByRole("button", { name: "Remove b.png" }).click();
    expect(await images()).toEqual(["a.png", "c.png", "d.png"]);
  });

  test("drafts, images and the queue outlive a reload", async () => {
    // While the thread counts as running, Enter puts the prompt into the queue instead of sending
    // it.
    await page.evaluate(() => window.app.stores.threads.patch("upload", { runStatus: "running" }));
    await type("Then this");
    await press("Enter");
    await paste("a.png");
    // The image must have arrived before the reload, or the test would depend on how fast it is
    // read.
    await expect.poll(images).toEqual(["a.png"]);
    await type("Half a sen");
    await page.reload();
    await openThread("upload");
    await expect.poll(written).toBe("Half a sen");
    expect(await images()).toEqual(["a.png"]);
    // The run has ended meanwhile: nothing goes out by itself.
    await page.getByRole("button", { name: "Send now" }).click();
    await expect.poll(async () => (await sent()).map(({ input }) => input)).toEqual(["Then this"]);
    // The second reload shows that the sent prompt has left the stored queue as well, while the
    // unsent image is still kept.
    await page.reload();
    await openThread("upload");
    await expect.poll(images).toEqual(["a.png"]);
    expect(await page.getByText("Then this").count()).toBe(0);
  });

  test("an image that is still being read goes along with its prompt", async () => {
    await type("Look");
    await paste("a.png");
    // Enter follows at once, without waiting for the image to show up. The prompt has to be held
    // back until the image can go with it.
    await press("Enter");
    await expect.poll(async () => (await sent())[0]).toMatchObject({ input: "Look", attachments: [{ name: "a.png" }] });
  });

  test("files can be dropped, text is dropped into the text", async () => {
    // Returns whether the page took the drop over. Text must be left to the browser, which inserts
    // it itself; an event made by a script doesn't trigger that, so for text only this flag can be
    // checked.
    const drop = (kind: "file" | "text") =>
      page.locator(".composer-box").evaluate((box, kind) => {
        const dataTransfer = new DataTransfer();
        if (kind === "file") dataTransfer.items.add(new File(["x"], "a.png", { type: "image/png" }));
        else dataTransfer.items.add("words", "text/plain");
        const event = new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true });
        box.dispatchEvent(event);
        return event.defaultPrevented;
      }, kind);
    expect([await drop("text"), await drop("file")]).toEqual([false, true]);
    await expect.poll(images).toEqual(["a.png"]);
  });
});

describe("options", () => {
  const chosen = () => page.evaluate(() => window.app.composer.optionsOf("upload"));

  test("what the row has no room for is found in its last menu, and nowhere by Tab", async () => {
    const more = page.getByRole("button", { name: "More options" });
    await page.setViewportSize({ width: 700, height: 800 });
    await page.evaluate(() => window.app.stores.threads.patch("upload", { runStatus: "running" }));
    await more.click();
    await page.getByRole("menuitem", { name: "Web Search" }).click();
    await page.getByRole("option", { name: "Live" }).click();
    expect(await chosen()).toMatchObject({ webSearchMode: "live" });
    // The focus is back in the prompt after the choice, so one can go on typing.
    expect(await page.evaluate(() => document.activeElement?.tagName)).toBe("TEXTAREA");
    await page.setViewportSize({ width: 1520, height: 800 });
    await more.click();
    // At this width the row has room for the option, so the menu no longer offers it.
    expect(await page.getByRole("menuitem", { name: "Web Search" }).count()).toBe(0);
  });

  test("full access is asked for once", async () => {
    const choose = async () => {
      await page.getByRole("button", { name: "Choose sandbox mode" }).click();
      await page.getByRole("option", { name: "Full Access" }).click();
    };
    await choose();
    await page.getByRole("button", { name: "Cancel", exact: true }).click();
    // Choosing alone changes nothing: after Cancel the former mode still holds.
    expect(await chosen()).toMatchObject({ sandboxMode: "workspace-write" });
    await choose();
    await page.getByRole("button", { name: "Continue", exact: true }).click();
    await expect.poll(chosen).toMatchObject({ sandboxMode: "danger-full-access" });
    await openThread("release");
    // No dialog is answered this time. The consent given in the other thread is enough, so the
    // mode must change by the choice alone.
    await choose();
    await expect
      .poll(() => page.evaluate(() => window.app.composer.optionsOf("release").sandboxMode))
      .toBe("danger-full-access");
  });

  test("a model is found by letters and chosen by keys; it may bring another agent", async () => {
    await page.evaluate(() => window.app.threads.create("atlas-api"));
    // Another agent can be chosen only while the thread allows the switch, so the new thread must
    // have reached that state before the menu opens.
    await expect.poll(() => page.evaluate(() => window.app.threads.canSwitchHarness())).toBe(true);
    await page.getByRole("button", { name: "Choose model" }).click();
    await type("sonnet");
    await press("ArrowDown", "Enter");
    await expect.poll(() => page.getByRole("button", { name: "Choose model" }).textContent()).toBe("Claude Sonnet 4.6");
    expect(await page.evaluate(() => window.app.selection.harnessId())).toBe("opencode");
  });
});

test("questions are answered by keys alone", async () => {
  await page.evaluate(() => {
    const option = (label: string) => ({ label });
    // Puts the request straight into the store, as if an agent had asked. The second question has
    // no options and so takes typed text.
    window.app.stores.threads.patch("upload", {
      inputRequestId: "request",
      questions: [
        { id: "a", header: "Store", question: "Which?", options: ["Old", "New"].map(option) },
        { id: "b", header: "Name", question: "What name?", options: [] },
      ],
    });
  });
  // Waits until the first option has the focus; an earlier arrow key would go elsewhere. From
  // there one step down reaches "New", and the two Enters choose it and lead on to the second
  // question.
  await page.getByRole("button", { name: "Old" }).and(page.locator(":focus")).waitFor();
  await press("ArrowDown", "Enter", "Enter");
  await page.getByText("What name?").waitFor();
  await type("sessions");
  await press("Enter");
  // The prompt comes back once the last question is answered, so the request has been made by
  // then.
  await text().waitFor();
  const answers = await page.evaluate(() =>
    window.bridge.requests.find(({ channel }) => /submitUserInput/.test(channel)),
  );
  expect(answers?.payload).toMatchObject({ answersByQuestionId: { a: ["New"], b: ["sessions"] } });
});
