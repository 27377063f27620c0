/*
 * Edits one project's settings in a draft that is handed to the projects controller only on Save.
 * The outer component waits for both the project and its settings; the editor then copies them
 * into the draft, and the general, environment and link panels change it through callbacks. Moving
 * to another workspace and removing the project skip the draft and take effect through the
 * controller at once. One `useWork` serves the whole dialog, so failures from these actions appear
 * in the same place.
 */
import { KeyRound, Link, Plus, Settings2, Sparkles, Trash2 } from "lucide-react";
import { type ReactNode, useState } from "react";
import { workspaceColorPalette } from "../../shared/colors.ts";
import { DEFAULT_COLOR } from "../../shared/defaults.ts";
import { formatEnvVars } from "../../shared/envText.ts";
import type { Project, ProjectSettings as Settings, WebLink } from "../../shared/records/index.ts";
import { Button, ColorSwatchRow, Field, IconButton, Select, Tabs, TextArea, TextField } from "../../ui/index.ts";
import type { ProjectSettingsDraft } from "../app.ts";
import { useApp } from "../app.ts";
import { Refusal } from "../controllers/refusal.ts";
import { useRecord, useSlice } from "../state/store.ts";
import { FormDialog, Section } from "./FormDialog.tsx";
import { ProjectSkills } from "./ProjectSkills.tsx";
import { useWork, type Work } from "./useWork.ts";
import "./project-settings.css";

/**
 * Also the values that a refusal's `place` is taken for when saving fails, so renaming a tab here
 * affects the code that raises those refusals.
 */
type TabId = "general" | "env" | "links" | "skills";

const tabs: { value: TabId; label: string; icon: ReactNode }[] = [
  { value: "general", label: "General", icon: <Settings2 /> },
  { value: "env", label: "Environment", icon: <KeyRound /> },
  { value: "links", label: "Web Links", icon: <Link /> },
  { value: "skills", label: "Skills", icon: <Sparkles /> },
];

/** As many links as the header has room for; the core drops the rest. */
const MAX_WEB_LINKS = 8;

/**
 * Random rather than counted, so a new link cannot take an id such as "link-2" that `startDraft`
 * gave to another.
 */
const newLinkId = () => `link-${crypto.randomUUID()}`;

/**
 * Copies the stored values into the form's shape, leaving the records themselves untouched. The
 * link editor finds links by id, so a blank id is replaced by one made from the position: the
 * third link gets "link-3". An empty color becomes the default so that the swatches have a value.
 */
function startDraft({ name, color, workspaceId }: Project, { envVars, webLinks }: Settings) {
  return {
    name,
    color: color || DEFAULT_COLOR,
    workspaceId,
    envText: formatEnvVars(envVars),
    webLinks: webLinks.map((link, index) => ({ ...link, id: link.id.trim() || `link-${index + 1}` })),
  };
}

/** Waits for what it edits: `ProjectsController.openSettings` loads it first. */
export function ProjectSettings({ projectId, onClose }: { projectId: string; onClose(): void }) {
  const { stores } = useApp();
  const project = useSlice(stores.catalog, ({ projects }) => projects.find(({ id }) => id === projectId));
  const settings = useRecord(stores.projects, projectId, (ui) => ui.settings);
  // Mounting the editor only now matters, because it reads the settings just once, for its first
  // draft. The same condition takes the dialog's contents away as soon as the catalog no longer
  // has the project, so removal needs no `onClose`.
  return project && settings && <Editor project={project} settings={settings} onClose={onClose} />;
}

function Editor({ project, settings, onClose }: { project: Project; settings: Settings; onClose(): void }) {
  const { projects, stores } = useApp();
  // Read from the store and not from `work`, so a removal still under way shows even after the
  // dialog was closed and opened again.
  const removing = useRecord(stores.projects, project.id, (ui) => ui.removing ?? false);
  const work = useWork();
  const { isRunning, error, run } = work;
  // The tab is also the key of the panel, so changing it mounts a new panel and drops any state
  // held inside the old one. The draft lives out here and survives the change.
  const [tab, setTab] = useState<TabId>("general");
  // The initializer runs for the first render only. Later changes to the project or its settings
  // in the stores therefore do not overwrite what the user has typed.
  const [draft, setDraft] = useState<ProjectSettingsDraft>(() => startDraft(project, settings));
  // Merges into the latest draft rather than the rendered one, so two edits before the next render
  // both count. Fields that `change` leaves out keep their values.
  const edit = (change: Partial<ProjectSettingsDraft>) => setDraft((before) => ({ ...before, ...change }));
  const saving = isRunning("save");

  // Closes on success. A `Refusal` that names a place brings up that tab, so the user sees the
  // field at fault beside the error: "env" opens Environment from wherever Save was pressed. Other
  // failures leave the tab as it is. The cast is unchecked, and a place that is no `TabId` would
  // match no panel.
  async function save() {
    const failed = await run("save", "Project settings save failed: ", () => projects.saveSettings(project.id, draft));
    if (!failed) onClose();
    else if (failed instanceof Refusal && failed.place) setTab(failed.place as TabId);
  }

  return (
    <FormDialog
      title="Project Settings"
      size="large"
      className="project-settings"
      error={error}
      onClose={onClose}
      footerStart={
        <Button
          size="large"
          kind="danger"
          busy={removing}
          onClick={() => run("remove", "Project remove failed: ", () => projects.remove(project.id))}
        >
          {removing ? "Removing..." : "Remove Project"}
        </Button>
      }
      footer={
        <>
          <Button size="large" disabled={removing} onClick={onClose}>
            Cancel
          </Button>
          <Button size="large" kind="primary" busy={saving} disabled={removing} onClick={save}>
            Save
          </Button>
        </>
      }
    >
      <div className="project-settings-tabs">
        <Tabs label="Project settings" look="side" tabs={tabs} value={tab} onChange={setTab} />
        {/* What is typed while a save runs would be gone with the dialog. */}
        <div key={tab} role="tabpanel" className="project-settings-panel" inert={saving}>
          {tab === "general" && <General project={project} draft={draft} edit={edit} run={run} />}
          {tab === "env" && <Environment draft={draft} edit={edit} />}
          {tab === "links" && <WebLinks links={draft.webLinks} onChange={(webLinks) => edit({ webLinks })} />}
          {tab === "skills" && <ProjectSkills project={project} work={work} />}
        </div>
      </div>
    </FormDialog>
  );
}

