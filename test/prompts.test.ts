// Prompts on their way through the whole application: the real window, the real core, the real codex program.
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "./support/application.ts";
import type { ModelScript } from "./support/modelServer.ts";
import { makeRepository } from "./support/repositories.ts";
import { until } from "./support/windows.ts";

test("prompts are sent, steered, queued, kept over a reload, answered for and stopped, each once", async () => {
  // Holds the first answer back until `resolve` is called, so steering, queuing and the reload all
  // meet a run that is still going.
  const first = Promise.withResolvers<void>();
  const options = ["Old", "New"].map((label) => ({ label, description: `Use the ${label.toLowerCase()} one` }));
  const question = { id: "store", header: "Store", question: "Which store?", options };
  const script: ModelScript = ({ prompt, toolOutputs }) => {
    if (prompt === "First") return [{ wait: first.promise }, "One"];
    // "Third" reaches the model twice. Without tool outputs it is answered by the question; once
    // the user has answered, the output is there and the last line repeats it after "Heard:
    // Third".
    if (prompt === "Third" && toolOutputs.length === 0) {
      return { call: "request_user_input", arguments: { questions: [question] } };
    }
    // This promise never settles, so only Stop can end the run.
    if (prompt === "Fourth") return { wait: new Promise(() => {}) };
    if (prompt === "Fifth") return { fail: "Nothing is left to spend.", status: 400 };
    return `Heard: ${prompt} ${toolOutputs.join()}`;
  };
  const { api, close, model, page } = await startApplication({ script });
  onTestFinished(() => close());
  const { id: projectId } = await api.projects.create({ name: "Atlas", path: makeRepository({ "a.txt": "one\n" }) });
  await api.threads.create({ projectId, title: "Named" });
  await page.reload();

  const text = page.getByRole("textbox", { name: "Prompt" });
  const stop = page.getByRole("button", { name: "Stop current run" });
  const write = async (prompt: string, key = "Enter") => {
    await text.fill(prompt);
    await text.press(key);
  };
  /** What the agent was told in the thread, without the request for its label. */
  const heard = () => model.requests.map(({ prompt }) => prompt).filter((prompt) => prompt.length < 20);

  await write("First");
  // Without this wait the next prompt might find no run to steer.
  await until(() => heard().includes("First"), "the first prompt");
  await text.fill("Second");
  await page.getByRole("button", { name: "Steer active run" }).click();
  await page.getByLabel("Conversation").getByText("Second").waitFor();
  // Enter during a run queues the prompt, while the button above passes it into the run.
  await write("Third");
  await text.fill("Half a thought");

  // Reloaded while the first answer is held back: the queued prompt, the run and the unsent text
  // must all be found again.
  await page.reload();
  await page.getByRole("list", { name: "Queued prompts" }).getByText("Third").waitFor();
  await stop.waitFor();
  await expect.poll(() => text.inputValue()).toBe("Half a thought");
  first.resolve();

  await page.getByText("Which store?").first().waitFor();
  // The button goes by the option's description, the answer by its label: "Use the new one" sends
  // "New".
  await page.getByRole("button", { name: "Use the new one" }).click();
  await page.getByRole("button", { name: "Submit" }).click();
  await page.getByText('Heard: Third {"answers":{"store":{"answers":["New"]}}}').waitFor();
  await page.getByText("User input received: New").waitFor();
  // A prompt sent again by the reload would show up here as one more entry. The second "Third" is
  // the request that carries the answer.
  expect(heard()).toEqual(["First", "Second", "Third", "Third"]);

  await write("Fourth");
  await until(() => heard().includes("Fourth"), "the fourth prompt");
  await stop.click();
  await page.getByRole("button", { name: "Send prompt" }).waitFor();
  await write("Fifth");
  await page.getByText("Codex run failed: Nothing is left to spend.", { exact: true }).waitFor();
  expect(await page.locator(".activity-log").count()).toBe(0);
});
