/*
 * Draws the sidebar's line for an archived project: its colour, its name and how long ago it was
 * archived, with one button that brings it back and one that deletes it. Both buttons go through
 * RowAction, which gives the call and its failure text to the app's `report`, so the row keeps no
 * state of its own.
 */
import { ArchiveRestore, Trash2 } from "lucide-react";
import { memo } from "react";
import { resolveProjectColor } from "../../shared/colors.ts";
import type { Project } from "../../shared/records/index.ts";
import { Dot } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { Age } from "./Age.tsx";
import { RowAction } from "./RowAction.tsx";

/**
 * While the same project object and height come in, a render of the list skips this row.
 */
export const ArchivedProjectRow = memo(function ArchivedProjectRow(props: { project: Project; height: number }) {
  const { projects } = useApp();
  const { project, height } = props;
  const { id, name, archivedAt } = project;
  return (
    <div className="sidebar-row archived-project-row" style={{ height }} title="Archived project">
      <Dot square color={resolveProjectColor(project)} />
      <span className="archived-project-name one-line" title={name}>
        {name}
      </span>
      <span className="thread-status thread-age">
        Archived <Age time={archivedAt} />
      </span>
      <span className="sidebar-row-actions">
        <RowAction
          label="Restore project"
          failure="Restore project failed: "
          run={() => projects.setArchived(project, false)}
        >
          <ArchiveRestore />
        </RowAction>
        <RowAction label="Delete project" failure="Project remove failed: " run={() => projects.remove(id)}>
          <Trash2 />
        </RowAction>
      </span>
    </div>
  );
});