/**
 * Panels hold no copy of the draft: they show what they are given and pass back only the fields
 * that changed.
 */
interface PanelProps {
  draft: ProjectSettingsDraft;
  edit(change: Partial<ProjectSettingsDraft>): void;
}

/**
 * Name, color and the selected workspace go into the draft, but Move Workspace acts at once,
 * without Save. It uses the editor's `run`, so its error shows in the dialog.
 */
function General({ project, draft, edit, run }: PanelProps & { project: Project; run: Work["run"] }) {
  const { projects, stores } = useApp();
  const workspaces = useSlice(stores.catalog, (catalog) => catalog.workspaces);
  // The draft holds the selection and `project` holds the workspace in force. While the two are
  // equal the move button is disabled; it becomes so again once the catalog shows the move.
  const { workspaceId } = draft;
  return (
    <Section title="Project">
      <Field label="Project name" hint={<code>{project.path}</code>}>
        <TextField autoFocus placeholder="Project name" value={draft.name} onChange={(name) => edit({ name })} />
      </Field>
      <Section title="Folder color">
        <ColorSwatchRow
          label="Project color"
          swatchLabel="Set project color"
          colors={workspaceColorPalette}
          value={draft.color}
          onChange={(color) => edit({ color })}
        />
      </Section>
      <Section title="Workspace">
        <div className="form-row">
          <Select
            label="Workspace"
            value={workspaceId}
            options={workspaces.map(({ id, name }) => ({ value: id, label: name }))}
            onChange={(id) => edit({ workspaceId: id })}
          />
          <Button
            size="large"
            disabled={workspaceId === project.workspaceId}
            onClick={() =>
              run("move", "Move workspace failed: ", () => projects.moveToWorkspace(project.id, workspaceId))
            }
          >
            Move Workspace
          </Button>
        </div>
      </Section>
    </Section>
  );
}

/**
 * The draft keeps the raw text, so half-typed lines stay as they are while editing. The text is
 * built from the stored variables each time the editor opens, which leaves no place for comments.
 */
function Environment({ draft, edit }: PanelProps) {
  return (
    <Section title="Environment Variables" className="project-settings-env">
      <TextArea
        mono
        aria-label="Environment variables"
        placeholder={"API_URL=http://localhost:8080\nLOG_LEVEL=debug"}
        value={draft.envText}
        onChange={(envText) => edit({ envText })}
      />
      <p className="form-note">
        One KEY=value per line, for the agents and actions of this project. Comments are not kept.
      </p>
    </Section>
  );
}

/**
 * Hands over a complete new list for each edit, addition or removal. Adding is not stopped at the
 * limit: from the ninth link on, a note says which ones are kept.
 */
function WebLinks({ links, onChange }: { links: WebLink[]; onChange(links: WebLink[]): void }) {
  // Replaces just the link with this id and keeps the order. For links "a" and "b", changing the
  // name of "b" passes on "a" as the same object and a copy of "b" with its URL unchanged.
  const change = (id: string, values: Partial<WebLink>) =>
    onChange(links.map((link) => (link.id === id ? { ...link, ...values } : link)));
  return (
    <Section title="Header Web Links" className="project-settings-links">
      {links.map(({ id, name, url }) => (
        <div key={id} className="form-row project-settings-link">
          <TextField
            aria-label="Name"
            placeholder="Name"
            value={name}
            onChange={(text) => change(id, { name: text })}
          />
          <TextField
            aria-label="URL"
            placeholder="https://docs.example.com"
            value={url}
            onChange={(text) => change(id, { url: text })}
          />
          <IconButton
            label="Remove web link"
            size="large"
            onClick={() => onChange(links.filter((link) => link.id !== id))}
          >
            <Trash2 />
          </IconButton>
        </div>
      ))}
      {links.length > MAX_WEB_LINKS && <p className="form-note">Only the first {MAX_WEB_LINKS} links are kept.</p>}
      <div>
        <Button onClick={() => onChange([...links, { id: newLinkId(), name: "", url: "" }])}>
          <Plus />
          Add web link
        </Button>
      </div>
    </Section>
  );
}
