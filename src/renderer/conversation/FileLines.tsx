/*
 * Shows the files of a group with the diff of each one folded below its line. Each file takes its
 * wording from the kind of change and from the status of the last entry that touched it. Many
 * files are gathered under one line with their counts summed up.
 */
import { FileMinus, FilePen, FilePlus, Files } from "lucide-react";
import { createContext, use } from "react";
import {
  type ActivityFileChange,
  type EditStatus,
  formatFileEditsLabel,
  normalizeEditStatus,
} from "../../shared/timeline/entries.ts";
import type { FileGroupItem } from "../../shared/timeline/items.ts";
import { Badge, DiffBlock, LineCounts } from "../../ui/index.ts";
import { Excerpt } from "./Excerpt.tsx";
import { useSurroundings } from "./surroundings.ts";
import { WorkLine } from "./WorkLine.tsx";

/** The change whose diff stands open by itself. */
export const NewestChange = createContext<ActivityFileChange | undefined>(undefined);

const wordings: Record<string, { icon: typeof FilePen; words: Record<EditStatus, string> }> = {
  add: { icon: FilePlus, words: { completed: "Created", in_progress: "Creating", failed: "Tried to create" } },
  delete: { icon: FileMinus, words: { completed: "Deleted", in_progress: "Deleting", failed: "Tried to delete" } },
  update: { icon: FilePen, words: { completed: "Edited", in_progress: "Editing", failed: "Tried to edit" } },
};

/** More than these are one line together. */
const mostLines = 8;

/** Changed files, a line each with its diff. */
export function FileLines({ item: { files, entries } }: { item: FileGroupItem }) {
  // The entry's title is all there is to show, so the group needs at least one entry.
  if (files.length === 0) {
    return (
      <WorkLine icon={<FilePen />} title={entries.at(-1)!.title}>
        <p className="work-note">No file paths were provided for this update.</p>
      </WorkLine>
    );
  }
  const lines = files.map((file) => {
    // The latest word on a path counts: an edit that failed and then succeeded reads "Edited".
    const last = entries.findLast((entry) => entry.files.some(({ path }) => path === file.path));
    return <FileLine key={file.path} file={file} status={normalizeEditStatus(last?.status)} />;
  });
  // Eight files still stand separately; nine are folded into one line.
  if (files.length <= mostLines) return lines;
  // Files without stats add 0.
  const count = (name: "added" | "removed") => files.reduce((sum, file) => sum + (file.diffStats?.[name] ?? 0), 0);
  return (
    <WorkLine
      icon={<Files />}
      title={formatFileEditsLabel(files)}
      extra={<LineCounts added={count("added")} removed={count("removed")} brief />}
    >
      <div className="work-lines">{lines}</div>
    </WorkLine>
  );
}

function FileLine({ file, status }: { file: ActivityFileChange; status: EditStatus }) {
  const { projectPath } = useSurroundings();
  // Compared by identity: the provider must hand down the very object from the group, as an equal
  // copy would not match.
  const isNews = use(NewestChange) === file;
  // A kind not in the table reads as an edit.
  const { icon: Icon, words } = wordings[file.kind] ?? wordings.update!;
  return (
    <WorkLine
      icon={<Icon />}
      isNews={isNews}
      title={
        <>
          {words[status]} <bdi>{pathInProject(file.path, projectPath)}</bdi>
        </>
      }
      extra={
        <>
          {file.diffStats && <LineCounts {...file.diffStats} brief />}
          {status === "failed" && <Badge tone="bad">failed</Badge>}
        </>
      }
    >
      {file.diff ? (
        <Excerpt>
          <DiffBlock diff={file.diff} hideFileHeader />
        </Excerpt>
      ) : (
        <p className="work-note">{file.diffError ?? "No diff available."}</p>
      )}
      {file.diffTruncated && <p className="work-note">Diff preview truncated.</p>}
    </WorkLine>
  );
}

function pathInProject(path: string, projectPath: string): string {
  // Slashes are made alike for the comparison. The root `C:\work\app` has 11 characters, so
  // `C:\work\app\src\a.ts` is cut after 12 and gives `src/a.ts`.
  const [full, root] = [path, projectPath].map((text) => text.replaceAll("\\", "/"));
  // The added slash keeps `C:/work/app2` from passing for the project. Without a root, a path
  // starting with a slash would lose it, so such paths return unchanged.
  return root && full!.startsWith(`${root}/`) ? full!.slice(root.length + 1) : path;
}
