/*
 * Takes one project through its whole life in the running application: cloned over HTTP, given a
 * skill, removed. The page is clicked through as a user would, while the API and the files on disk
 * tell what came of it. The steps lean on one another: the skill is written into the clone, and
 * the last check finds it there after the project is gone from the list.
 */
import { readFileSync, statSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startApplication } from "./support/application.ts";
import { git, makeRepository, temporaryFolder } from "./support/repositories.ts";

/** Serves a folder's files, which is all that git needs to clone from it. */
async function serve(folder: string): Promise<string> {
  const server = createServer((request, response) => {
    // Only the path counts: git first asks for `/.git/info/refs?service=git-upload-pack`, which is
    // answered with the file `.git/info/refs`.
    const file = join(folder, new URL(request.url!, "http://localhost").pathname);
    const found = statSync(file, { throwIfNoEntry: false })?.isFile();
    response.writeHead(found ? 200 : 404).end(found ? readFileSync(file) : undefined);
  });
  await new Promise<void>((done) => server.listen(0, "127.0.0.1", done));
  onTestFinished(() => void server.close());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

test("a repository is cloned, given a skill that Codex knows, and removed without losing a file", async () => {
  const app = await startApplication();
  onTestFinished(() => app.close());
  const { api, page } = app;
  const source = makeRepository({ "README.md": "Cloned.\n" });
  // Writes the lists of refs and packs that git reads when the server is no git program but hands
  // out plain files; without them the clone finds no branches.
  git(source, "update-server-info");
  const directory = temporaryFolder();
  await api.settings.set({ defaultProjectDirectory: directory });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const dialogClosed = () => page.getByRole("dialog").waitFor({ state: "detached" });

  await button("Add project").click();
  await page.getByRole("menuitem", { name: "Import Project" }).click();
  await page.getByPlaceholder("Search local repos or paste git URL").fill(`${await serve(source)}/.git`);
  await page.keyboard.press("Enter");
  await dialogClosed();
  const [project] = await api.projects.list();
  expect(readFileSync(join(project!.path, "README.md"), "utf8")).toBe("Cloned.\n");

  await page.getByText(project!.name, { exact: true }).first().hover();
  await button("Project settings").click();
  await page.getByRole("tab", { name: "Skills" }).click();
  await page.getByPlaceholder("new-skill-name").fill("Release Notes");
  await button("Add Skill").click();
  // The second colon belongs to the description, which must come back whole as "Notes: short
  // ones".
  await page.getByLabel("Skill document").fill("---\nname: release-notes\ndescription: Notes: short ones\n---\n");
  await button("Save Skill").click();
  await page.getByText("Saved.").waitFor();
  await page.getByRole("switch", { name: "release-notes" }).click();
  const skillOfCodex = async () => {
    const skills = await api.skills.list({ projectId: project!.id });
    return skills.find(({ name }) => name === "release-notes");
  };
  await expect.poll(skillOfCodex, { timeout: 20_000 }).toMatchObject({
    description: "Notes: short ones",
    enabled: false,
    scope: "repo",
  });

  await button("Remove Project").click();
  await button("Remove").click();
  await dialogClosed();
  expect(await api.projects.list()).toEqual([]);
  // Untracked is only the folder that holds the new skill; README.md is still there unchanged, or
  // it would be listed as well.
  expect(git(project!.path, "status", "--short")).toBe("?? .agents/");
});
