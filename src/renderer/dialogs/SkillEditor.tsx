/*
 * Edits the one skill document held in the skillEditor store, and draws nothing while that has no
 * path. Text and saved text live in the store; only the outcome of the last save is kept here.
 */
import { type Ref, useState } from "react";
import { Button, TextArea } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import { Section } from "./FormDialog.tsx";

/** The skill document that is open in this window, if any. */
export function SkillEditor({ ref }: { ref?: Ref<HTMLTextAreaElement> }) {
  const { log, skills, stores } = useApp();
  const { path, text, savedText, saving } = useSlice(stores.skillEditor, (editor) => editor);
  // Counts only while the text equals the saved text, since typing does not reset it: an edit
  // shows "Not saved yet." first.
  const [saved, setSaved] = useState(false);
  const [failure, setFailure] = useState("");
  // Must stay below the hooks, which React needs in the same order on every render.
  if (!path) return null;

  async function save() {
    // A failure outranks the other states in the status line, so an old one has to go before the
    // next attempt.
    setFailure("");
    try {
      await skills.save();
      setSaved(true);
    } catch (error) {
      log(`Skill save failed: ${error}`);
      setFailure(`Save failed: ${error instanceof Error ? error.message : error}`);
    }
  }

  return (
    <Section title="Skill Editor">
      <code className="one-line" title={path}>
        {path}
      </code>
      <TextArea
        ref={ref}
        mono
        className="skill-editor-text"
        aria-label="Skill document"
        value={text}
        onChange={skills.setText}
      />
      <div className="form-row">
        <Button busy={saving} onClick={save}>
          {saving ? "Saving..." : "Save Skill"}
        </Button>
        <span role="status">{failure || (text !== savedText ? "Not saved yet." : saved && "Saved.")}</span>
      </div>
    </Section>
  );
}
