import { File, Sparkles } from "lucide-react";
import type { ReactNode } from "react";
import { lastPathSegment } from "../../shared/text.ts";
import { classes, Popover, VirtualList } from "../../ui/index.ts";
import type { Mentioned } from "./matches.ts";

const ROW_HEIGHT = 30;

/** A file's name and folder, a skill's name and purpose. */
function describe(match: Mentioned): [name: string, description: string] {
  if (typeof match !== "string") return [match.name, match.description];
  const name = lastPathSegment(match);
  return [name, match.slice(0, -name.length - 1)];
}

interface MentionPickerProps {
  /** The text box, which keeps the focus and the keys. */
  anchor: Element;
  matches: readonly Mentioned[];
  note?: string;
  activeIndex: number;
  onPick(index: number): void;
  onClose(): void;
}

export function MentionPicker(props: MentionPickerProps) {
  const { anchor, matches, note, activeIndex, onPick, onClose } = props;

  function row(index: number): ReactNode {
    const match = matches[index]!;
    const isFile = typeof match === "string";
    const [name, description] = describe(match);
    return (
      // biome-ignore lint/a11y/useFocusableInteractive: the text box keeps the focus and names the active row
      // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are pressed in the text box
      <div
        key={isFile ? match : match.path}
        id={`mention-${index}`}
        role="option"
        aria-selected={index === activeIndex}
        className={classes("mention-row", index === activeIndex && "is-active")}
        onClick={() => onPick(index)}
      >
        {isFile ? <File /> : <Sparkles />}
        <span className="mention-name">{name}</span>
        <span className="mention-description">{description}</span>
      </div>
    );
  }

  return (
    <Popover
      anchor={anchor}
      onClose={onClose}
      keepFocus
      side="above"
      role="listbox"
      id="mentions"
      aria-label="Mentions"
      className="mention-picker"
      // A press must not take the focus from the text box.
      onMouseDown={(event) => event.preventDefault()}
    >
      {note && <p className="mention-none">{note}</p>}
      <div style={{ height: matches.length * ROW_HEIGHT }} className="mention-list">
        <VirtualList count={matches.length} rowHeight={ROW_HEIGHT} renderRow={row} activeIndex={activeIndex} />
      </div>
    </Popover>
  );
}
