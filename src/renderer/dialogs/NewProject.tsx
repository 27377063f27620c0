/*
 * Collects a name, a repository structure and optional templates, and hands them to the projects
 * controller as one request. The form component owns these values, while the template picker gets
 * the chosen ids and reports a new list for each change. Structure and templates depend on each
 * other: a single app takes at most one template, a monorepo several. While creation runs the
 * controls for structure and templates are disabled and the dialog cannot be closed; failure
 * leaves it open with its error.
 */
import { ChevronRight } from "lucide-react";
import { useState } from "react";
import { projectTemplates, sanitizeProjectName } from "../../shared/projectNames.ts";
import { Button, classes, Field, TextField } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import { FormDialog, Section } from "./FormDialog.tsx";
import { useWork } from "./useWork.ts";
import "./new-project.css";

/**
 * The set drops repeats and keeps the order of first appearance: templates in languages A, B, A
 * give All, A, B. "All" is no language but the choice that turns the filter off.
 */
const languages = ["All", ...new Set(projectTemplates.map((template) => template.language))];

/**
 * Looked up by template id. A template without an entry here still gets its card, with nothing in
 * the hint line.
 */
const templateHints: Record<string, string> = {
  nextjs: "Choose when you want a modern web app with SSR/SSG and routing out of the box.",
  electron: "Choose when you want a desktop app with native windowing and local system access.",
};

export function NewProject({ onClose }: { onClose(): void }) {
  const { projects, stores } = useApp();
  const directory = useSlice(stores.settings, ({ current }) => current.defaultProjectDirectory);
  const { busy: creating, error, run } = useWork();
  const [name, setName] = useState("");
  const [monorepo, setMonorepo] = useState(false);
  const [templateIds, setTemplateIds] = useState<string[]>([]);

  async function create() {
    // Enter in the name field calls this directly, past the button's disabled state, so a second
    // request has to be stopped here.
    if (creating) return;
    const request = { name, monorepo, templateIds };
    // The request was put together before the wait, so typing during creation does not alter it. A
    // truthy result means failure and keeps the dialog open.
    const failed = await run("create", "Create project failed: ", () => projects.createNew(request));
    if (!failed) onClose();
  }

  // Going back to a single app keeps only the template chosen first: ["nextjs", "electron"]
  // becomes ["nextjs"]. Returning to a monorepo does not bring the second one back.
  function chooseStructure(several: boolean) {
    setMonorepo(several);
    if (!several) setTemplateIds(templateIds.slice(0, 1));
  }

  // Dismissing the dialog is ignored while `creating` is true, and Cancel is disabled for the same
  // time. The Create button asks for a name that still has something left after
  // `sanitizeProjectName`, so typed text alone may not be enough.
  return (
    <FormDialog
      title="New Project"
      error={error}
      onClose={() => creating || onClose()}
      footer={
        <>
          <Button size="large" disabled={creating} onClick={onClose}>
            Cancel
          </Button>
          <Button size="large" kind="primary" busy={creating} disabled={!sanitizeProjectName(name)} onClick={create}>
            {creating ? "Creating..." : "Create"}
          </Button>
        </>
      }
    >
      <Field
        label="Project name"
        hint={
          <>
            In <code>{directory}</code>
          </>
        }
      >
        <TextField
          autoFocus
          placeholder="my-project"
          value={name}
          onChange={setName}
          onKeyDown={(event) => {
            // An Enter that ends input method composition belongs to the text and must not create
            // the project.
            if (event.key !== "Enter" || event.nativeEvent.isComposing) return;
            event.preventDefault();
            void create();
          }}
        />
      </Field>
      <Section title="Repository Structure">
        <div className="form-row">
          <Choice chosen={!monorepo} disabled={creating} onChoose={() => chooseStructure(false)}>
            Single App Repo
          </Choice>
          <Choice chosen={monorepo} disabled={creating} onChoose={() => chooseStructure(true)}>
            Monorepo
          </Choice>
        </div>
        <p className="form-note">
          {monorepo
            ? "Choose monorepo when you expect multiple apps/packages in one repo with shared dependencies."
            : "Choose single app when you want the simplest setup for one product with minimal tooling overhead."}
        </p>
      </Section>
      <Templates chosen={templateIds} several={monorepo} disabled={creating} onChange={setTemplateIds} />
    </FormDialog>
  );
}

