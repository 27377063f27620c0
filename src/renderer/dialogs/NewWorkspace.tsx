/*
 * Gathers a name, a color and the projects to move, and creates a workspace from them in one call
 * to the workspaces controller. The projects offered come from the catalog store, while the
 * choices live in the component until the form is submitted. Success closes the dialog; failure
 * keeps it open with all that was entered.
 */
import { useState } from "react";
import { workspaceColorPalette } from "../../shared/colors.ts";
import { DEFAULT_COLOR } from "../../shared/defaults.ts";
import { Button, Checkbox, ColorSwatchRow, Dot, Field, TextField } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import { FormDialog, Section } from "./FormDialog.tsx";
import { useWork } from "./useWork.ts";
import "./new-workspace.css";

export function NewWorkspace({ onClose }: { onClose(): void }) {
  const { stores, workspaces } = useApp();
  const projects = useSlice(stores.catalog, (catalog) => catalog.projects);
  const { busy, error, run } = useWork();
  const [name, setName] = useState("");
  const [color, setColor] = useState(DEFAULT_COLOR);
  // Ids in the order in which they were ticked, not in catalog order.
  const [moveProjectIds, setMoveProjectIds] = useState<string[]>([]);

  async function create() {
    const request = { name, color, moveProjectIds };
    // Resolves to something truthy on failure, which is why closing depends on its absence.
    const failed = await run("create", "Workspace save failed: ", () => workspaces.create(request));
    if (!failed) onClose();
  }

  // The Create button has no click handler; being of type submit, it reaches `create` through the
  // form's `onSubmit`. Closing is not held back while work runs: creation goes on, and its late
  // `onClose` leaves a dialog opened since then alone.
  return (
    <FormDialog
      title="New Workspace"
      error={error}
      onClose={onClose}
      onSubmit={() => void create()}
      footer={
        <>
          <Button size="large" onClick={onClose}>
            Cancel
          </Button>
          <Button size="large" kind="primary" type="submit" busy={busy}>
            Create Workspace
          </Button>
        </>
      }
    >
      <Field label="Name">
        <TextField autoFocus placeholder="Workspace name" value={name} onChange={setName} />
      </Field>
      <Section title="Color">
        <ColorSwatchRow
          label="Workspace color"
          swatchLabel="Select workspace color"
          colors={workspaceColorPalette}
          value={color}
          onChange={setColor}
        />
      </Section>
      <Section title="Move Projects Into This Workspace">
        {projects.length === 0 && <p className="form-note">No projects available.</p>}
        {projects.length > 0 && (
          <div className="workspace-projects">
            {projects.map(({ id, name, color }) => (
              <Checkbox
                key={id}
                checked={moveProjectIds.includes(id)}
                onChange={(checked) => {
                  // Taking the id out first serves both cases and rules out duplicates: with ["a",
                  // "b"], ticking "b" gives ["a", "b"] again, and unticking "a" gives ["b"].
                  const others = moveProjectIds.filter((other) => other !== id);
                  setMoveProjectIds(checked ? [...others, id] : others);
                }}
              >
                <Dot square color={color} />
                {name}
              </Checkbox>
            ))}
          </div>
        )}
      </Section>
    </FormDialog>
  );
}
