/*
 * Shows the pane that the shell store names, or nothing, and lets the git pane be resized. During
 * a drag the width goes straight to the element; the store gets it at the end, and the next render
 * uses it from there.
 */
import { type ReactNode, useRef } from "react";
import { classes, ResizeHandle } from "../../ui/index.ts";
import { useApp } from "../app.ts";
import { useSlice } from "../state/store.ts";
import { PANE_MIN_WIDTH, PREVIEW_WIDTH, paneMaxWidth } from "./layout.ts";

/** Room for the preview or the git pane; only the latter can be dragged wider. */
export function RightPane({ preview, git }: { preview: ReactNode; git: ReactNode }) {
  const { shell } = useApp().stores;
  const shown = useSlice(shell, ({ rightPane }) => rightPane);
  const narrow = useSlice(shell, (layout) => layout.narrow);
  const gitWidth = useSlice(shell, ({ gitPaneWidth }) => gitPaneWidth);
  const box = useRef<HTMLElement>(null);
  // Stands below the hooks, which must run in the same order on every render.
  if (shown === "none") return null;
  return (
    <aside
      ref={box}
      className={classes("right-pane", narrow && "is-drawer")}
      style={{ width: shown === "git" ? gitWidth : PREVIEW_WIDTH }}
    >
      {shown === "git" && (
        <ResizeHandle
          label="Resize Git side pane"
          edge="left"
          size={gitWidth}
          min={PANE_MIN_WIDTH}
          max={paneMaxWidth(narrow)}
          onResize={(width) => {
            // Skips the store, so its subscribers don't render again for each movement of the
            // pointer.
            box.current!.style.width = `${width}px`;
          }}
          onEnd={(width) => shell.set({ gitPaneWidth: width })}
        />
      )}
      {shown === "git" ? git : preview}
    </aside>
  );
}
