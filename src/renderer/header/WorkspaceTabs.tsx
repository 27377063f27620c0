/*
 * Draws the workspaces as a row of tabs that scrolls sideways, with thread counts and a menu on
 * each. The row follows the catalog store, while every tab reads for itself whether it is selected
 * and what its threads are at. A menu can be opened from the arrow button or by a right click, and
 * its changes go to the workspaces controller, with `report` taking the failures.
 */
import { ChevronDown, Pencil, Plus, Trash2 } from "lucide-react";
import { memo, type ReactNode, useEffect, useRef, useState } from "react";
import { isSameColor, workspaceColorPalette } from "../../shared/colors.ts";
import { DEFAULT_COLOR } from "../../shared/defaults.ts";
import type { Workspace } from "../../shared/records/index.ts";
import {
  Badge,
  ColorSwatchRow,
  classes,
  contextMenuPoint,
  Dot,
  IconButton,
  Menu,
  MenuItem,
  MenuSeparator,
  type Point,
} from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { countThreads, NO_COUNTS } from "../state/lookups.ts";
import { useSlice } from "../state/store.ts";

/** One segment for each workspace, with what its threads are at. */
export function WorkspaceTabs() {
  const { stores } = useApp();
  const workspaces = useSlice(stores.catalog, (catalog) => catalog.workspaces);
  return (
    <div
      className="tabs tabs-segments workspace-tabs"
      onWheel={({ currentTarget, deltaY }) => {
        // A plain mouse wheel only turns vertically, so its movement is applied sideways: a deltaY
        // of 100 scrolls the tabs 100 pixels to the right. The browser keeps the value within the
        // row's ends.
        currentTarget.scrollLeft += deltaY;
      }}
    >
      {workspaces.map((workspace) => (
        <WorkspaceTab key={workspace.id} workspace={workspace} removable={workspaces.length > 1} />
      ))}
      <IconButton
        size="small"
        label="New Workspace"
        description="Create a workspace and optionally move projects into it."
        aria-label="Create workspace"
        className="workspace-add"
        onClick={() => stores.dialog.set({ open: { kind: "newWorkspace" } })}
      >
        <Plus />
      </IconButton>
    </div>
  );
}

/**
 * With memo, a change of one workspace leaves the other tabs alone, provided the catalog keeps the
 * objects of unchanged workspaces. `removable` flips for a tab when the number of workspaces
 * passes between one and two.
 */
const WorkspaceTab = memo(function WorkspaceTab({
  workspace,
  removable,
}: {
  workspace: Workspace;
  removable: boolean;
}) {
  const { report, selection, stores } = useApp();
  const { id, color } = workspace;
  // Selects a boolean rather than the id, so a switch changes the answer of just the tab that was
  // left and the one that was entered.
  const active = useSlice(stores.selection, ({ workspaceId }) => workspaceId === id);
  // Null is closed. The arrow button sets the whole tab as anchor, a right click the point it
  // happened at.
  const [menu, setMenu] = useState<Element | Point | null>(null);
  const tab = useRef<HTMLSpanElement>(null);
  const name = workspace.name.trim() || "Workspace";

  useEffect(() => {
    // "nearest" scrolls no further than needed, so a tab that is already in full view does not
    // move.
    if (active) tab.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [active]);

  return (
    <span ref={tab} className="workspace-tab">
      <button
        type="button"
        className={classes("tab", active && "is-active")}
        title={name}
        aria-label={name}
        aria-pressed={active}
        onClick={() => void report("Workspace switch failed: ", selection.selectWorkspace(id))}
        onContextMenu={(event) => setMenu(contextMenuPoint(event))}
      >
        {!isSameColor(color, DEFAULT_COLOR) && <Dot color={color} />}
        <span className="workspace-name one-line">{name}</span>
        <Count workspaceId={id} of="running" tone="ok" />
        <Count workspaceId={id} of="review" tone="warn" />
        <Count workspaceId={id} of="finished" tone="accent" />
      </button>
      <button
        type="button"
        className="workspace-menu-button"
        aria-label={`${name}: rename, delete or color`}
        aria-haspopup="menu"
        aria-expanded={Boolean(menu)}
        onClick={(event) => setMenu(menu ? null : event.currentTarget.parentElement)}
      >
        <ChevronDown />
      </button>
      {menu && (
        <WorkspaceMenu workspace={workspace} removable={removable} anchor={menu} onClose={() => setMenu(null)} />
      )}
    </span>
  );
});

function Count(props: { workspaceId: string; of: keyof typeof NO_COUNTS; tone: "ok" | "warn" | "accent" }): ReactNode {
  const { catalog, threads } = useApp().stores;
  // The selector follows the threads store and merely reads the catalog as it stands at that
  // moment. It answers a plain number, so other changes to threads leave the badge as it is. A
  // workspace without an entry falls back to NO_COUNTS.
  const count = useSlice(
    threads,
    (uis) => (countThreads(uis, catalog.get())[props.workspaceId] ?? NO_COUNTS)[props.of],
  );
  if (count === 0) return null;
  return (
    <Badge tone={props.tone} aria-hidden="true">
      {count}
    </Badge>
  );
}

interface WorkspaceMenuProps {
  workspace: Workspace;
  /**
   * False for the last workspace, which disables the delete item so that this menu cannot remove
   * it.
   */
  removable: boolean;
  anchor: Element | Point;
  onClose(): void;
}

function WorkspaceMenu({ workspace: { id, name, color }, removable, anchor, onClose }: WorkspaceMenuProps) {
  const { report, workspaces } = useApp();
  return (
    <Menu label={name} anchor={anchor} onClose={onClose}>
      <MenuItem icon={<Pencil />} onSelect={() => void report("Workspace rename failed: ", workspaces.rename(id))}>
        Rename workspace
      </MenuItem>
      <MenuItem
        danger
        icon={<Trash2 />}
        disabled={!removable}
        onSelect={() => void report("Workspace delete failed: ", workspaces.remove(id))}
      >
        Delete workspace
      </MenuItem>
      <MenuSeparator />
      <ColorSwatchRow
        label="Workspace color"
        swatchLabel="Set workspace color"
        colors={workspaceColorPalette}
        value={color}
        onChange={(next) => {
          // The menu closes at once, without waiting for the new color to be stored; a failure
          // reaches the user through `report`.
          void report("Workspace color update failed: ", workspaces.setColor(id, next));
          onClose();
        }}
      />
    </Menu>
  );
}
