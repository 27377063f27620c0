/*
 * Lists the skills that belong to one project's path and lets the user add, reload, switch and
 * open them. The list is read from the project's record in the store, and a record without one
 * starts a load when the section appears. Requests go through the `work` handed in by the caller,
 * so their busy state and last error are shared with whatever else uses that object. Adding or
 * opening a skill ends in the SkillEditor below the section, which takes its document from the
 * store and gets only a ref from here.
 */
import { Pencil, Plus, RefreshCw } from "lucide-react";
import { useCallback, useEffect, useRef, useState } from "react";
import type { Project, SkillInfo } from "../../shared/records/index.ts";
import { skillsOfProject } from "../../shared/skillDocuments.ts";
import { Button, SettingsToggle, TextField } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord } from "../state/store.ts";
import { Section } from "./FormDialog.tsx";
import { SkillEditor } from "./SkillEditor.tsx";
import type { Work } from "./useWork.ts";

/** The skills in a project's own folder. What is done here is done at once, whatever becomes of the dialog. */
export function ProjectSkills({ project, work }: { project: Project; work: Work }) {
  const { load, skills: controller, stores } = useApp();
  const known = useRecord(stores.projects, project.id, (ui) => ui.skills);
  const { isRunning, run } = work;
  const [name, setName] = useState("");
  const skills = skillsOfProject(known ?? [], project.path);

  const refresh = useCallback(
    () => run("refresh", "Skill refresh failed: ", () => load.projectSkills(project.id)),
    [load, project.id, run],
  );
  // An empty list is truthy and counts as loaded, so a project without skills is not asked for
  // again on every visit.
  const neverLoaded = !known;
  // After a failed load `neverLoaded` stays true, but the effect does not run again as long as
  // `refresh` keeps its identity, which needs a stable `run`. Without the useCallback above, a
  // failure would load again on every render.
  useEffect(() => {
    if (neverLoaded) void refresh();
  }, [neverLoaded, refresh]);

  const editor = useRef<HTMLTextAreaElement>(null);
  // SkillEditor draws no textarea while no document is open, so the ref can still be null here;
  // the next frame gives React time to draw it. Focusing without scrolling leaves the position to
  // scrollIntoView alone.
  const goToEditor = () =>
    requestAnimationFrame(() => {
      editor.current?.focus({ preventScroll: true });
      editor.current?.scrollIntoView({ block: "center" });
    });

  async function add() {
    // `run` answers the error, so a truthy answer means failure: the typed name then stays for
    // another try.
    if (await run("add", "Skill create failed: ", () => controller.create(project.id, name))) return;
    setName("");
    goToEditor();
  }

  async function edit(path: string) {
    if (!(await run("edit", "Open skill failed: ", () => controller.edit(path)))) goToEditor();
  }

  return (
    <>
      <Section title="Skills">
        <div className="form-row">
          <TextField aria-label="Skill name" placeholder="new-skill-name" value={name} onChange={setName} />
          <Button size="large" busy={isRunning("add")} disabled={isRunning("refresh")} onClick={add}>
            {!isRunning("add") && <Plus />}
            Add Skill
          </Button>
          <Button size="large" kind="quiet" busy={isRunning("refresh")} disabled={isRunning("add")} onClick={refresh}>
            {!isRunning("refresh") && <RefreshCw />}
            Refresh
          </Button>
        </div>
        <p className="form-note">
          Creates project skills at <code>.agents/skills/&lt;name&gt;/SKILL.md</code>.
        </p>
        {skills.length === 0 && !isRunning("refresh") && (
          <p className="form-note">No project-scoped skills found for this repository.</p>
        )}
        {skills.map((skill) => (
          <SkillCard
            key={skill.path}
            skill={skill}
            projectId={project.id}
            work={work}
            onEdit={() => edit(skill.path)}
          />
        ))}
      </Section>
      <SkillEditor ref={editor} />
    </>
  );
}

interface SkillCardProps {
  skill: SkillInfo;
  projectId: string;
  work: Work;
  onEdit(): void;
}

function SkillCard({ skill, projectId, work, onEdit }: SkillCardProps) {
  const { skills } = useApp();
  const { path, name, description, enabled } = skill;
  const { isRunning, run } = work;

  function toggle(on: boolean) {
    // The path serves as the name of the work, so two skills can be switched at the same time
    // while a second click on the same one is dropped until the first has ended.
    if (!isRunning(path)) void run(path, "Skill toggle failed: ", () => skills.setEnabled(path, on, projectId));
  }

  return (
    <article className="skill-card">
      <header>
        <strong>{name}</strong>
        <SettingsToggle className="settings-toggle-btn-compact" label={name} enabled={enabled} onToggle={toggle} />
      </header>
      <code className="one-line" title={path}>
        {path}
      </code>
      <p>{description}</p>
      <Button size="small" kind="quiet" onClick={onEdit}>
        <Pencil />
        Edit SKILL.md
      </Button>
    </article>
  );
}