/**
 * The list is owned by the parent, so the picker never changes it in place and always hands over a
 * new array.
 */
interface TemplatesProps {
  /** In the order in which they were chosen. */
  chosen: string[];
  /** Whether more than one can be. */
  several: boolean;
  disabled: boolean;
  onChange(ids: string[]): void;
}

function Templates({ chosen, several, disabled, onChange }: TemplatesProps) {
  const [open, setOpen] = useState(false);
  const [language, setLanguage] = useState("All");
  // Follows the order of choice, not that of the cards, and shows the bare id if no template has
  // it. The language filter plays no part, so a chosen template is still named when its card is
  // filtered out.
  const labels = chosen.map((id) => projectTemplates.find((template) => template.id === id)?.label ?? id);

  // Pressing a chosen card takes it out, so even a single app can go back to no template.
  // Otherwise a monorepo appends the id, while a single app replaces what was there: with "nextjs"
  // chosen, pressing "electron" gives ["electron"].
  function toggle(id: string) {
    if (chosen.includes(id)) onChange(chosen.filter((other) => other !== id));
    else onChange(several ? [...chosen, id] : [id]);
  }

  // The cards stay in the page when folded away, which leaves the region there for its styles to
  // open and close. `inert` then keeps its buttons out of reach of keyboard and pointer, and
  // `aria-hidden` keeps them from screen readers.
  return (
    <section className="templates">
      <div className="form-row">
        <Button disabled={disabled} aria-expanded={open} onClick={() => setOpen(!open)}>
          <ChevronRight className={classes("templates-chevron", open && "is-open")} />
          {open ? "Hide templates" : "Add a template"}
        </Button>
        {chosen.length > 0 && <span>Selected: {labels.join(", ")}</span>}
      </div>
      <p className="form-note">
        Templates are optional. Start blank or add one now and we will scaffold best-practice defaults.
      </p>
      <div className={classes("templates-region", open && "is-open")} aria-hidden={!open} inert={!open}>
        <div>
          <div className="form-row">
            {languages.map((one) => (
              <Choice key={one} small chosen={one === language} disabled={disabled} onChoose={() => setLanguage(one)}>
                {one}
              </Choice>
            ))}
          </div>
          <div className="template-cards">
            {projectTemplates
              .filter((template) => language === "All" || template.language === language)
              .map(({ id, label, description }) => (
                <button
                  key={id}
                  type="button"
                  className={classes("template-card", chosen.includes(id) && "is-selected")}
                  aria-pressed={chosen.includes(id)}
                  disabled={disabled}
                  onClick={() => toggle(id)}
                >
                  <strong>{label}</strong>
                  <span>{description}</span>
                  <small>{templateHints[id]}</small>
                </button>
              ))}
          </div>
        </div>
      </div>
    </section>
  );
}

interface ChoiceProps {
  chosen: boolean;
  small?: boolean;
  disabled: boolean;
  onChoose(): void;
  children: string;
}

/**
 * One toggle of a group, used for the structure and, in small, for the languages. It keeps no
 * state: the parent decides which is chosen, and `aria-pressed` tells assistive technology what
 * the look tells the eye.
 */
function Choice({ chosen, small, disabled, onChoose, children }: ChoiceProps) {
  return (
    <Button
      kind={chosen ? "outline" : "quiet"}
      size={small ? "small" : "normal"}
      active={chosen}
      aria-pressed={chosen}
      disabled={disabled}
      onClick={onChoose}
    >
      {children}
    </Button>
  );
}
