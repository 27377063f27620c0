import { memo, useState } from "react";
import { diffLineKind } from "../../shared/git.ts";
import { Button } from "../controls/Button.tsx";
import { classes } from "../controls/classes.ts";
import "./diff-block.css";

/** Lines shown before somebody asks for the rest. */
const firstLines = 400;
/** Lines that the browser lays out together once they come into view. */
const chunkLines = 100;

interface DiffBlockProps {
  diff: string;
  className?: string;
  /** Leaves out git's lines before the first hunk, where a heading names the file already. */
  hideFileHeader?: boolean;
  /** Marks git's own headers too, for a diff of several files. */
  markFileHeaders?: boolean;
}

/** A unified diff, a row per line. */
export const DiffBlock = memo(function DiffBlock(props: DiffBlockProps) {
  const { diff, className = "file-diff", hideFileHeader, markFileHeaders } = props;
  const [whole, setWhole] = useState(false);
  const firstHunk = hideFileHeader ? diff.search(/^@@/m) : 0;
  const lines = diff.slice(Math.max(firstHunk, 0)).split("\n");
  const shown = whole ? lines.length : Math.min(lines.length, firstLines);

  const chunks = [];
  for (let start = 0; start < shown; start += chunkLines) {
    const rows = lines.slice(start, Math.min(start + chunkLines, shown));
    chunks.push(
      <div key={start} className={classes("diff-chunk", whole && "is-lazy")}>
        {rows.map((line, index) => {
          const kind = diffLineKind(line, markFileHeaders);
          return (
            <div key={index} className={kind && `diff-line-${kind}`}>
              {line || " "}
            </div>
          );
        })}
      </div>,
    );
  }
  return (
    <pre className={className}>
      {chunks}
      {shown < lines.length && (
        <Button size="small" className="diff-more" onClick={() => setWhole(true)}>
          Show all {lines.length.toLocaleString()} lines
        </Button>
      )}
    </pre>
  );
});
