/*
 * Shows the images attached to one thread's draft as a row of chips, read from the drafts store,
 * and passes each removal to the composer controller by thread and attachment id.
 */
import { X } from "lucide-react";
import { IconButton } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useRecord } from "../state/store.ts";

/**
 * Never shows less than 1 KB: 200 bytes round to 0 and are raised to 1, while 1536 bytes are 1.5
 * and round to 2.
 */
const sizeLabel = (bytes: number) => `${Math.max(1, Math.round(bytes / 1024))} KB`;

export function ImageChips({ threadId }: { threadId: string }) {
  const app = useApp();
  const attachments = useRecord(app.stores.drafts, threadId, (draft) => draft.attachments);
  // An empty draft renders no list at all, so no empty element labelled "Images" is left behind.
  if (attachments.length === 0) return null;
  return (
    <ul className="attachments" aria-label="Images">
      {attachments.map(({ id, name, size, previewUrl }) => (
        <li key={id} className="attachment-chip">
          <img className="attachment-thumb" src={previewUrl} alt="" />
          <span className="attachment-meta">
            <span className="attachment-name">{name}</span>
            <span className="attachment-size">{sizeLabel(size)}</span>
          </span>
          <IconButton
            size="small"
            tooltipSide="above"
            label={`Remove ${name}`}
            className="attachment-remove"
            onClick={() => app.composer.removeAttachment(threadId, id)}
          >
            <X />
          </IconButton>
        </li>
      ))}
    </ul>
  );
}
