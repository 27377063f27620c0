import { FileMinus, FilePen, FilePlus } from "lucide-react";
import type { ActivityFileChange, EditStatus } from "../../shared/timeline/entries.ts";
import type { FileGroupItem } from "../../shared/timeline/items.ts";
import { Badge, DiffBlock, LineCounts } from "../../ui/index.ts";
import { useSurroundings } from "./surroundings.ts";
import { WorkLine } from "./WorkLine.tsx";

const wordings: Record<string, { icon: typeof FilePen; words: Record<EditStatus, string> }> = {
  add: { icon: FilePlus, words: { completed: "Created", in_progress: "Creating", failed: "Tried to create" } },
  delete: { icon: FileMinus, words: { completed: "Deleted", in_progress: "Deleting", failed: "Tried to delete" } },
  update: { icon: FilePen, words: { completed: "Edited", in_progress: "Editing", failed: "Tried to edit" } },
};

const failed = <Badge tone="bad">failed</Badge>;

/** Changed files, a line each with its diff. */
export function FileLines({ item: { files, status, entries } }: { item: FileGroupItem }) {
  if (files.length > 0) return files.map((file) => <FileLine key={file.path} file={file} status={status} />);
  return <WorkLine icon={<FilePen />} title={entries.at(-1)!.title} extra={status === "failed" && failed} />;
}

function FileLine({ file, status }: { file: ActivityFileChange; status: EditStatus }) {
  const { projectPath } = useSurroundings();
  const { icon: Icon, words } = wordings[file.kind] ?? wordings.update!;
  return (
    <WorkLine
      icon={<Icon />}
      title={
        <>
          {words[status]} <bdi>{pathInProject(file.path, projectPath)}</bdi>
        </>
      }
      extra={
        <>
          {file.diffStats && <LineCounts {...file.diffStats} />}
          {status === "failed" && failed}
        </>
      }
    >
      {(file.diff || file.diffError) && (
        <>
          {file.diff ? <DiffBlock diff={file.diff} hideFileHeader /> : <p className="work-note">{file.diffError}</p>}
          {file.diffTruncated && <p className="work-note">The diff is longer than what is shown here.</p>}
        </>
      )}
    </WorkLine>
  );
}

export function pathInProject(path: string, projectPath: string): string {
  const [full, root] = [path, projectPath].map((text) => text.replaceAll("\\", "/"));
  return root && full!.startsWith(`${root}/`) ? full!.slice(root.length + 1) : path;
}
