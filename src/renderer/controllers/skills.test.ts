/*
 * Runs the skills controller inside a whole app on a fake bridge, with a map from path to text
 * standing in for the disk. Each test begins with two documents and one project, and swaps single
 * bridge answers to bring about failures or to hold a call open. The results are read from the
 * map, the project's skill list and the editor store.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { SkillInfo } from "../../shared/records/index.ts";
import { askConfirm } from "../../ui/index.ts";
import type { App } from "../app.ts";
import { createApp } from "../createApp.ts";
import { createFakeBridge, type FakeBridge, memoryStorage } from "../testing/fakeBridge.ts";
import { makeProject } from "../testing/sampleWorld.ts";
import { readWindowMode } from "../windowMode.ts";

// The rest of the UI module stays real; only the question is mocked, so each test decides what the
// person answers.
vi.mock(import("../../ui/index.ts"), async (original) => ({ ...(await original()), askConfirm: vi.fn() }));

const folder = "/home/ada/code/p/.agents/skills";
let files: Map<string, string>;
let bridge: FakeBridge;
let app: App;

beforeEach(() => {
  files = new Map([
    [`${folder}/taken/SKILL.md`, "Written by somebody."],
    [`${folder}/other/SKILL.md`, "Another."],
  ]);
  bridge = createFakeBridge({
    skills: {
      readDocument({ path }) {
        const content = files.get(path);
        // The controller tells a missing file from other failures by the ENOENT in the message, so
        // the fake has to word it this way.
        if (content === undefined) throw new Error(`ENOENT: no such file or directory, open '${path}'`);
        return { content };
      },
      writeDocument({ path, content }) {
        files.set(path, content);
        return { ok: true };
      },
    },
  });
  app = createApp({ mode: readWindowMode(""), api: bridge.api, storage: memoryStorage() });
  app.stores.catalog.set({ projects: [makeProject("p")] });
});

const editor = () => app.stores.skillEditor.get();
const listed = () => app.stores.projects.of("p").skills?.map(({ name, description }) => [name, description]);

test("a new skill is written, listed and opened while Codex still thinks about its list", async () => {
  await app.skills.create("p", " My Skill!! ");
  const path = `${folder}/my-skill/SKILL.md`;
  expect(files.get(path)).toMatch(/^---\nname: my-skill\ndescription: "TODO: short description"\n---\n/);
  // The entry is described from the text just written, so it has the placeholder description from
  // the new document's front matter.
  expect(listed()).toEqual([["my-skill", "TODO: short description"]]);
  expect(editor()).toMatchObject({ path, text: files.get(path) });
});

test("a skill never replaces a document, listed or not, readable or not", async () => {
  await expect(app.skills.create("p", "taken")).rejects.toThrow(`A skill already exists at ${folder}/taken/SKILL.md.`);
  // A document that exists but can't be read must stop the creation too. Taking this failure for a
  // free path would overwrite it.
  bridge.answer({ skills: { readDocument: () => Promise.reject(new Error("Skill document is too large.")) } });
  await expect(app.skills.create("p", "taken")).rejects.toThrow("too large");
  // The name leaves nothing to build a path from, so this fails before the read that would now be
  // rejected.
  await expect(app.skills.create("p", "!?")).rejects.toThrow("Skill name must include letters or numbers.");
  expect(files.get(`${folder}/taken/SKILL.md`)).toBe("Written by somebody.");
});

test("another document takes the place of unsaved changes only when the person agrees", async () => {
  await app.skills.edit(`${folder}/taken/SKILL.md`);
  app.skills.setText("Typed");
  vi.mocked(askConfirm).mockResolvedValueOnce(false);
  await app.skills.edit(`${folder}/other/SKILL.md`);
  expect(editor().text).toBe("Typed");
  vi.mocked(askConfirm).mockResolvedValueOnce(true);
  await app.skills.edit(`${folder}/other/SKILL.md`);
  expect(editor().text).toBe("Another.");
});

test("what is typed while a document is saved stays, and stays unsaved", async () => {
  // Holds the write open, so that the second text falls between its start and its end.
  const written = Promise.withResolvers<{ ok: boolean }>();
  await app.skills.edit(`${folder}/taken/SKILL.md`);
  bridge.answer({ skills: { writeDocument: () => written.promise } });
  app.skills.setText("One");
  // Not awaited yet: save runs up to the write in this call, so it has already taken "One" when
  // the next line changes the text.
  const saving = app.skills.save();
  app.skills.setText("One two");
  written.resolve({ ok: true });
  await saving;
  // savedText is what was written, not what is in the editor now. The two differ, which is what
  // marks the document as unsaved.
  expect(editor()).toMatchObject({ text: "One two", savedText: "One", saving: false });
});

test("a switch answers at once and goes back when the core refuses", async () => {
  const skill: SkillInfo = { name: "s", path: "/s", description: "", enabled: true, scope: "repo" };
  const answer = Promise.withResolvers<{ ok: boolean }>();
  app.stores.projects.patch("p", { skills: [skill] });
  bridge.answer({ skills: { setEnabled: () => answer.promise } });
  const enabled = () => app.stores.projects.of("p").skills![0]!.enabled;
  const switching = app.skills.setEnabled("/s", false, "p");
  // Checked before the core has answered, so the value can only come from the change made up
  // front.
  expect(enabled()).toBe(false);
  answer.reject(new Error("no"));
  await expect(switching).rejects.toThrow("no");
  expect(enabled()).toBe(true);
});
