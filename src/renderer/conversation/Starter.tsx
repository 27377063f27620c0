/*
 * Offers ready-made prompts as buttons, with a few hints on writing below them. A click hands the
 * chosen prompt to the composer that the whole app shares, and asks for focus so that the text can
 * be edited there at once. The component holds no state: the choices are a constant of the module,
 * and the project's name comes in as a prop.
 */
import { Bug, Eraser, FlaskConical, type LucideIcon, Radar } from "lucide-react";
import { KeyCap, tooltip } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import "./starter.css";

/**
 * Only `prompt` reaches the composer; title and description are just shown. The title is also the
 * React key, so no two starters may share one.
 */
const starters: { title: string; description: string; prompt: string; icon: LucideIcon }[] = [
  {
    title: "Repository Risk Scan",
    description: "Get fast orientation on architecture and high-risk areas.",
    prompt: "Summarize this repository and list the top 3 risky areas.",
    icon: Radar,
  },
  {
    title: "Test Failure Triage",
    description: "Run tests, isolate root causes, and produce a fix plan.",
    prompt: "Run tests, explain failures, and propose a minimal fix plan.",
    icon: FlaskConical,
  },
  {
    title: "Dead Code Sweep",
    description: "Identify safe removals and propose focused cleanup diffs.",
    prompt: "Find dead code and suggest safe removals with file-by-file diffs.",
    icon: Eraser,
  },
  {
    title: "Regression Review",
    description: "Audit recent changes and find likely behavior regressions.",
    prompt: "Audit recent changes and call out regressions or missing tests.",
    icon: Bug,
  },
];

/** Stands in a thread without a prompt. A starter goes into the composer and is sent by nobody but the person. */
export function Starter({ projectName }: { projectName: string | undefined }) {
  const { composer } = useApp();
  // The fallback in the first line replaces only a missing name; an empty one would be shown as it
  // is. `icon` is renamed to `Icon` because JSX takes lower-case names for HTML elements.
  return (
    <div className="starter">
      <p className="starter-kicker">New Thread · {projectName ?? "Project selected"}</p>
      <h2>Start with momentum</h2>
      <p>Pick a starter and refine it for your codebase.</p>
      <div className="starter-choices">
        {starters.map(({ title, description, prompt, icon: Icon }) => (
          <button
            key={title}
            type="button"
            onClick={() => composer.setText(prompt, { focus: true })}
            {...tooltip("Insert starter prompt")}
          >
            <Icon />
            <strong>{title}</strong>
            <span>{description}</span>
          </button>
        ))}
      </div>
      <ul className="starter-hints">
        <li>
          Mention files with <KeyCap keys="@" />
        </li>
        <li>Attach screenshots for UI bugs</li>
        <li>
          <KeyCap keys="Shift+Enter" /> adds a new line
        </li>
      </ul>
    </div>
  );
}
