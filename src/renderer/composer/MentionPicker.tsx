import { File, Sparkles } from "lucide-react";
import type { ReactNode } from "react";
import { lastPathSegment } from "../../shared/text.ts";
import { classes, Popover, VirtualList } from "../../ui/index.ts";

const ROW_HEIGHT = 30;

/** One thing that can be mentioned. */
export interface Suggestion {
  kind: "file" | "skill";
  /** What is written behind the marker. */
  text: string;
  description: string;
}

export const suggestFile = (path: string): Suggestion => ({
  kind: "file",
  text: path,
  description: path.slice(0, -lastPathSegment(path).length - 1),
});

interface MentionPickerProps {
  /** The text box, which keeps the focus and the keys. */
  anchor: Element;
  count: number;
  suggestionAt(index: number): Suggestion;
  activeIndex: number;
  onPick(index: number): void;
  onClose(): void;
}

export function MentionPicker(props: MentionPickerProps) {
  const { anchor, count, suggestionAt, activeIndex, onPick, onClose } = props;

  function row(index: number): ReactNode {
    const { kind, text, description } = suggestionAt(index);
    return (
      // biome-ignore lint/a11y/useFocusableInteractive: the text box keeps the focus and names the active row
      // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are pressed in the text box
      <div
        key={text}
        id={`mention-${index}`}
        role="option"
        aria-selected={index === activeIndex}
        className={classes("mention-row", index === activeIndex && "is-active")}
        onClick={() => onPick(index)}
      >
        {kind === "file" ? <File /> : <Sparkles />}
        <span className="mention-name">{kind === "file" ? lastPathSegment(text) : text}</span>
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
      <div style={{ height: count * ROW_HEIGHT }} className="mention-list">
        <VirtualList count={count} rowHeight={ROW_HEIGHT} renderRow={row} activeIndex={activeIndex} />
      </div>
    </Popover>
  );
}
