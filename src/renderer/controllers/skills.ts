/*
 * Creates, opens, saves and switches skill documents, working between the bridge and the project,
 * settings and editor stores. Creating checks that the path is free, writes a starter document,
 * lists it and hands it to edit; saving writes the editor's text and lists it the same way.
 * Unsaved changes are simply a text that differs from savedText, and edit asks before it drops
 * them. Lists change in the store first and are reloaded from the core afterwards.
 */
import type { SkillInfo } from "../../shared/records/index.ts";
import {
  describeSkill,
  findSkillOwner,
  isSamePath,
  newSkillDocument,
  projectSkillFile,
  quoteFrontMatterDescription,
} from "../../shared/skillDocuments.ts";
import { askConfirm } from "../../ui/index.ts";
import type { App, SkillsController } from "../app.ts";
import { joinCalls } from "./joinCalls.ts";
import { Refusal } from "./refusal.ts";

export function createSkills(app: App): SkillsController {
  const { api, stores } = app;
  const { projects, skillEditor: editor } = stores;
  // Number of the latest call to edit that went on to read, by which a slower, earlier read finds
  // out that it is outdated.
  let lastOpened = 0;

  const reload = (projectId: string | undefined) =>
    projectId ? app.load.projectSkills(projectId) : app.load.settings();

  function showEnabled(path: string, enabled: boolean, projectId: string | undefined) {
    const change = (skills: SkillInfo[]) =>
      skills.map((skill) => (skill.path === path ? { ...skill, enabled } : skill));
    // A project list that isn't loaded stays undefined and doesn't turn into an empty one.
    if (projectId) projects.patch(projectId, ({ skills }) => ({ skills: skills && change(skills) }));
    else stores.settings.set(({ appSkills }) => ({ appSkills: change(appSkills) }));
  }

  /** Lists a written document at once; Codex, who knows them all, takes a while to answer. */
  function list(path: string, content: string) {
    // A path that belongs to no project counts as an app skill, which is not added here but
    // appears with the reload.
    const owner = findSkillOwner(stores.catalog.get().projects, path);
    if (owner) {
      projects.patch(owner.id, ({ skills = [] }) =>
        skills.some((skill) => isSamePath(skill.path, path))
          ? {}
          : { skills: [...skills, describeSkill(path, content)] },
      );
    }
    void app.report(`${owner ? "Project" : "App"} skill refresh failed: `, reload(owner?.id));
  }

  /** A list can be old or missing, and writing replaces: only the disk says whether a document is new. */
  async function exists(path: string): Promise<boolean> {
    try {
      await api.skills.readDocument({ path });
      return true;
    } catch (error) {
      // Any other failure, such as a document that is too large, is passed on, so create stops
      // before it writes.
      if (String(error).includes("ENOENT")) return false;
      throw error;
    }
  }

  const controller: SkillsController = {
    async setEnabled(path, enabled, projectId) {
      showEnabled(path, enabled, projectId);
      try {
        await api.skills.setEnabled({ path, enabled, ...(projectId && { projectId }) });
      } catch (error) {
        // Puts back the opposite of what was asked for. The reload stands outside the try, so its
        // failure doesn't undo a switch that the core accepted.
        showEnabled(path, !enabled, projectId);
        throw error;
      }
      await reload(projectId);
    },

    create: joinCalls(async (projectId, name) => {
      if (!name.trim()) throw new Refusal("Skill create failed: Skill name is required.");
      const project = stores.catalog.get().projects.find(({ id }) => id === projectId);
      if (!project?.path) throw new Error("Project path not found.");
      const file = projectSkillFile(project.path, name);
      if (!file) throw new Error("Skill name must include letters or numbers.");
      const { path, slug } = file;
      const listed = projects.of(projectId).skills?.some((skill) => isSamePath(skill.path, path));
      // The disk is asked only when the list doesn't already have the path.
      if (listed || (await exists(path))) throw new Error(`A skill already exists at ${path}.`);
      const content = newSkillDocument(slug);
      await api.skills.writeDocument({ path, content });
      list(path, content);
      // Opening goes through the usual question about unsaved changes. If the person declines, the
      // new skill is still written and listed.
      await controller.edit(path);
    }),

    async edit(path) {
      const { path: open, text, savedText } = editor.get();
      if (text !== savedText) {
        // Opening the same document again keeps what was typed, without a question.
        if (isSamePath(open, path)) return;
        const agreed = await askConfirm({
          title: "Discard changes?",
          message: `What you changed in ${open} is not saved.`,
          confirmLabel: "Discard",
          danger: true,
        });
        if (!agreed) return;
      }
      // With A and then B opened, the turns are 1 and 2. If A is read last, it finds lastOpened at
      // 2 and leaves B in the editor.
      const turn = ++lastOpened;
      const { content } = await api.skills.readDocument({ path });
      if (turn === lastOpened) editor.set({ path, text: content, savedText: content });
    },

    setText: (text) => editor.set({ text }),

    async save() {
      const { path, text, saving } = editor.get();
      if (!path || saving) return;
      const { content, changed } = quoteFrontMatterDescription(text);
      if (changed) app.log("Skill save note: auto-quoted description field for valid YAML frontmatter.");
      // The editor gets the quoted text as well, so that it equals savedText after the write.
      editor.set({ text: content, saving: true });
      try {
        await api.skills.writeDocument({ path, content });
        // Another document may be open by now, or more typed.
        editor.set((state) => (state.path === path ? { savedText: content } : {}));
        app.log(`Skill saved: ${path}`);
        list(path, content);
      } finally {
        // Also runs when the write fails; savedText is then unchanged and the text still counts as
        // unsaved.
        editor.set({ saving: false });
      }
    },
  };
  return controller;
}
