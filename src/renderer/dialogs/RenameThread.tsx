/*
 * Asks for a thread's new title and sends the rename, closing when that succeeds. The title found
 * at mounting is kept as the measure of whether anything was changed.
 */
import { useState } from "react";
import { Button, Field, Modal, TextField } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { threadsById } from "../state/lookups.ts";

export function RenameThread({ threadId, onClose }: { threadId: string; onClose(): void }) {
  const { report, stores, threads } = useApp();
  // Read once, so a title that changes in the catalog meanwhile replaces neither the typed text
  // nor the comparison in `save`.
  const [original] = useState(() => threadsById(stores.catalog.get().threads).get(threadId)?.title ?? "");
  const [title, setTitle] = useState(original);
  const [saving, setSaving] = useState(false);

  async function save() {
    const next = title.trim();
    // Blank or unchanged text closes without a request: " Plan " trims to "Plan" and equals the
    // original.
    if (!next || next === original) return onClose();
    setSaving(true);
    // Closing hangs on the rename itself, so a rejected one leaves the dialog open with its text.
    await report("Thread rename failed: ", threads.rename(threadId, next).then(onClose));
    setSaving(false);
  }

  return (
    <Modal
      title="Rename Thread"
      size="small"
      closeOnPress={false}
      onClose={onClose}
      onSubmit={() => void save()}
      footer={
        <>
          <Button size="large" onClick={onClose}>
            Cancel
          </Button>
          <Button size="large" kind="primary" type="submit" busy={saving}>
            Save
          </Button>
        </>
      }
    >
      <Field label="Title">
        <TextField
          autoFocus
          placeholder="Thread title"
          value={title}
          onChange={setTitle}
          onFocus={(event) => event.target.select()}
        />
      </Field>
    </Modal>
  );
}
