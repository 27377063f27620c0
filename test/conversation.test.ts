// A conversation through the whole application: the real window, the real core, the real codex program.
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "./support/application.ts";
import type { ModelScript } from "./support/modelServer.ts";
import { makeRepository } from "./support/repositories.ts";
import { findWindow } from "./support/windows.ts";

const plan = "<proposed_plan>\n# Limits per tenant\n\n- Take the tenant as the key\n</proposed_plan>";
const patch = `*** Begin Patch
*** Update File: limiter.ts
@@
-const key = request.ip
+const key = request.tenant
*** End Patch`;

test("a plan is read, built from its own window, followed over a reload, and forked away", async () => {
  // Holds the model's last reply open until the test resolves it, so the reload surely falls into
  // a running turn.
  const rest = Promise.withResolvers<void>();
  // The model keeps no state: the number of tool outputs so far tells it where it stands. None
  // leads to the command, one to the patch, two to the closing reply.
  const script: ModelScript = ({ prompt, toolOutputs }) => {
    // The split keeps the line breaks, so the plan arrives in five pieces with its opening and
    // closing tags apart from the text.
    if (prompt === "Plan the limits") return { say: ["This is how:\n\n", ...plan.split(/(?<=\n)/)], pace: 20 };
    if (!prompt.startsWith("Implement this plan")) return "Limits";
    if (toolOutputs.length === 0)
      return { call: "exec_command", arguments: { cmd: "wc -l limiter.ts && echo counted" } };
    if (toolOutputs.length === 1) return { patch };
    return [{ say: "Half of it works." }, { wait: rest.promise }, { say: ["Now", " all", " of it works."], pace: 100 }];
  };
  const { api, browser, close, page } = await startApplication({ script });
  // Registered right after the start, so the application is closed even when a later step fails.
  onTestFinished(() => close());
  const folder = makeRepository({ "limiter.ts": "const key = request.ip\n" });
  const { id: projectId } = await api.projects.create({ name: "Atlas", path: folder });
  await api.threads.create({ projectId, title: "Limits" });
  await page.reload();

  const conversation = page.getByLabel("Conversation");
  const prompt = page.getByRole("textbox", { name: "Prompt" });
  await prompt.fill("Plan the limits");
  await prompt.press("Enter");
  await conversation.getByRole("button", { name: "View plan" }).click();
  const viewer = await findWindow(browser, "Plan Viewer");
  await viewer.getByRole("main").getByText("Take the tenant as the key").waitFor();
  await viewer.getByRole("button", { name: "Build now" }).click();

  await conversation.getByText("Half of it works.").waitFor();
  await conversation.getByRole("button", { name: /^Ran wc -l limiter.ts/ }).click();
  // `wc -l` counts line breaks, and the file made above has exactly one.
  await conversation.getByText("1 limiter.ts\ncounted").waitFor();
  await conversation.getByText("+const key = request.tenant").waitFor();
  const rows = () => conversation.locator(".prompt, .answer, .work-heading").allTextContents();
  // The turn is still open, so the last row may yet change and is left out on both sides of the
  // comparison.
  const before = (await rows()).slice(0, -1);

  await page.reload();
  await conversation.getByText("Half of it works.").waitFor();
  await conversation.getByText("Thinking...").waitFor();
  expect((await rows()).slice(0, -1)).toEqual(before);
  rest.resolve();
  await conversation.getByText("Now all of it works.").waitFor();
  await expect.poll(() => conversation.getByText("Thinking...").count()).toBe(0);

  const first = conversation.locator(".prompt", { hasText: "Plan the limits" });
  await first.hover();
  await first.getByRole("button", { name: "Fork from this prompt" }).click();
  await page.locator(".thread-row.is-active", { hasText: "(fork)" }).waitFor();
  // Of the whole conversation the fork shows just this prompt; the plan and what was built from it
  // stay in the first thread.
  await expect.poll(rows).toEqual(["Plan the limits"]);
  expect(await page.locator(".activity-log").count()).toBe(0);
});
