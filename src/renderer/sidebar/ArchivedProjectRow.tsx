import { ArchiveRestore, Trash2 } from "lucide-react";
import { memo } from "react";
import { resolveProjectColor } from "../../shared/colors.ts";
import type { Project } from "../../shared/records/index.ts";
import { Dot, IconButton } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { Age } from "./Age.tsx";

export const ArchivedProjectRow = memo(function ArchivedProjectRow(props: { project: Project; height: number }) {
  const { projects, report } = useApp();
  const { project, height } = props;
  return (
    <div className="sidebar-row archived-project-row" style={{ height }}>
      <Dot square color={resolveProjectColor(project)} />
      <span className="archived-project-name">{project.name}</span>
      <span className="thread-status thread-age">
        <Age time={project.archivedAt} />
      </span>
      <span className="sidebar-row-actions">
        <IconButton
          size="small"
          label="Restore project"
          onClick={() => void report("Restore project failed: ", projects.setArchived(project, false))}
        >
          <ArchiveRestore />
        </IconButton>
        <IconButton
          size="small"
          label="Delete project"
          onClick={() => void report("Project remove failed: ", projects.remove(project.id))}
        >
          <Trash2 />
        </IconButton>
      </span>
    </div>
  );
});
