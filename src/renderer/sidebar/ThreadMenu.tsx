/*
 * Offers what can be done with a thread in a menu at a given point: rename, archive or restore,
 * pin, delete and colour. The entries follow the thread's present state, so archiving and pinning
 * each show the direction that is still open. Renaming only opens a dialog through the dialog
 * store; the others start their work at once and leave failures to `report`.
 */
import { Archive, ArchiveRestore, Pencil, Pin, PinOff, Trash2 } from "lucide-react";
import { threadColorPalette } from "../../shared/colors.ts";
import type { Thread } from "../../shared/records/index.ts";
import { ColorSwatchRow, Menu, MenuItem, MenuSeparator, type Point } from "../../ui/index.ts";
import { useApp } from "../app.ts";

interface ThreadMenuProps {
  thread: Thread;
  /**
   * A point and not an element, since the menu opens where the context menu was asked for.
   */
  anchor: Point;
  onClose(): void;
}

export function ThreadMenu({ thread, anchor, onClose }: ThreadMenuProps) {
  const { report, stores, threads } = useApp();
  // Both are read as flags here: a value means archived or pinned, a missing one means not.
  const { archivedAt, pinnedAt } = thread;
  // Shared by the swatches and the clear button, which passes an empty string to go back to the
  // default colour.
  const setColor = (color: string) => void report("Set thread color failed: ", threads.setColor(thread, color));
  return (
    <Menu label={thread.title} anchor={anchor} onClose={onClose}>
      <MenuItem
        icon={<Pencil />}
        onSelect={() => stores.dialog.set({ open: { kind: "renameThread", threadId: thread.id } })}
      >
        Rename thread
      </MenuItem>
      {archivedAt ? (
        <MenuItem
          icon={<ArchiveRestore />}
          onSelect={() => void report("Restore thread failed: ", threads.setArchived(thread, false))}
        >
          Unarchive thread
        </MenuItem>
      ) : (
        <MenuItem
          icon={<Archive />}
          onSelect={() => void report("Archive thread failed: ", threads.setArchived(thread, true))}
        >
          Archive thread
        </MenuItem>
      )}
      <MenuItem
        icon={pinnedAt ? <PinOff /> : <Pin />}
        onSelect={() => void report("Pin thread failed: ", threads.setPinned(thread, !pinnedAt))}
      >
        {pinnedAt ? "Unpin thread" : "Pin thread"}
      </MenuItem>
      <MenuItem danger icon={<Trash2 />} onSelect={() => void report("Delete thread failed: ", threads.remove(thread))}>
        Delete thread
      </MenuItem>
      <MenuSeparator />
      <ColorSwatchRow
        label="Thread color"
        swatchLabel="Set thread color"
        clearLabel="Use default thread color"
        colors={threadColorPalette}
        value={thread.color}
        onChange={setColor}
        onClear={() => setColor("")}
      />
    </Menu>
  );
}
