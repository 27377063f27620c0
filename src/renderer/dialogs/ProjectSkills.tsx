import { Pencil, Plus, RefreshCw } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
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
  const busy = isRunning("add") || isRunning("refresh");
  const skills = skillsOfProject(known ?? [], project.path);

  const refresh = useCallback(
    () => run("refresh", "Skill refresh failed: ", () => load.projectSkills(project.id)),
    [load, project.id, run],
  );
  const neverLoaded = !known;
  useEffect(() => {
    if (neverLoaded) void refresh();
  }, [neverLoaded, refresh]);

  async function add() {
    if (!(await run("add", "Skill create failed: ", () => controller.create(project.id, name)))) setName("");
  }

  return (
    <>
      <Section title="Skills">
        <div className="form-row">
          <TextField aria-label="Skill name" placeholder="new-skill-name" value={name} onChange={setName} />
          <Button size="large" busy={isRunning("add")} disabled={busy} onClick={add}>
            <Plus />
            Add Skill
          </Button>
          <Button size="large" kind="quiet" busy={isRunning("refresh")} disabled={busy} onClick={refresh}>
            <RefreshCw />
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
          <SkillCard key={skill.path} skill={skill} projectId={project.id} work={work} />
        ))}
      </Section>
      <SkillEditor />
    </>
  );
}

function SkillCard({ skill, projectId, work }: { skill: SkillInfo; projectId: string; work: Work }) {
  const { skills } = useApp();
  const { path, name, description, enabled } = skill;
  const { isRunning, run } = work;
  return (
    <article className="skill-card">
      <header>
        <strong>{name}</strong>
        <SettingsToggle
          className="settings-toggle-btn-compact"
          label={name}
          enabled={enabled}
          disabled={isRunning(path)}
          onToggle={(on) => run(path, "Skill toggle failed: ", () => skills.setEnabled(path, on, projectId))}
        />
      </header>
      <code title={path}>{path}</code>
      <p>{description}</p>
      <Button size="small" kind="quiet" onClick={() => run("edit", "Open skill failed: ", () => skills.edit(path))}>
        <Pencil />
        Edit SKILL.md
      </Button>
    </article>
  );
}
